import type { FixOutcome, StructureFixes } from './fixCommands.ts';
import type { FontFixes } from './fontfixCommand.ts';
import type { ColourFixes, Type3RgbFix } from './spot2cmykCommand.ts';

/** The stages through which a file is mended, in their order. */
export const FIX_STAGES = ['structfix', 'fontfix', 'spot2cmyk'] as const;

export type FixStage = (typeof FIX_STAGES)[number];

/** What came of a stage: of the engine's run, or why there was none. */
export type StageResult<Fixes = object> = Pick<Partial<FixOutcome>, 'code' | 'reason' | 'elapsed_ms'> & {
  status: FixOutcome['status'] | 'exists' | 'unsupported' | 'skipped_damaged';
} & Partial<Fixes>;

export type StructureStage = StageResult<StructureFixes>;
export type FontStage = StageResult<FontFixes>;
export type ColourStage = StageResult<
  Omit<ColourFixes, 'type3_rgb'> & {
    /** Where the stage did not run, this only says that it was to do that too. */
    type3_rgb: Type3RgbFix | { status: 'exists' | 'skipped_damaged' };
  }
>;

/** The one fixed copy of a received file. */
export interface FinalCopy {
  name: string;
  path: string;
  /** The stages that it went through. */
  applied: FixStage[];
  /** It was there before and has been left alone. */
  exists: boolean;
}
