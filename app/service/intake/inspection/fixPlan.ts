import type { StructureFix } from '../../../shared/intake/fixCommands.ts';
import type { FixStage } from '../../../shared/intake/fixStages.ts';
import { findingByCode, type InspectResult, type IntakeCode, inspectLevel } from '../../../shared/intake/inspection.ts';
import type { CustomerIntakeSettings } from '../../../shared/settings/customerIntake.ts';

/** What is to be mended in a file. */
export interface FixPlan {
  /** In their order; none for a file that stays as it is. */
  stages: FixStage[];
  structFixes: StructureFix[];
  /** False: the structure is only tidied up for the stages after it, which alone is worth no fixed copy. */
  structSubstantive: boolean;
  /** What the colour stage is for: spot colours, letters that are drawings in RGB, or both. */
  spotRisk: boolean;
  type3Rgb: boolean;
}

type FixSwitches = Pick<
  CustomerIntakeSettings,
  | 'structurefix'
  | 'cropmarks'
  | 'hiddenLayerRemove'
  | 'annotsFlatten'
  | 'type3Outline'
  | 'fontfix'
  | 'spot2cmyk'
  | 'type3Rgb'
>;

export function fixPlan(
  result: InspectResult,
  settings: FixSwitches,
  { ai, pdfSibling }: { ai: boolean; pdfSibling: boolean },
): FixPlan {
  const isUsable = result.ok && !pdfSibling;
  const get = findingByCode(isUsable ? result.findings : []);
  const has = (...codes: IntakeCode[]) => codes.some((code) => get(code) !== undefined);

  const { structurefix } = settings;
  const perms = structurefix && get('encrypted')?.kind === 'permissions';
  const major = structurefix && has('orphan_page_ref');
  const minor = structurefix && has('orphan_page_ref_minor');
  // Other programs make nothing of an Illustrator file's own data, whatever the settings say.
  const aiStrip = ai && isUsable && inspectLevel(result) !== 'danger';
  const cropmarks = settings.cropmarks && has('printer_marks_layer');
  const hidden = settings.hiddenLayerRemove && get('hidden_layer_content')?.complex === false;
  const annots = settings.annotsFlatten && has('print_annots');
  const outline = settings.type3Outline && has('type3_fonts');

  const needsFix = settings.fontfix && has('fonts_not_embedded', 'font_type_mismatch');
  const spotRisk = settings.spot2cmyk && has('spot_blend_risk');
  const type3Rgb = settings.type3Rgb && has('type3_rgb_text');
  const needsSpot = spotRisk || type3Rgb;
  const structSubstantive = aiStrip || perms || major || cropmarks || hidden || annots || outline;
  const needsStruct = structSubstantive || (minor && (needsFix || needsSpot));

  const structFixes: [StructureFix, boolean][] = [
    ['permissions', perms],
    ['illustrator_strip', aiStrip || (needsStruct && has('illustrator_native'))],
    ['orphan_page_refs', major || minor],
    ['cropmarks_merge', cropmarks],
    ['hidden_layer_remove', hidden],
    ['annots_flatten', annots],
    ['type3_outline', outline],
  ];
  const stages: [FixStage, boolean][] = [
    ['structfix', needsStruct],
    ['fontfix', needsFix],
    ['spot2cmyk', needsSpot],
  ];
  return { stages: wanted(stages), structFixes: wanted(structFixes), structSubstantive, spotRisk, type3Rgb };
}

function wanted<Name>(steps: readonly [Name, boolean][]): Name[] {
  return steps.filter(([, isWanted]) => isWanted).map(([name]) => name);
}
