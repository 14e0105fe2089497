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
  fonts: readonly { font: PageFont; isSeen: boolean }[],
  choice: FontChoice,
  revisions: Revisions,
): FontFix[] {
  const fixes: FontFix[] = [];
  let waiting: MissingFont[] = [];
  for (const [at, { font, isSeen }] of fonts.entries()) {
    revisions.progress('plan', at, fonts.length);
    const missing: MissingFont = { font, letters: [], isSeen, refused: [] };
    try {
      const { seen, unseen } = font.codes!;
      missing.letters = readLetters(font, new Set([...seen, ...unseen]));
      waiting.push(missing);
    } catch (error) {
      console.error(error);
      fixes.push({ ...describe(missing), status: 'failed', reason: '폰트 정보를 읽을 수 없음' });
    }
  }
  while (waiting.length) {
    revisions.progress('subset_apply');
    const plans: FontPlan[] = [];
    for (const missing of waiting) {
      const plan = planFont(missing, choice);
      if ('file' in plan) plans.push(plan);
      else fixes.push({ ...describe(missing), status: 'failed', ...plan });
    }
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

function apply({ dictionary, plan: { missing, candidate, facts } }: EmbeddedFont): FontFix {
  becomeLike(missing.font.object, dictionary);
  const { rule, name: font } = candidate;
  return { ...describe(missing), status: 'fixed', rule, font, glyphs: missing.letters.length, ...facts };
}

function describe({ font, isSeen }: MissingFont): Pick<FontFix, 'name' | 'form' | 'hidden_only'> {
  const { name, isComposite, encoding, forms } = font;
  return { name, form: (isComposite && encoding) || forms[0]!, ...(!isSeen && { hidden_only: true }) };
}
