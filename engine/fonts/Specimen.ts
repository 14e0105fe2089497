import * as mupdf from '../pdf/mupdf.ts';
import { drawInGray } from '../pdf/pdfium.ts';

/** A letter of a font file, drawn without any document. */
interface SampleGlyph {
  glyph: number;
  /** How far it is pressed together. */
  scale: number;
}

/** In pixels. */
const SIZE = 32;
const CELL = 56;
const LEFT = 12;
const BASELINE = 40;
const COLUMNS = 24;
const ROWS = 24;
const [WIDTH, HEIGHT] = [COLUMNS * CELL, ROWS * CELL];

/** How many letters one picture holds. */
const ON_A_PAGE = COLUMNS * ROWS;

/** Gray pictures of letters, one letter in each cell, in the order in which they were given. */
export type Pictures = Uint8Array[];

/** `texts`: the codes of single letters, in hexadecimal digits. `encoding` takes the place of the font's own. */
export function drawWithBothReaders(
  dictionary: mupdf.PDFObject,
  texts: readonly string[],
  encoding?: string,
): { first: Pictures; second: Pictures } {
  const pdf = new mupdf.PDFDocument();
  try {
    const font = pdf.graftObject(dictionary);
    if (encoding) font.put('Encoding', encoding);
    const resources = pdf.addObject({ Font: { F: font } });
    for (let start = 0; start < texts.length; start += ON_A_PAGE) {
      const letters = texts.slice(start, start + ON_A_PAGE).map((text, at) => {
        const [x, y] = placeOf(at);
        return `1 0 0 1 ${x} ${HEIGHT - y} Tm<${text}>Tj `;
      });
      const content = `BT /F ${SIZE} Tf ${letters.join('')}ET`;
      pdf.insertPage(-1, pdf.addPage([0, 0, WIDTH, HEIGHT], 0, resources, content));
    }
    const first = Array.from({ length: pdf.countPages() }, (_, at) => {
      const page = pdf.loadPage(at);
      const picture = page.toPixmap(mupdf.Matrix.identity, mupdf.ColorSpace.DeviceGray, false);
      page.destroy();
      return pixelsOf(picture);
    });
    const saved = pdf.saveToBuffer('compress');
    const second = [...drawInGray(saved.asUint8Array().slice())];
    saved.destroy();
    return { first, second };
  } finally {
    pdf.destroy();
  }
}

export function drawGlyphs(font: mupdf.Font, glyphs: readonly SampleGlyph[]): Pictures {
  const pictures: Pictures = [];
  for (let start = 0; start < glyphs.length; start += ON_A_PAGE) {
    const picture = new mupdf.Pixmap(mupdf.ColorSpace.DeviceGray, [0, 0, WIDTH, HEIGHT], false);
    picture.clear(255);
    const text = new mupdf.Text();
    glyphs.slice(start, start + ON_A_PAGE).forEach(({ glyph, scale }, at) => {
      text.showGlyph(font, [SIZE * scale, 0, 0, -SIZE, ...placeOf(at)], glyph, 0);
    });
    const device = new mupdf.DrawDevice(mupdf.Matrix.identity, picture);
    device.fillText(text, mupdf.Matrix.identity, mupdf.ColorSpace.DeviceGray, [0], 1);
    device.close();
    device.destroy();
    text.destroy();
    pictures.push(pixelsOf(picture));
  }
  return pictures;
}

function placeOf(at: number): [x: number, y: number] {
  return [(at % COLUMNS) * CELL + LEFT, Math.floor(at / COLUMNS) * CELL + BASELINE];
}

function pixelsOf(picture: mupdf.Pixmap): Uint8Array {
  const pixels = Uint8Array.from(picture.getPixels());
  picture.destroy();
  return pixels;
}

/** How much of a letter's ink lies elsewhere in the other picture, from 0 to 2; for each of `count` letters. */
export function compareLetters(one: Pictures, other: Pictures, count: number): number[] {
  return Array.from({ length: count }, (_, at) => {
    const [a, b] = [one, other].map((pictures) => pictures[Math.floor(at / ON_A_PAGE)]!) as [Uint8Array, Uint8Array];
    const cell = at % ON_A_PAGE;
    const start = Math.floor(cell / COLUMNS) * CELL * WIDTH + (cell % COLUMNS) * CELL;
    let [difference, ink] = [0, 0];
    for (let row = 0; row < CELL; row++) {
      for (let pixel = start + row * WIDTH; pixel < start + row * WIDTH + CELL; pixel++) {
        difference += Math.abs(a[pixel]! - b[pixel]!);
        ink += 510 - a[pixel]! - b[pixel]!;
      }
    }
    return ink > 0 ? (2 * difference) / ink : 0;
  });
}
