import './languageFallbacks.ts';
import { GlobalWorkerOptions, getDocument, type PDFDocumentProxy, PDFWorker } from 'pdfjs-dist';

const inRenderer = (path: string) => new URL(path, document.baseURI).href;

GlobalWorkerOptions.workerSrc ||= inRenderer('pdf/pdf-worker-polyfill.js');
let worker: PDFWorker | undefined;

/** Either the bytes, or an address of which only what is needed is read. */
export type PdfSource = { readonly data: Uint8Array } | { readonly url: string };

/** Opens a PDF for as long as `use` takes; its memory is free again afterwards, also after a failure. */
export async function withPdf<T>(source: PdfSource, use: (pdf: PDFDocumentProxy) => T | Promise<T>): Promise<T> {
  // One worker for all documents: each of its own would cost a thread and some 20 MB.
  worker ??= new PDFWorker();
  const opening = getDocument({
    ...source,
    worker,
    disableAutoFetch: true,
    disableStream: true,
    cMapUrl: inRenderer('pdf/cmaps/'),
    standardFontDataUrl: inRenderer('pdf/standard_fonts/'),
    wasmUrl: inRenderer('pdf/wasm/'),
    useWorkerFetch: false,
  });
  try {
    return await use(await opening.promise);
  } finally {
    await opening.destroy();
  }
}
