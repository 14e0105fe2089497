/*
 * Brings a font's dictionary into line with the outlines that its program holds. The first bytes
 * of the program, and whether CIDToGIDMap is a stream, pick one of three builders; each works on
 * copies and adds a new dictionary to the document. The old and the new dictionary are then drawn,
 * and only when the letters match does the font's own object take over the new entries. A mismatch
 * or an error ends as a fix with the status 'failed' and a reason.
 */
import type { FontFix } from '../../app/shared/intake/fontfixCommand.ts';
import { otherLetters, placesIn } from '../inspect/fontTypes.ts';
import type { PageFont } from '../inspect/PageFont.ts';
import { writeCode } from '../inspect/readCodes.ts';
import { unpack } from '../inspect/unpack.ts';
import { CompactFont } from '../pdf/CompactFont.ts';
import { addStream } from '../pdf/changeStreams.ts';
import { becomeLike, copyOf } from '../pdf/dictionaries.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { TOLERANCE } from './CompactOutlines.ts';
import { describeFont } from './describeFont.ts';
import { FontFile } from './FontFile.ts';
import { FontProgram } from './FontProgram.ts';
import { MOST_DIFFERENCE, MOST_OF_CURVES } from './proveFonts.ts';
import { readLetters } from './readLetters.ts';
import { compareLetters, drawWithBothReaders } from './Specimen.ts';

/**
 * Makes a font's dictionary tell the truth about its outlines, so that all readers show the letters that only some have
 * shown: those that choose glyphs by their place, as the dictionary asks for.
 */
export function correctType(pdf: mupdf.PDFDocument, font: PageFont, isSeen: boolean): FontFix {
  const program = Buffer.from(unpack(font.program!).bytes);
  // Latin-1 turns each byte into one character, so the bytes 00 01 00 00 can be matched as text.
  // Whatever begins otherwise, "OTTO" for example, is handled as CFF.
  const isTrueType = /^(\0\x01\0\0|true)$/.test(program.toString('latin1', 0, 4));
  const form = isTrueType ? 'TrueType in FontFile3' : 'CFF in CIDFontType2';
  const fix = {
    name: font.name,
    form,
    rule: 'type_fix',
    ...otherLetters(font),
    ...(!isSeen && { hidden_only: true }),
  } as const;
  // Only a stream lists places one by one; a name such as Identity does not count. A TrueType
  // program can keep its list, so the question matters for CFF alone.
  const hasOwnPlaces = !isTrueType && font.descendant('CIDToGIDMap').isStream();
  const correct = isTrueType ? withTrueType : hasOwnPlaces ? asTrueType : withCompactFont;
  try {
    const corrected = correct(pdf, font, program);
    // asTrueType builds a new program from single glyphs, so its letters are held to a limit of
    // their own.
    if (!showsTheSame(font, corrected, hasOwnPlaces ? MOST_OF_CURVES : MOST_DIFFERENCE)) {
      return { ...fix, status: 'failed', reason: '교정하면 글자 모양이 달라짐' };
    }
    // This must stay the last step of the attempt: a failed comparison or an error before it
    // leaves the font's entries as they were.
    becomeLike(font.object, corrected);
  } catch (error) {
    console.error(error);
    return { ...fix, status: 'failed', reason: '폰트 데이터를 읽을 수 없음' };
  }
  return { ...fix, status: 'fixed', ...(hasOwnPlaces ? { method: 'B', tolerance: TOLERANCE } : { method: 'A' }) };
}

/** In both readers what the second has shown; the first has shown the wrong letters itself. */
function showsTheSame(font: PageFont, corrected: mupdf.PDFObject, mostDifference: number): boolean {
  // Both drawings need the same codes in the same order, because compareLetters pairs letters by
  // their position. Codes of unseen text count too, so a wrong hidden letter also stops the fix.
  const codes = [...font.codes!.seen, ...font.codes!.unseen].map((code) => writeCode(code, font));
  const { second: wanted } = drawWithBothReaders(font.object, codes);
  // Both pictures of the corrected font are measured against the one wanted picture, letter by
  // letter and not on average: 0 means equal ink, 2 means no ink in common, and a single letter
  // above the limit fails the font.
  return Object.values(drawWithBothReaders(corrected, codes)).every((drawn) =>
    compareLetters(wanted, drawn, codes.length).every((difference) => difference <= mostDifference),
  );
}

function withTrueType(pdf: mupdf.PDFDocument, font: PageFont, program: Buffer): mupdf.PDFObject {
  // The program's bytes stay the same and only move to the key for TrueType. The descendant is
  // copied with its subtype and CIDToGIDMap, which already suit such outlines.
  const descriptor = copyOf(pdf, font.descendant('FontDescriptor'));
  descriptor.delete('FontFile3');
  descriptor.put('FontFile2', addStream(pdf, program, { Length1: program.length }));
  return withDescendant(pdf, font, copyOf(pdf, font.descendant()), descriptor);
}

/** In an OpenType file its glyphs get their places as numbers: then it does not matter by which a reader chooses. */
function withCompactFont(pdf: mupdf.PDFDocument, font: PageFont, program: Buffer): mupdf.PDFObject {
  const outlines = new CompactFont(program);
  const changed = outlines.isInFile && outlines.hasNumbers ? outlines.withPlacesAsNumbers(program) : program;
  // The subtype has to name the wrapping: a whole OpenType file or bare CFF data.
  const Subtype = outlines.isInFile ? 'OpenType' : 'CIDFontType0C';
  const descriptor = copyOf(pdf, font.descendant('FontDescriptor'));
  descriptor.put('FontFile3', addStream(pdf, changed, { Subtype }));
  const descendant = copyOf(pdf, font.descendant());
  descendant.put('Subtype', 'CIDFontType0');
  // CIDToGIDMap belongs to CIDFontType2 only. No list is lost here, since fonts with a stream go
  // to asTrueType.
  descendant.delete('CIDToGIDMap');
  return withDescendant(pdf, font, descendant, descriptor);
}

/** Only TrueType fonts may have a list of places: the letters that the document uses become such a font. */
function asTrueType(pdf: mupdf.PDFDocument, font: PageFont, program: Buffer): mupdf.PDFObject {
  const file = new FontFile(program);
  const placeOf = placesIn(font);
  const letters = readLetters(font, new Set([...font.codes!.seen, ...font.codes!.unseen]));
  const outlines = new FontProgram(file, false);
  // `number` stays the one that the document uses, while `glyph` is its place in the old program.
  // The map that add() returns leads from these numbers to places in the new program, and
  // describeFont writes it as the new CIDToGIDMap.
  const wanted = letters.map(({ glyph, width }) => ({ number: glyph, glyph: placeOf(glyph), width }));
  const name = font.object.get('BaseFont').asName();
  const { dictionary, descriptor } = describeFont(pdf, font, letters, outlines.add(wanted), name, file);
  const bytes = outlines.bytes();
  descriptor.put('FontFile2', addStream(pdf, bytes, { Length1: bytes.length }));
  return dictionary;
}

function withDescendant(
  pdf: mupdf.PDFDocument,
  font: PageFont,
  descendant: mupdf.PDFObject,
  descriptor: mupdf.PDFObject,
): mupdf.PDFObject {
  descendant.put('FontDescriptor', pdf.addObject(descriptor));
  const dictionary = copyOf(pdf, font.object);
  // A composite font has exactly one descendant, so a new array takes the place of the old one
  // instead of growing by a second entry.
  dictionary.put('DescendantFonts', pdf.newArray());
  dictionary.get('DescendantFonts').push(pdf.addObject(descendant));
  return pdf.addObject(dictionary);
}
