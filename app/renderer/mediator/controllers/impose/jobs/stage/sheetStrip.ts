/*
 * Builds the strip of numbered sheet buttons, with a line of text that lists the sheets that
 * stopped the job. Findings name faces, which are first turned into sheet numbers; these mark the
 * buttons and, in a long job, decide which are shown. Nothing is kept between calls, so a new
 * current sheet needs a new strip.
 */
import type { ImposeLayout } from '../../../../../../shared/impose/imposeCommand.ts';
import { warningLevel } from '../../../../../../shared/impose/warnings.ts';
import { t } from '../../../../../i18nRenderer.ts';
import { html, type Markup } from '../../../../../widgets/markup.ts';
import { sheetCreepText } from '../../imposeText/creep.ts';
import { sheetPagesText } from '../../imposeText/pages.ts';

/** So many sheets are all shown. */
const STRIP_MAX = 12;
/**
 * Limits the buttons added for stopped sheets, lowest numbers first; the text still lists them
 * all.
 */
const SHOWN_PROBLEMS = 4;

/** The numbers of all sheets, or those that matter; the buttons carry `data-sheet`. */
export function sheetStrip(layout: ImposeLayout, current: number): Markup {
  const count = layout.stats.sheets;
  const stopped = sheetsNamedBy(layout, layout.stops);
  const toReview = sheetsNamedBy(
    layout,
    layout.warnings.filter((warning) => warningLevel(warning) === 'review'),
  );
  const problems = [...stopped].sort((one, other) => one - other);
  const numbers = stripNumbers(count, current, problems);
  const button = (sheet: number) => {
    // A sheet with both a stop and a warning is marked as stopped.
    const mark = stopped.has(sheet) ? 'stop' : toReview.has(sheet) && 'warn';
    const title = [sheetPagesText(layout, sheet), sheetCreepText(layout, sheet)].filter(Boolean).join(' · ');
    return html`<button type="button" class="imp-thumb ${mark} ${sheet === current && 'cur'}" data-sheet="${sheet}" title="${title}">${sheet}</button>`;
  };
  // An ellipsis stands where numbers are skipped, as between 3 and 7; the first is compared with
  // 0, so 1 has none before it.
  return html`
    <div class="imp-strip">
      ${problems.length ? t('impose.preview.stripProblems', { count, list: problems.join(', ') }) : t('impose.preview.strip', { count })}
      <div>${numbers.map((sheet, at) => [sheet > (numbers[at - 1] ?? 0) + 1 && html`<span>…</span>`, button(sheet)])}</div>
    </div>`;
}

export function stripNumbers(count: number, current: number, problems: readonly number[]): number[] {
  if (count <= STRIP_MAX) return Array.from({ length: count }, (_, at) => at + 1);
  // The set drops duplicates, and the filter below drops neighbours outside the job, such as 0
  // when sheet 1 is current.
  const shown = new Set([1, 2, 3, count, current - 1, current, current + 1, ...problems.slice(0, SHOWN_PROBLEMS)]);
  return [...shown].filter((sheet) => sheet >= 1 && sheet <= count).sort((one, other) => one - other);
}

/** They name faces. */
function sheetsNamedBy({ sheets }: ImposeLayout, findings: readonly { faces?: number[] }[]): Set<number> {
  // A face that the layout lacks adds nothing, and two faces of one sheet count once.
  return new Set(findings.flatMap(({ faces = [] }) => faces.flatMap((face) => sheets[face]?.index ?? [])));
}
