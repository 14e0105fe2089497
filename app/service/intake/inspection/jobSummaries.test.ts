/*
 * Checks what the four summary functions return for an inspection and for the three fixes. Inputs
 * are partial objects, most of them cast to the full types, and `toMatchObject` leaves alone the
 * fields that an expectation doesn't name. One table sends each stage status through all three fix
 * summaries, because they take state and code from the same mapping.
 */
import { expect, test } from 'vitest';
import type { StructureAction } from '../../../shared/intake/fixCommands.ts';
import type { StageResult } from '../../../shared/intake/fixStages.ts';
import type { GoodInspection, IntakeFinding } from '../../../shared/intake/inspection.ts';
import { fontfixJobSummary, inspectJobSummary, spotJobSummary, structfixJobSummary } from './jobSummaries.ts';

function summaryOf(findings: object[], rest: object = {}) {
  return inspectJobSummary({
    ok: true,
    verdict: 'caution',
    findings: findings as IntakeFinding[],
    ...rest,
  } as GoodInspection);
}

test('what the screens learn of an inspection', () => {
  expect(inspectJobSummary({ ok: false })).toEqual({ level: 'caution', code: 'inspect_failed', reason: null });
  // Fifty pages are more than a summary lists, so the expected slice of 40 shows where the list is
  // cut.
  const pages = Array.from({ length: 50 }, (_, at) => at + 1);
  expect(
    summaryOf(
      [
        { code: 'image_missing', pages: [7, 2] },
        { code: 'image_damage', pages: [7, 12], max_missing_pct: 30 },
        { code: 'font_type_mismatch', fonts: [{ affected: 2 }, { affected: 3 }] },
        { code: 'mixed_page_sizes', level: 'info', kinds: 3 },
        { code: 'hidden_layer_content', count: 2, complex: false, pages },
      ],
      { structure: { images: { total: 10, checked: 7, unchecked: 1, not_reached: 2 } } },
    ),
  ).toMatchObject({
    level: 'caution',
    ...{ imagePages: [2, 7, 12], missingImagePages: [7, 2], imageGraded: true, imageDamagePct: 30 },
    ...{ typeMismatch: 2, typeErrors: 5, sizes: 3, sizesLevel: 'info' },
    hiddenLayers: { count: 2, complex: false, pages: pages.slice(0, 40) },
    imagesPartial: { checked: 7, total: 10, unsupported: 1, notReached: 2 },
  });
  // `toMatchObject` can't show that a key is absent, hence the separate check.
  expect(summaryOf([])).not.toHaveProperty('imageGraded');
  expect(summaryOf([], { structure: { images: { total: 10, checked: 10 } } })).toMatchObject({ imagesPartial: null });
});

// The columns after the status are the code, the state of structure and colour fixes, and that of
// font fixes. The states differ for 'partial' alone: 'failed' for the first two, 'done' for fonts.
test.each<[StageResult['status'], code: string | null, structure: string, fonts: string]>([
  ['created', null, 'done', 'done'],
  ['partial', null, 'failed', 'done'],
  ['none', null, 'done', 'done'],
  ['exists', 'exists', 'skipped', 'skipped'],
  ['skipped_damaged', 'damaged', 'skipped', 'skipped'],
  ['unsupported', 'unsupported', 'failed', 'failed'],
  ['failed', null, 'failed', 'failed'],
])('a fix that ended as "%s"', (status, code, structure, fonts) => {
  expect(structfixJobSummary({ status }, null)).toMatchObject({ state: structure, summary: { status, code } });
  expect(fontfixJobSummary({ status }, null)).toMatchObject({ state: fonts, summary: { status, code, unfixed: 0 } });
  expect(spotJobSummary({ status }, null)).toMatchObject({ state: structure, summary: { code, spotOn: true } });
});

test('whether a fix is in the fixed copy, and what it did', () => {
  const action = { fix: 'annots_flatten', kind: 'annots_flattened', count: 1, widgets: 0, pages: [], glyphs: 0 };
  const { summary } = structfixJobSummary({ status: 'created', actions: [action as StructureAction] }, 'a_보정.pdf');
  expect(summary).toMatchObject({ inFinal: true, finalName: 'a_보정.pdf' });
  // A `widgets` of 0 is left out of the summary, while a `glyphs` of 0 and an empty `pages` stay.
  const { widgets: _, ...told } = action;
  expect(summary['actions']).toEqual([told]);
  expect(structfixJobSummary({ status: 'created' }, null).summary).toMatchObject({ inFinal: false, finalName: null });
  // A name is given here, yet the status 'none' made nothing, so the name is dropped.
  expect(structfixJobSummary({ status: 'none' }, 'a').summary).toMatchObject({ inFinal: false, finalName: null });
});
