import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { Host, HostPage } from '../host/index.ts';
import { replaceFile } from '../node/files.ts';
import { APP_ORIGIN, localFileAddress } from '../shared/address.ts';
import { messageOf } from '../shared/errors.ts';
import { answerWithin } from '../shared/timeLimit.ts';

const START_LIMIT_MS = 15_000;

/** Resolves when the page can draw, with the reason when it never will. */
const WHEN_READY = `new Promise((resolve) => {
  const look = () => (globalThis._ready || globalThis._initError ? resolve(globalThis._initError) : setTimeout(look, 100));
  look();
})`;

/** Draws first pages of PDFs without the engine, in a page that nobody sees. It is made at the first call and stays. */
export class PdfThumbUtil {
  readonly #host: Pick<Host, 'createHiddenPage'>;
  #page: Promise<HostPage> | undefined;

  constructor(host: Pick<Host, 'createHiddenPage'>) {
    this.#host = host;
  }

  /** Writes page 1 as a PNG of this width; it never throws. */
  async generatePdfThumb(
    pdfPath: string,
    outputPath: string,
    targetWidth = 200,
  ): Promise<{ ok: true } | { ok: false; error: string }> {
    try {
      const page = await this.getWindow();
      const source = JSON.stringify({ url: localFileAddress(pdfPath) });
      const picture = (await page.runScript(`drawFirstPage(${source}, ${Number(targetWidth)})`)) as string;
      await mkdir(dirname(outputPath), { recursive: true });
      await replaceFile(outputPath, Buffer.from(picture.slice(picture.indexOf(',') + 1), 'base64'));
      return { ok: true };
    } catch (error) {
      console.error(`[PdfThumbUtil] No thumbnail: ${messageOf(error)}`);
      return { ok: false, error: messageOf(error) };
    }
  }

  async getWindow(): Promise<HostPage> {
    const known = this.#page;
    const page = await known?.catch(() => null); // What kept it from opening may be over.
    if (page && !page.destroyed) return page;
    if (this.#page === known) this.#page = this.#open();
    return this.#page!;
  }

  async #open(): Promise<HostPage> {
    const page = await this.#host.createHiddenPage({});
    await page.load(`${APP_ORIGIN}/renderer/pdf-thumb.html`);
    const failure = await answerWithin(START_LIMIT_MS, page.runScript(WHEN_READY)).catch(() => 'timeout (15s)');
    if (failure) throw new Error(`pdfjs init failed: ${failure}`);
    return page;
  }
}
