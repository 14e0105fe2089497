/*
 * Converts spot colours in attempts that share one plan, then reports what was converted, excluded
 * and skipped. When an ink turns out to have to stay, the plan records it and throws, and the next
 * attempt starts with that knowledge. Changed pages are compared with their former look before the
 * conversion is handed back.
 */
import type { ColourFixes } from '../../app/shared/intake/spot2cmykCommand.ts';
import type { Revisions } from '../rewrite/Revisions.ts';
import { untilPlanHolds } from './PlanChanged.ts';
import { proveColors } from './proveColors.ts';
import { SpotConversion } from './SpotConversion.ts';
import { SpotPlan } from './SpotPlan.ts';

export type SpotFixes = Pick<ColourFixes, 'converted' | 'excluded' | 'skipped' | 'images' | 'shadings' | 'warnings'>;

/** The same colours but for rounding. */
const LIMITS = { mostOver: 0.05, great: 12 };

/** Turns all spot colours into process colours that look the same, but for those that no press prints as colours. */
export function convertSpots(revisions: Revisions): SpotFixes {
  // Made once, outside the attempts: a plan made inside would forget the skipped inks, and the
  // same PlanChanged would be thrown again.
  const plan = new SpotPlan();
  const conversion = untilPlanHolds(() => convert(revisions, plan));
  // Without a conversion there is nothing to count, but the inks that were excluded or skipped are
  // still reported from the plan.
  const { uses = new Map<string, number>(), images = 0, shadings = 0 } = conversion ?? {};
  return {
    converted: [...uses].map(([name, count]) => ({
      name,
      cmyk: conversion?.solids.get(name) ?? [],
      uses: count,
      process_only: false,
    })),
    excluded: [...plan.excluded],
    skipped: [...plan.skipped].map(([name, reason]) => ({ name, reason })),
    images,
    shadings,
    warnings: [...(conversion?.warnings ?? [])],
  };
}

function convert(revisions: Revisions, plan: SpotPlan): SpotConversion | undefined {
  return revisions.revise(
    (pdf, later) => {
      revisions.progress('scan');
      const conversion = new SpotConversion(pdf, plan, later);
      const pages = conversion.run((done, total) => revisions.progress('rewrite', done, total));
      return pages.length ? { conversion, pages } : undefined;
    },
    (files, { pages }) =>
      proveColors(files, pages, LIMITS, (done, total) => revisions.progress('render_check', done, total)),
  )?.conversion;
}
