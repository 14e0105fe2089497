import { fstatSync, readFileSync, readSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { init } from '@embedpdf/pdfium';

const wasm = fileURLToPath(new URL('./pdfium.wasm', import.meta.url));
const library = await init({ wasmBinary: readFileSync(wasm) as unknown as ArrayBuffer });
library.PDFiumExt_Init();

/** The library keeps file sizes in 32 bits. */
const LARGEST_FILE = 2 ** 32 - 1;

const PASSWORD_NEEDED = 4;

export type SecondOpinion =
  { pages: number; sizes: [width: number, height: number][] } | { fault: 'password' | 'too_large' | 'unreadable' };

/**
 * What the second reader makes of a PDF: it takes larger files than the first, and may fail where that does not.
 * It reads the file piece by piece. `sizes` are in points, of the visible pages as shown.
 */
export function askSecondReader(file: number, { withSizes }: { withSizes: boolean }): SecondOpinion {
  const { size } = fstatSync(file);
  if (size > LARGEST_FILE) return { fault: 'too_large' };
  const { pdfium } = library;
  const read = pdfium.addFunction(
    (_: number, position: number, target: number, length: number) =>
      readSync(file, pdfium.HEAPU8, target, length, position >>> 0) === length ? 1 : 0,
    'iiiii',
  );
  // Its size, the function that reads, and what that function gets as its first argument.
  const access = pdfium.wasmExports.malloc(12);
  pdfium.setValue(access, size, 'i32');
  pdfium.setValue(access + 4, read, 'i32');
  pdfium.setValue(access + 8, 0, 'i32');
  const document = library.FPDF_LoadCustomDocument(access, '');
  try {
    if (!document) return { fault: library.FPDF_GetLastError() === PASSWORD_NEEDED ? 'password' : 'unreadable' };
    const pages = library.FPDF_GetPageCount(document);
    const sizeOf = (page: number): [number, number] => {
      library.FPDF_GetPageSizeByIndexF(document, page, access);
      return [pdfium.getValue(access, 'float'), pdfium.getValue(access + 4, 'float')];
    };
    return { pages, sizes: withSizes ? Array.from({ length: pages }, (_, page) => sizeOf(page)) : [] };
  } finally {
    if (document) library.FPDF_CloseDocument(document);
    pdfium.wasmExports.free(access);
    pdfium.removeFunction(read);
  }
}
