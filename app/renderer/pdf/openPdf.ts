import type { PDFDocumentProxy, PDFWorker } from 'pdfjs-dist';

const inRenderer = (path: string) => new URL(path, document.baseURI).href;

type Renderer = typeof import('./pdfRenderer.ts') & { worker: PDFWorker };
let renderer: Promise<Renderer> | undefined;

/** Whoever opens a PDF does this by the way. */
export function loadRenderer(): Promise<Renderer> {
  renderer ??= startRenderer();
  return renderer;
}

async function startRenderer(): Promise<Renderer> {
  const library: typeof import('./pdfRenderer.ts') = await import(inRenderer('pdf/pdfRenderer.js'));
  library.GlobalWorkerOptions.workerSrc = inRenderer('pdf/pdf-worker-polyfill.js');
  // One worker for all documents: each of its own would cost a thread and some 20 MB.
  return { ...library, worker: new library.PDFWorker() };
}

/** Either the bytes, or an address of which only what is needed is read. */
export type PdfSource = { readonly data: Uint8Array } | { readonly url: string };

/** Opens a PDF for as long as `use` takes; its memory is free again afterwards, also after a failure. */
export async function withPdf<T>(source: PdfSource, use: (pdf: PDFDocumentProxy) => T | Promise<T>): Promise<T> {
  const pdf = await openPdf(source);
  try {
    return await use(pdf);
  } finally {
    await pdf.loadingTask.destroy();
  }
}

/** Opens a PDF that stays open until somebody calls `destroy` of its `loadingTask`. */
export async function openPdf(source: PdfSource): Promise<PDFDocumentProxy> {
  const { getDocument, worker } = await loadRenderer();
  const opening = getDocument({
    ...source,
    worker,
    disableAutoFetch: true,
    disableStream: true,
    isImageDecoderSupported: true, // Ours mends what keeps the renderer from using the browser's by itself.
    cMapUrl: inRenderer('pdf/cmaps/'),
    standardFontDataUrl: inRenderer('pdf/standard_fonts/'),
    wasmUrl: inRenderer('pdf/wasm/'),
    useWorkerFetch: false,
  });
  try {
    return await opening.promise;
  } catch (error) {
    await opening.destroy();
    throw error;
  }
}
