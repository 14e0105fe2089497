/** The script of the PDF renderer's worker. What the renderer needs is in place before any of its code runs. */
import './languageFallbacks.ts';
import './useSafeImageDecoder.ts';
import * as worker from 'pdfjs-dist/build/pdf.worker.mjs';

export default worker;
/** Asked for by this name where no worker can be started and the page does the work itself. */
export const { WorkerMessageHandler } = worker;
