import { closeSync, existsSync, fstatSync, openSync, readSync } from 'node:fs';
import { createRequire } from 'node:module';
import { fileURLToPath } from 'node:url';
import { init } from '@embedpdf/pdfium';
import { compileLibrary, startLibrary } from './compileLibrary.ts';

declare global {
  /** An option that its types leave out. */
  interface EmscriptenModule {
    thisProgram: string;
  }
}

/** Beside this program, once that is built. */
const shipped = fileURLToPath(new URL('./pdfium.wasm', import.meta.url));
const wasm = existsSync(shipped) ? shipped : createRequire(import.meta.url).resolve('@embedpdf/pdfium/pdfium.wasm');
const library = await init({
  // Else it takes the path of this program, and breaks off at a letter that is Korean or Japanese.
  thisProgram: 'moxtrel_tool',
  instantiateWasm: (imports, done) => startLibrary(compileLibrary(wasm), imports, done),
});
library.PDFiumExt_Init();

/** The library keeps file sizes in 32 bits. */
const LARGEST_FILE = 2 ** 32 - 1;

const PASSWORD_NEEDED = 4;

export type SecondOpinion =
  { pages: number; sizes: [width: number, height: number][] } | { fault: 'password' | 'too_large' | 'unreadable' };

/**
 * What the second reader makes of a PDF: it takes larger files than the first, and may fail where that does not.
 * `sizes` are in points, of the visible pages as shown.
 */
export function askSecondReader(file: number, { withSizes }: { withSizes: boolean }): SecondOpinion {
  if (fstatSync(file).size > LARGEST_FILE) return { fault: 'too_large' };
  const opened = open(file);
  try {
    if (!opened.document) return { fault: library.FPDF_GetLastError() === PASSWORD_NEEDED ? 'password' : 'unreadable' };
    const pages = library.FPDF_GetPageCount(opened.document);
    const sizes = Array.from({ length: withSizes ? pages : 0 }, (_, page) => sizeOf(opened.document, page));
    return { pages, sizes };
  } finally {
    opened.close();
  }
}

/** The library reads the file piece by piece. The document is 0 where it can't be read. */
function open(file: number): { document: number; close(): void } {
  const { size } = fstatSync(file);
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
  const close = () => {
    if (document) library.FPDF_CloseDocument(document);
    pdfium.wasmExports.free(access);
    pdfium.removeFunction(read);
  };
  return { document, close };
}

function sizeOf(document: number, page: number): [width: number, height: number] {
  const { pdfium } = library;
  const size = pdfium.wasmExports.malloc(8);
  library.FPDF_GetPageSizeByIndexF(document, page, size);
  const sides: [number, number] = [pdfium.getValue(size, 'float'), pdfium.getValue(size + 4, 'float')];
  pdfium.wasmExports.free(size);
  return sides;
}

const TO_DRAW = ['FPDF_LoadPage', 'FPDFBitmap_CreateEx', 'FPDFBitmap_GetBuffer', 'FPDF_RenderPageBitmap'];

/** The functions that a build of the library lacks, without which it can't draw pages. */
export const missingToDraw = () => TO_DRAW.filter((name) => !(name in library.pdfium.wasmExports));

const WHITE = 0xffffffff;

/** A part of a page, as wide as that. */
interface Strip {
  /** Pixels per point. */
  scale: number;
  /** In pixels. */
  top: number;
  height: number;
}

/** Kinds of pictures, as the library numbers them, with what it draws of a page. */
const IN_GRAY = { format: 1, flags: 0 };
/** As it is printed, annotations included. */
const AS_PRINTED = { format: 3, flags: 0x01 | 0x800 };

export interface SecondPicture {
  width: number;
  height: number;
  /** Blue, green, red and a byte without meaning. Valid until the next picture is drawn. */
  pixels: Uint8Array;
}

/** `use` gets the pixels line by line, each line `lineLength` bytes after the one before. */
function drawPage<Result>(
  document: number,
  index: number,
  { scale, top, height }: Strip,
  { format, flags }: typeof AS_PRINTED,
  use: (pixels: Uint8Array, width: number, lineLength: number) => Result,
): Result {
  const [width, wholeHeight] = sizeOf(document, index).map((side) => Math.ceil(side * scale)) as [number, number];
  const page = library.FPDF_LoadPage(document, index);
  if (!page) throw new Error('The second reader cannot read the page');
  const bitmap = library.FPDFBitmap_CreateEx(width, height, format, 0, 0);
  try {
    if (!bitmap) throw new Error('The second reader has no memory for the picture');
    library.FPDFBitmap_FillRect(bitmap, 0, 0, width, height, WHITE);
    library.FPDF_RenderPageBitmap(bitmap, page, 0, -top, width, wholeHeight, 0, flags);
    const start = library.FPDFBitmap_GetBuffer(bitmap);
    const lineLength = library.FPDFBitmap_GetStride(bitmap);
    return use(library.pdfium.HEAPU8.subarray(start, start + lineLength * height), width, lineLength);
  } finally {
    if (bitmap) library.FPDFBitmap_Destroy(bitmap);
    library.FPDF_ClosePage(page);
  }
}

/** A document whose pages the second reader draws. */
export class SecondDocument {
  readonly #file: number;
  readonly #opened: ReturnType<typeof open>;

  constructor(path: string) {
    this.#file = openSync(path, 'r');
    this.#opened = open(this.#file);
    if (!this.#opened.document) {
      this.close();
      throw new Error('The second reader cannot open the document');
    }
  }

  /** In points, as shown. */
  sizeOf(page: number): [width: number, height: number] {
    return sizeOf(this.#opened.document, page);
  }

  draw<Result>(page: number, strip: Strip, use: (picture: SecondPicture) => Result): Result {
    return drawPage(this.#opened.document, page, strip, AS_PRINTED, (pixels, width) =>
      use({ width, height: strip.height, pixels }),
    );
  }

  close(): void {
    this.#opened.close();
    closeSync(this.#file);
  }
}

/** What the second reader makes of each page of a small file in memory, in pixels as large as a point; 0 is black. */
export function* drawInGray(file: Uint8Array): Generator<Uint8Array, void> {
  const { pdfium } = library;
  const start = pdfium.wasmExports.malloc(file.length);
  pdfium.HEAPU8.set(file, start);
  const document = library.FPDF_LoadMemDocument(start, file.length, '');
  try {
    for (let page = 0; page < library.FPDF_GetPageCount(document); page++) {
      const height = Math.ceil(sizeOf(document, page)[1]);
      yield drawPage(document, page, { scale: 1, top: 0, height }, IN_GRAY, (pixels, width, lineLength) => {
        const drawn = new Uint8Array(width * height);
        for (let y = 0; y < height; y++) drawn.set(pixels.subarray(y * lineLength, y * lineLength + width), y * width);
        return drawn;
      });
    }
  } finally {
    if (document) library.FPDF_CloseDocument(document);
    pdfium.wasmExports.free(start);
  }
}
