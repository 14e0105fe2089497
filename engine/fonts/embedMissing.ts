/*
 * Takes missing fonts through rounds of planning, embedding and checking until each is either
 * fixed or reported as failed. Letters are read once, before the first round. A font whose
 * replacement draws wrongly goes into the next round with that candidate on its refused list,
 * which is the state that rounds share. The document's own font object changes only after its
 * replacement has passed the check.
 */
import type { FontFix } from '../../app/shared/intake/fontfixCommand.ts';
import type { PageFont } from '../inspect/PageFont.ts';
import { becomeLike } from '../pdf/dictionaries.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import type { Revisions } from '../rewrite/Revisions.ts';
import type { FontChoice } from './chooseFonts.ts';
import { type EmbeddedFont, embedFonts } from './embedFonts.ts';
import { type FontPlan, type MissingFont, planFont } from './planFont.ts';
import { findWrongFonts } from './proveFonts.ts';
import { readLetters } from './readLetters.ts';

/** Gives fonts that the document only names a program; `isSeen` where some of their text is printed. */
export function embedMissing(
  pdf: mupdf.PDFDocument,
  fonts: readonly { font: PageFont; isSeen: boolean; isForForm: boolean }[],
  choice: FontChoice,
  revisions: Revisions,
): FontFix[] {
  const fixes: FontFix[] = [];
  let waiting: MissingFont[] = [];
  for (const [at, { font, isSeen, isForForm }] of fonts.entries()) {
    revisions.progress('plan', at, fonts.length);
    // Made outside the try block, because the catch block needs it to describe the font.
    const missing: MissingFont = { font, letters: [], spare: [], isSeen, refused: [] };
    try {
      const { seen, unseen } = font.codes!;
      const written = new Set([...seen, ...unseen]);
      missing.letters = readLetters(font, written);
      // Someone may type characters into a form that the document does not contain yet. Codes
      // without a known text are left out, as nothing tells which letter they need.
      if (isForForm) missing.spare = readLetters(font, codesBeside(written)).filter(({ text }) => text);
      waiting.push(missing);
    } catch (error) {
      console.error(error);
      fixes.push({ ...describe(missing), status: 'failed', reason: '폰트 정보를 읽을 수 없음' });
    }
  }
  // The end depends on planFont: it has to pass over refused candidates and return a reason
  // instead of a file when none is left.
  while (waiting.length) {
    revisions.progress('subset_apply');
    const plans: FontPlan[] = [];
    for (const missing of waiting) {
      const plan = planFont(missing, choice);
      if ('file' in plan) plans.push(plan);
      else fixes.push({ ...describe(missing), status: 'failed', ...plan });
    }
    // All plans of a round go in together, since fonts with the same source can share a program.
    const embedded = embedFonts(pdf, plans);
    let proven = 0;
    const wrong = new Set(findWrongFonts(embedded, () => revisions.progress('verify', proven++, embedded.length)));
    for (const font of embedded) if (!wrong.has(font)) fixes.push(apply(font));
    // They get the next best font.
    waiting = Array.from(wrong, ({ plan: { missing, candidate } }) => {
      missing.refused.push(candidate);
      return missing;
    });
  }
  return fixes;
}

/** All that a font has which is not composite. */
const codesBeside = (written: ReadonlySet<number>) =>
  Array.from({ length: 0x100 }, (_, code) => code).filter((code) => !written.has(code));

function apply({ dictionary, plan: { missing, candidate, facts } }: EmbeddedFont): FontFix {
  becomeLike(missing.font.object, dictionary);
  const { rule, name: font } = candidate;
  // `glyphs` counts the letters that the document uses, without the spare ones.
  return { ...describe(missing), status: 'fixed', rule, font, glyphs: missing.letters.length, ...facts };
}

function describe({ font, isSeen }: MissingFont): Pick<FontFix, 'name' | 'form' | 'hidden_only'> {
  const { name, isComposite, encoding, forms } = font;
  // A composite font is described by its encoding if it has one, any other by its first form.
  // `hidden_only` is left out, not set to false, when some text is seen.
  return { name, form: (isComposite && encoding) || forms[0]!, ...(!isSeen && { hidden_only: true }) };
}
