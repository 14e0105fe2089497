/*
 * Builds the dictionary and descriptor of a font that is about to get a TrueType program, from its
 * old dictionary and the measures of the new file. A composite font keeps its numbers and gets a
 * new list that leads from them to glyphs; another font loses its encoding, so that its codes lead
 * straight into the program. The program itself is not put in here: the caller adds it to the
 * returned descriptor as FontFile2.
 */
import type { PageFont } from '../inspect/PageFont.ts';
import { addStream } from '../pdf/changeStreams.ts';
import { characterMap } from '../pdf/characterMap.ts';
import { copyOf } from '../pdf/dictionaries.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import type { FontFile } from './FontFile.ts';
import type { Letter } from './readLetters.ts';

/** A font dictionary as it will be, and where its program goes. */
export interface NewFont {
  dictionary: mupdf.PDFObject;
  /**
   * The dictionary already refers to this object, so a program that is put into it later still
   * reaches the font.
   */
  descriptor: mupdf.PDFObject;
}

/** `places`: the glyphs of the new program, by the numbers of the document's. */
export function describeFont(
  pdf: mupdf.PDFDocument,
  font: PageFont,
  letters: readonly Letter[],
  places: ReadonlyMap<number, number>,
  name: string,
  file: FontFile,
): NewFont {
  const descriptor = describeLook(pdf, font, name, file);
  const dictionary = copyOf(pdf, font.object);
  dictionary.put('BaseFont', pdf.newName(name));
  if (font.isComposite) {
    const child = copyOf(pdf, font.descendant());
    child.put('Subtype', 'CIDFontType2');
    child.put('BaseFont', pdf.newName(name));
    child.put('FontDescriptor', descriptor);
    child.put('CIDToGIDMap', addStream(pdf, placesByNumber(places)));
    dictionary.put('DescendantFonts', pdf.newArray());
    dictionary.get('DescendantFonts').push(pdf.addObject(child));
  } else {
    // Every reader finds the glyphs by their codes then, whatever names the document had for them.
    dictionary.put('Subtype', 'TrueType');
    dictionary.delete('Encoding');
    dictionary.put('FontDescriptor', descriptor);
    // Widths that the document states are kept, so its text keeps its spacing.
    if (!dictionary.get('Widths').isArray()) addWidths(pdf, dictionary, letters);
    if (!font.hasToUnicode) {
      const texts = letters.filter(({ text }) => text).map(({ code, text }): [number, string] => [code, text]);
      dictionary.put('ToUnicode', addStream(pdf, characterMap(texts, 1)));
    }
  }
  return { dictionary: pdf.addObject(dictionary), descriptor };
}

const SYMBOLIC = 4;
const NONSYMBOLIC = 32;

function describeLook(pdf: mupdf.PDFDocument, font: PageFont, name: string, file: FontFile): mupdf.PDFObject {
  // With 2048 units per em, an ascent of 1854 becomes 905.
  const inThousandths = (value: number) => Math.round((value * 1000) / file.unitsPerEm);
  const former = font.descendant('FontDescriptor');
  const numberOf = (key: string, otherwise: number) => {
    // Without a former descriptor `former` is no number either, so the fallback is taken.
    const value = former.isDictionary() ? former.get(key) : former;
    return value.isNumber() ? value.asNumber() : otherwise;
  };
  const ascent = inThousandths(file.ascent);
  // Box, ascent and descent come from the new file, the rest from the former descriptor where it
  // has numbers. The two flags exclude each other: 34 (32 + 2) becomes 6 (4 + 2), which tells
  // readers to use the font's own table of codes.
  const descriptor = pdf.addObject({
    Type: 'FontDescriptor',
    Flags: (numberOf('Flags', 0) & ~NONSYMBOLIC) | SYMBOLIC,
    FontBBox: file.box.map(inThousandths),
    ItalicAngle: numberOf('ItalicAngle', 0),
    Ascent: ascent,
    Descent: inThousandths(file.descent),
    CapHeight: numberOf('CapHeight', ascent),
    StemV: numberOf('StemV', 80),
    MissingWidth: numberOf('MissingWidth', 0),
  });
  descriptor.put('FontName', pdf.newName(name));
  return descriptor;
}

function placesByNumber(places: ReadonlyMap<number, number>): Buffer {
  // Two bytes for each number from 0 to the highest, the high byte first. The places {3: 1, 5: 2}
  // give 12 bytes, with 1 at offset 6 and 2 at offset 10; numbers between them stay 0, the glyph
  // for missing characters.
  const list = Buffer.alloc(2 * (Math.max(0, ...places.keys()) + 1));
  for (const [number, place] of places) list.writeUInt16BE(place, 2 * number);
  return list;
}

/** The fonts that every reader has may stand in a document without them. */
function addWidths(pdf: mupdf.PDFDocument, dictionary: mupdf.PDFObject, letters: readonly Letter[]): void {
  const codes = letters.map(({ code }) => code);
  const [first, last] = [Math.min(...codes), Math.max(...codes)];
  // The list has to run without gaps from the first code to the last: codes 65 and 68 give four
  // entries, of which those for 66 and 67 stay 0. At least one letter is needed to have a range.
  const widths = new Array<number>(last - first + 1).fill(0);
  for (const { code, width } of letters) widths[code - first] = width;
  dictionary.put('FirstChar', first);
  dictionary.put('LastChar', last);
  dictionary.put('Widths', pdf.addObject(widths));
}
