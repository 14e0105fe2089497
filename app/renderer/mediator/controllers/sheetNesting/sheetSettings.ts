import type { RegisterMark, WhiteUnder } from '../../../../shared/engineCommands.ts';
import { CORNER_MARKS } from '../../../../shared/nest/registerMarks.ts';
import { valuesOf } from '../../../../shared/settings/fields.ts';
import { sheetFields } from '../../../../shared/settings/sheetNesting.ts';
import type { SheetNestingOptionsRecord } from '../../../../shared/settingsRecords.ts';

export interface PackingOptions {
  readonly sheetW: number;
  readonly sheetH: number;
  readonly padding: number;
  readonly margin: number;
}

/** Sizes and distances with which pages are packed. There is always a gap: 0 stands for the usual one. */
export function packingOptionsOf(options: SheetNestingOptionsRecord | null): PackingOptions {
  const { sheetWidth, sheetHeight, boxGap, sheetMargin } = valuesOf(sheetFields, options);
  return {
    sheetW: sheetWidth,
    sheetH: sheetHeight,
    padding: boxGap || sheetFields.boxGap.default,
    margin: sheetMargin,
  };
}

export function registerMarkOf(options: SheetNestingOptionsRecord): RegisterMark {
  const { registerMarkEnabled, registerMark, registerMarkMargin } = valuesOf(sheetFields, options);
  if (!registerMarkEnabled) return { enabled: false };
  return {
    enabled: true,
    diameter: registerMark,
    margin: registerMarkMargin,
    positions: options.registerMarkPositions ?? CORNER_MARKS,
  };
}

export function whiteUnderOf(options: SheetNestingOptionsRecord): WhiteUnder {
  const { whiteUnderEnabled, whiteUnderSize, whiteUnderSpotName, whiteUnderOverprint } = valuesOf(sheetFields, options);
  if (!whiteUnderEnabled) return { enabled: false };
  return { enabled: true, size: whiteUnderSize, spotName: whiteUnderSpotName, overprint: whiteUnderOverprint };
}
