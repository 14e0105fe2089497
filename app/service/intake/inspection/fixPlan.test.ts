/*
 * Checks which stages and structure fixes follow from an inspection's findings, the settings and
 * the kind of file. Each row of the table holds the arguments of planFor, which builds a
 * successful inspection from bare codes and runs fixPlan on it. Only the fields a row names are
 * compared, but a list has to match in full and in order.
 */
import { expect, test } from 'vitest';
import type { GoodInspection, IntakeFinding } from '../../../shared/intake/inspection.ts';
import { customerIntakeFields } from '../../../shared/settings/customerIntake.ts';
import { valuesOf } from '../../../shared/settings/fields.ts';
import { type FixPlan, fixPlan } from './fixPlan.ts';

function planFor(
  codes: string[],
  { settings = {}, ai = false, pdfSibling = false, verdict = 'caution', more = {} }: Given = {},
): Partial<FixPlan> {
  // `more` goes to every finding and comes last, so it could even replace the level. That does no
  // harm to the others: fixPlan reads `kind` only from 'encrypted' and `complex` only from
  // 'hidden_layer_content'.
  const findings = codes.map((code) => ({ code, level: 'caution', ...more }) as unknown as IntakeFinding);
  const result = { ok: true, verdict, findings } as GoodInspection;
  const plan = fixPlan(result, valuesOf(customerIntakeFields, settings), { ai, pdfSibling });
  return { stages: plan.stages, structFixes: plan.structFixes, structSubstantive: plan.structSubstantive };
}

interface Given {
  settings?: object;
  ai?: boolean;
  pdfSibling?: boolean;
  verdict?: string;
  /** Further fields of every finding. */
  more?: object;
}

/**
 * The empty lists demand that nothing at all is planned, not just that nothing is named.
 */
const NOTHING = { stages: [], structFixes: [], structSubstantive: false };

// The row of minor links compares only the stages, because structFixes still lists
// 'orphan_page_refs' there: the fix is noted, but no stage runs it. With 'fonts_not_embedded'
// beside it, the font stage is needed, so 'structfix' runs first and takes the Illustrator data
// along, yet structSubstantive stays false. The Illustrator file shows the opposite: its own data
// is stripped even with structurefix off.
test.each<[string, Parameters<typeof planFor>, Partial<FixPlan>]>([
  ['nothing to mend', [['type3_shared', 'printer_marks_layer', 'illustrator_native']], NOTHING],
  ['links to deleted pages alone are worth no copy', [['orphan_page_ref_minor']], { stages: [] }],
  [
    'they are tidied up with other fixes, and so is data of Illustrator',
    [['orphan_page_ref_minor', 'fonts_not_embedded', 'illustrator_native']],
    {
      stages: ['structfix', 'fontfix'],
      structFixes: ['illustrator_strip', 'orphan_page_refs'],
      structSubstantive: false,
    },
  ],
  [
    'everything at once, in its order',
    [
      [
        ...['type3_rgb_text', 'font_type_mismatch', 'type3_fonts', 'print_annots', 'hidden_layer_content'],
        ...['printer_marks_layer', 'orphan_page_ref', 'encrypted'],
      ],
      { settings: { cropmarks: true }, more: { kind: 'permissions', complex: false } },
    ],
    {
      stages: ['structfix', 'fontfix', 'spot2cmyk'],
      structFixes: [
        ...(['permissions', 'orphan_page_refs', 'cropmarks_merge'] as const),
        ...(['hidden_layer_remove', 'annots_flatten', 'type3_outline'] as const),
      ],
      structSubstantive: true,
    },
  ],
  ['layers that are hidden by a rule', [['hidden_layer_content'], { more: { complex: true } }], NOTHING],
  [
    'an Illustrator file',
    [[], { ai: true, verdict: 'ok', settings: { structurefix: false } }],
    { stages: ['structfix'] },
  ],
  ['one that is damaged', [[], { ai: true, verdict: 'danger' }], NOTHING],
  ['one that came with its PDF', [['fonts_not_embedded'], { ai: true, pdfSibling: true }], NOTHING],
  [
    'all that the settings switch off',
    [
      ['encrypted', 'orphan_page_ref', 'fonts_not_embedded', 'spot_blend_risk', 'print_annots'],
      {
        more: { kind: 'permissions' },
        settings: { structurefix: false, fontfix: false, spot2cmyk: false, annotsFlatten: false },
      },
    ],
    NOTHING,
  ],
])('%s', (_, given, plan) => {
  expect(planFor(...given)).toMatchObject(plan);
});
