/*
 * Converts the colours of letters in one revision and turns whatever happens into an answer with a
 * status and counts. An attempt walks the pages, and its changed pages are then proved against the
 * files from before. The conversion, the pages and the form colours live outside the attempt,
 * because a second one builds on the first and the answer is read from the latest.
 */
import type { Type3RgbFix, Type3RgbOptions } from '../../app/shared/intake/spot2cmykCommand.ts';
import { FixFailure } from '../rewrite/FixFailure.ts';
import type { Revisions } from '../rewrite/Revisions.ts';
import { LetterColors } from './LetterColors.ts';
import { type FormColors, LetterConversion } from './LetterConversion.ts';
import { PlanChanged, untilPlanHolds } from './PlanChanged.ts';
import { proveColors } from './proveColors.ts';

/** Different presses show the same colour a little differently. */
const LIMITS = { mostOver: 0.1 };

/** Gives letters that are drawings process colours, where they are painted in RGB; all else keeps its colour. */
export function convertLetters(revisions: Revisions, options: Type3RgbOptions): Type3RgbFix {
  const colors = new LetterColors(options);
  let conversion: LetterConversion | undefined;
  let pages: number[] = [];
  let formColors: FormColors | undefined;
  // A function, not a value: conversion and pages are replaced with each attempt, so the counts
  // have to be read at the moment of answering.
  const answer = () => ({
    ...(conversion?.counts ?? { found: 0, fixed: 0, unfixed: 0 }),
    ...colors.method,
    pages,
    colors: conversion?.mostUsed ?? [],
  });
  const convert = () =>
    revisions.revise(
      (pdf) => {
        conversion = new LetterConversion(pdf, colors, formColors ?? new Map());
        pages = conversion.run((done, total) => revisions.progress('type3_rgb', done, total));
        // The first attempt that leaves letters unfixed hands its form colours to the next. Once
        // they are set, letters still unfixed are accepted, so this cannot ask for attempts
        // without end.
        if (conversion.counts.unfixed && !formColors) {
          formColors = conversion.formColors;
          throw new PlanChanged();
        }
        return pages.length ? pages : undefined;
      },
      (files) => proveColors(files, pages, LIMITS, (done, total) => revisions.progress('type3_gate', done, total)),
    );
  try {
    if (untilPlanHolds(convert)) return { status: 'applied', ...answer(), gate: { ok: true } };
    const code = answer().unfixed ? 'unfixable' : undefined;
    return { status: 'none', ...(code && { code }), ...answer() };
  } catch (error) {
    const { code, reason } = error instanceof FixFailure ? error : { code: undefined, reason: '변환 오류' };
    if (!(error instanceof FixFailure)) console.error(error);
    const known = code === 'render_mismatch' || code === 'timeout' ? ({ code } as const) : {};
    const gate = code === 'render_mismatch' && { gate: { ok: false, reason: code } };
    // The order of the spreads matters: fixed and unfixed override the counts of answer(). With 5
    // found and 3 converted before the failure, the answer says 0 fixed and 5 unfixed.
    return { status: 'failed', ...known, reason, ...answer(), fixed: 0, unfixed: answer().found, ...gate };
  }
}
