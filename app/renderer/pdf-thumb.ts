/** A page that nobody sees: the application has pages of PDFs drawn in it. */
import { messageOf } from '../shared/errors.ts';
import { drawFirstPage } from './pdf/firstPage.ts';
import { loadRenderer } from './pdf/openPdf.ts';

declare global {
  var _ready: boolean | undefined;
  var _initError: string | undefined;
}

Object.assign(globalThis, { drawFirstPage });
loadRenderer().then(
  () => {
    globalThis._ready = true;
  },
  (error: unknown) => {
    console.error('[pdf-thumb] FATAL init error:', error);
    globalThis._initError = messageOf(error);
  },
);
