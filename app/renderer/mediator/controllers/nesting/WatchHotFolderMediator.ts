import type { PageThumbnailOrder } from '../../../../shared/mediator/events.ts';
import { joinPath } from '../../../paths.ts';
import { drawFirstPage, pdfLooks } from '../../../pdf/firstPage.ts';
import { ScreenMediator } from '../../ScreenMediator.ts';

const WIDTH = 200;
const READ_ATTEMPTS = 5;
const READ_PAUSE_MS = 100;

/** Draws the list pictures of parts that have just got a cut line: they show it as soon as it is in the PDF. */
export class WatchHotFolderMediator extends ScreenMediator {
  async respondToGeneratePdfThumb(order: PageThumbnailOrder): Promise<string | undefined> {
    const { pdfPath } = order;
    if (pdfPath === null) return;
    return pdfLooks.run(async () => {
      try {
        const picture = await drawFirstPage({ data: await readPdf(pdfPath) }, WIDTH);
        if (order.targetPngPath) await this.#save(order, picture);
        return picture;
      } catch (error) {
        console.error(`[PdfThumb] Failed for ${order.job_id}:`, error);
        this.#refreshList(order);
        return;
      }
    });
  }

  async #save(order: PageThumbnailOrder, picture: string): Promise<void> {
    const { job_id, targetPngPath = '' } = order;
    await window.qk.invoke('fs:saveFileBase64', joinPath(targetPngPath, `${job_id}.png`), picture);
    this.tellApplication('DB.COMPLETE_PDF_TO_PNG', { job_id });
    this.#refreshList(order);
  }

  #refreshList({ productType }: PageThumbnailOrder): void {
    if (productType === 'sticker')
      this.tellApplication('HOTFOLDER.GET_STICKER_QUEUED_LIST', { receive: 'HOTFOLDER.RECEIVE_STICKER_QUEUED_LIST' });
    else this.tellApplication('HOTFOLDER.GET_QUEUED_LIST', { receive: 'HOTFOLDER.RECEIVE_QUEUED_LIST' });
  }
}

/** The engine may be about to put the file into its place. */
async function readPdf(path: string): Promise<Uint8Array> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return new Uint8Array(await window.qk.invoke('fs:readFileArrayBuffer', path));
    } catch (error) {
      if (attempt === READ_ATTEMPTS) throw error;
      await new Promise((resolve) => setTimeout(resolve, READ_PAUSE_MS));
    }
  }
}
