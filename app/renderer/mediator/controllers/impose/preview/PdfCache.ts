import type { PDFDocumentProxy } from 'pdfjs-dist';
import { localFileAddress } from '../../../../../shared/address.ts';
import { openPdf } from '../../../../pdf/openPdf.ts';

const MAX_DOCS = 6;

/** Keeps PDFs open that are looked at again and again. Of too many, the one opened first goes. */
export class PdfCache {
  readonly #opened = new Map<string, Promise<PDFDocumentProxy>>();

  constructor(private readonly open = (path: string) => openPdf({ url: localFileAddress(path) })) {}

  /** Another version means that the file has been written anew: of the one before, nothing can be read any more. */
  load(path: string, version = ''): Promise<PDFDocumentProxy> {
    const key = `${path}|${version}`;
    const known = this.#opened.get(key);
    if (known) return known;

    for (const other of this.#opened.keys()) if (other.startsWith(`${path}|`)) this.#close(other);
    if (this.#opened.size >= MAX_DOCS) this.#close(this.#opened.keys().next().value!);
    const opening = this.open(path);
    this.#opened.set(key, opening);
    // The next call tries again.
    opening.catch(() => this.#opened.get(key) === opening && this.#opened.delete(key));
    return opening;
  }

  #close(key: string): void {
    this.#opened.get(key)?.then(
      (pdf) => pdf.loadingTask.destroy(),
      () => undefined, // Whoever asked for it has been told.
    );
    this.#opened.delete(key);
  }
}

export const pdfCache = new PdfCache();
