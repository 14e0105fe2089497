/** The PDF renderer in a bundle of its own: the window does not wait for it at the start. */
import './framesUnseen.ts';
import './languageFallbacks.ts';

export { GlobalWorkerOptions, getDocument, PDFWorker } from 'pdfjs-dist';
