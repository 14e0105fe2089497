/*
 * Words the creep settings for the side panel, the examples and the preview. The arithmetic comes
 * from the shared creepPlan and creepThickness; here a text is chosen by whether creep is on,
 * whether a total is set by hand, and whether the number of sheets is known.
 */
import { type Creep, creepPlan, creepThickness } from '../../../../../shared/impose/creep.ts';
import type { ImposeLayout } from '../../../../../shared/impose/imposeCommand.ts';
import { t } from '../../../../i18nRenderer.ts';
import { mm, mm2, mm3 } from './numbers.ts';

const PAGES_PER_SHEET = 4;
const EXAMPLE_PAGES = [16, 32, 48, 80];

/** How the sheets move; their count may not be known yet. */
export function creepCalcText(creep: Creep, sheets: number | null): string {
  if (!creep.enabled) return '';
  // An unknown count is passed as 0, for which no plan is expected; the text then gives the step
  // per sheet or the manual total.
  const plan = creepPlan(creep, sheets ?? 0);
  if (plan) {
    const values = { sheets: plan.sheets, pages: plan.sheets * PAGES_PER_SHEET, step: mm3(plan.step) };
    return t(plan.sheets === 1 ? 'impose.creep.resultOne' : 'impose.creep.result', values);
  }
  return creep.manual === null
    ? t('impose.creep.resultStep', { step: mm3(creepThickness(creep)) })
    : t('impose.creep.resultManual', { total: mm2(creep.manual) });
}

/** What the thickness of the paper means for books of some sizes. */
export function creepExamplesText(creep: Creep): string {
  // A total set by hand does not follow from the paper, so examples by page count would mean
  // nothing.
  if (creep.manual !== null) return '';
  const items = EXAMPLE_PAGES.map((pages) => {
    // Switched on for the calculation only, so the examples also show while creep is off. 16 pages
    // are 4 sheets; at 0.125 mm a step the innermost moves 3 × 0.125 = 0.375, shown as 0.38.
    const plan = creepPlan({ ...creep, enabled: true }, pages / PAGES_PER_SHEET);
    return t('impose.creep.exampleItem', { pages, max: mm2(plan?.max) });
  });
  return t('impose.creep.examples', { list: items.join(' · ') });
}

/** "Uncoated 100 gsm" or "0.1 mm thick" */
export function creepPaperText({ paper, gsm, thickness }: Creep): string {
  return paper === 'thickness'
    ? t('impose.creep.valThickness', { t: mm3(thickness) })
    : t('impose.creep.valPaper', { paper: t(`impose.creep.paper.${paper}`), gsm: mm(gsm) });
}

/** "On · innermost 1.88 mm" */
export function creepSummary(creep: Creep, sheets: number | null): string {
  if (!creep.enabled) return t('impose.side.off');
  // Without a plan the manual total stands in; if that is null too, the paper is named instead of
  // a distance.
  const innermost = creepPlan(creep, sheets ?? 0)?.max ?? creep.manual;
  return [
    t('impose.side.on'),
    innermost === null ? creepPaperText(creep) : t('impose.creep.maxShort', { mm: mm2(innermost) }),
    ...(creep.manual === null ? [] : [t('impose.creep.manualTag')]),
  ].join(' · ');
}

/** How far the pages of one sheet have moved. */
export function sheetCreepText(layout: ImposeLayout | null, sheet: number): string {
  // Compared with undefined, not tested for truth, so a sheet that moves by 0 still gets its text.
  const face = layout?.creep && layout.sheets.find(({ index, creep }) => index === sheet && creep !== undefined);
  return face ? t('impose.preview.creep', { mm: mm2(face.creep) }) : '';
}
