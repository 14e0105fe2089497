import { addStream } from '../pdf/changeStreams.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { describeFont, type NewFont } from './describeFont.ts';
import { FontProgram } from './FontProgram.ts';
import { type FontPlan, wantedGlyphs } from './planFont.ts';

/** A font as it will stand in the document. */
export interface EmbeddedFont extends NewFont {
  plan: FontPlan;
  program: FontProgram;
}

/** Makes the programs of the fonts, which share them where they can. The document does not use them yet. */
export function embedFonts(pdf: mupdf.PDFDocument, plans: readonly FontPlan[]): EmbeddedFont[] {
  const programs: { program: FontProgram; source: string }[] = [];
  const embedded = plans.map((plan): EmbeddedFont => {
    const { missing, candidate, file, characters } = plan;
    const { font } = missing;
    const source = `${candidate.path} ${candidate.face}`;
    const wanted = wantedGlyphs(plan);
    for (let at = 0; ; at++) {
      const entry = (programs[at] ??= { program: new FontProgram(file, candidate.rule !== 'pc'), source });
      if (entry.source !== source) continue;
      const { program } = entry;
      const places = font.isComposite ? program.add(wanted) : program.addCodes(wanted);
      if (!places) continue;
      const name = `${subsetTag(at)}+${candidate.name.replace(/\s/g, '')}`;
      return { plan, program, ...describeFont(pdf, font, [...characters.keys()], places, name, file) };
    }
  });
  const streams = new Map<FontProgram, mupdf.PDFObject>();
  for (const { program, descriptor } of embedded) {
    let stream = streams.get(program);
    if (!stream) {
      const bytes = program.bytes();
      streams.set(program, (stream = addStream(pdf, bytes, { Length1: bytes.length })));
    }
    descriptor.put('FontFile2', stream);
  }
  return embedded;
}

/** Six letters that mark a font of which only some characters are there, another one for each program. */
function subsetTag(program: number): string {
  const digits = program.toString(26).padStart(6, '0');
  return Array.from(digits, (digit) => String.fromCharCode(65 + Number.parseInt(digit, 26))).join('');
}
