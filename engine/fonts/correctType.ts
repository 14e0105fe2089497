import type { FontFix } from '../../app/shared/intake/fontfixCommand.ts';
import { otherLetters } from '../inspect/fontTypes.ts';
import type { PageFont } from '../inspect/PageFont.ts';
import { writeCode } from '../inspect/readCodes.ts';
import { unpack } from '../inspect/unpack.ts';
import { CompactFont } from '../pdf/CompactFont.ts';
import { addStream } from '../pdf/changeStreams.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { becomeLike, copyOf } from './dictionaries.ts';
import { compareLetters, drawWithBothReaders } from './Specimen.ts';

/** Nothing but the rounding of readers. */
const MOST_DIFFERENCE = 0.04;

/**
 * Makes a font's dictionary tell the truth about its outlines, so that all readers show the letters that only some have
 * shown: those that choose glyphs by their place, as the dictionary asks for.
 */
export function correctType(pdf: mupdf.PDFDocument, font: PageFont, isSeen: boolean): FontFix {
  const program = Buffer.from(unpack(font.program!).bytes);
  const isTrueType = /^(\0\x01\0\0|true)$/.test(program.toString('latin1', 0, 4));
  const form = isTrueType ? 'TrueType in FontFile3' : 'CFF in CIDFontType2';
  const fix = {
    name: font.name,
    form,
    rule: 'type_fix',
    ...otherLetters(font),
    ...(!isSeen && { hidden_only: true }),
  } as const;
  const map = font.descendant('CIDToGIDMap');
  if (!isTrueType && map.isStream()) return { ...fix, status: 'failed', reason: '글자 번호표가 따로 있음' };
  const corrected = isTrueType ? withTrueType(pdf, font, program) : withCompactFont(pdf, font, program);
  const codes = [...font.codes!.seen, ...font.codes!.unseen].map((code) => writeCode(code, font));
  // The first reader has shown the wrong letters itself.
  const { second: wanted } = drawWithBothReaders(font.object, codes);
  const isRight = Object.values(drawWithBothReaders(corrected, codes)).every((drawn) =>
    compareLetters(wanted, drawn, codes.length).every((difference) => difference <= MOST_DIFFERENCE),
  );
  if (!isRight) return { ...fix, status: 'failed', reason: '교정하면 글자 모양이 달라짐' };
  becomeLike(font.object, corrected);
  return { ...fix, status: 'fixed', method: 'A' };
}

function withTrueType(pdf: mupdf.PDFDocument, font: PageFont, program: Buffer): mupdf.PDFObject {
  const descriptor = copyOf(pdf, font.descendant('FontDescriptor'));
  descriptor.delete('FontFile3');
  descriptor.put('FontFile2', addStream(pdf, program, { Length1: program.length }));
  return withDescendant(pdf, font, copyOf(pdf, font.descendant()), descriptor);
}

/** In an OpenType file its glyphs get their places as numbers: then it does not matter by which a reader chooses. */
function withCompactFont(pdf: mupdf.PDFDocument, font: PageFont, program: Buffer): mupdf.PDFObject {
  const outlines = new CompactFont(program);
  const changed = outlines.isInFile && outlines.hasNumbers ? outlines.withPlacesAsNumbers(program) : program;
  const Subtype = outlines.isInFile ? 'OpenType' : 'CIDFontType0C';
  const descriptor = copyOf(pdf, font.descendant('FontDescriptor'));
  descriptor.put('FontFile3', addStream(pdf, changed, { Subtype }));
  const descendant = copyOf(pdf, font.descendant());
  descendant.put('Subtype', 'CIDFontType0');
  descendant.delete('CIDToGIDMap');
  return withDescendant(pdf, font, descendant, descriptor);
}

function withDescendant(
  pdf: mupdf.PDFDocument,
  font: PageFont,
  descendant: mupdf.PDFObject,
  descriptor: mupdf.PDFObject,
): mupdf.PDFObject {
  descendant.put('FontDescriptor', pdf.addObject(descriptor));
  const dictionary = copyOf(pdf, font.object);
  dictionary.put('DescendantFonts', pdf.newArray());
  dictionary.get('DescendantFonts').push(pdf.addObject(descendant));
  return pdf.addObject(dictionary);
}
