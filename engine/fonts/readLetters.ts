import type { PageFont } from '../inspect/PageFont.ts';
import { writeCode } from '../inspect/readCodes.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { emptyFont } from './emptyFont.ts';

/** One character of a font, as the text of a document calls for it. */
export interface Letter {
  code: number;
  /** The number by which a composite font knows its glyph; of other fonts the code. */
  glyph: number;
  /** Empty where nobody can tell. */
  text: string;
  /** In thousandths of the font's size. */
  width: number;
}

/** Finds out what the codes of a text stand for. The PDF library knows all tables that this takes. */
export function readLetters(font: PageFont, codes: Iterable<number>): Letter[] {
  const pdf = new mupdf.PDFDocument();
  try {
    const list = [...codes].sort((a, b) => a - b);
    const copy = pdf.graftObject(font.object);
    if (hasOwnTable(font)) copy.delete('ToUnicode');
    if (font.isComposite) fillWith(emptyFont(pdf), copy.get('DescendantFonts', 0), pdf);
    const drawn = drawCodes(pdf, copy, font, list);
    return list.map((code, at) => {
      const { glyph = 0, text = '', width = 0 } = drawn.get(at) ?? {};
      return { code, glyph: font.isComposite ? glyph : code, text, width };
    });
  } finally {
    pdf.destroy();
  }
}

/** Readers choose glyphs by the encoding; the table for searching text may say something else. */
function hasOwnTable(font: PageFont): boolean {
  if (!font.isComposite) return !font.object.get('Encoding').isNull();
  const collection = font.descendant('CIDSystemInfo', 'Ordering').asString();
  return /^(Korea1|KR|Japan1|GB1|CNS1)$/.test(collection);
}

/** With an embedded font the library tells the number of the glyph, else one of a font of its own. */
function fillWith(program: mupdf.PDFObject, child: mupdf.PDFObject, pdf: mupdf.PDFDocument): void {
  const name = child.get('BaseFont').asName() || 'Font';
  const descriptor = { Type: 'FontDescriptor', FontName: name, Flags: 4, FontBBox: [0, 0, 1000, 1000], StemV: 80 };
  child.put('Subtype', 'CIDFontType2');
  child.put('CIDToGIDMap', 'Identity');
  child.put('FontDescriptor', pdf.addObject({ ...descriptor, FontFile2: program }));
}

interface Drawn {
  glyph: number;
  text: string;
  width: number | undefined;
}

const LINE = 10;
const UNKNOWN = 0xfffd;

/** Each code stands twice on a line of its own, so that the second one tells the width of the first. */
function drawCodes(
  pdf: mupdf.PDFDocument,
  object: mupdf.PDFObject,
  font: PageFont,
  codes: readonly number[],
): Map<number, Drawn> {
  const lines = codes.map((code, at) => {
    const text = writeCode(code, font);
    return `1 0 0 1 0 ${at * LINE} Tm<${text}${text}>Tj `;
  });
  const resources = pdf.addObject({ Font: { F: object } });
  const content = `BT /F 1 Tf ${lines.join('')}ET`;
  pdf.insertPage(-1, pdf.addPage([0, 0, LINE, codes.length * LINE], 0, resources, content));
  const page = pdf.loadPage(0);
  const drawn = new Map<number, Drawn>();
  const starts = new Map<number, number>();
  const device = new mupdf.Device({
    fillText: (text) =>
      text.walk({
        showGlyph(_, [, , , , x, y], glyph, character) {
          const at = Math.round(y / LINE);
          const known = drawn.get(at);
          const start = starts.get(at);
          if (!known) {
            starts.set(at, x);
            const text = character === UNKNOWN ? '' : String.fromCodePoint(character);
            // In vertical text a letter stands in the middle of the line.
            drawn.set(at, { glyph, text, width: font.isVertical ? Math.round(x * -2000) : undefined });
          } else if (known.width !== undefined) {
            return;
          } else if (glyph < 0) {
            known.text += String.fromCodePoint(character); // One glyph for several letters.
          } else {
            known.width = Math.round((x - start!) * 1e4) / 10;
          }
        },
      }),
  });
  page.run(device, mupdf.Matrix.identity);
  device.close();
  device.destroy();
  page.destroy();
  return drawn;
}
