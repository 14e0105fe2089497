import type { MarkPosition, RegisterMark, WhiteUnder } from '../../../../shared/engineCommands.ts';
import type { SheetNestingOptionsRecord } from '../../../../shared/settingsRecords.ts';

export const CORNER_MARKS: Readonly<Partial<Record<MarkPosition, boolean>>> = {
  tl: true,
  tr: true,
  bl: true,
  br: true,
};

export interface PackingOptions {
  readonly sheetW: number;
  readonly sheetH: number;
  readonly padding: number;
  readonly margin: number;
}

/** Sizes and distances with which pages are packed; a gap of 0 is none. */
export function packingOptionsOf(options: SheetNestingOptionsRecord | null): PackingOptions {
  return {
    sheetW: Number(options?.sheetWidth) || 1250,
    sheetH: Number(options?.sheetHeight) || 2400,
    padding: Number(options?.boxGap) || 3,
    margin: Number(options?.sheetMargin) || 0,
  };
}

export function registerMarkOf(options: SheetNestingOptionsRecord): RegisterMark {
  if (options.registerMarkEnabled === false) return { enabled: false };
  return {
    enabled: true,
    diameter: options.registerMark ?? 5,
    margin: options.registerMarkMargin ?? 2.5,
    positions: options.registerMarkPositions ?? CORNER_MARKS,
  };
}

export function whiteUnderOf(options: SheetNestingOptionsRecord): WhiteUnder {
  if (!options.whiteUnderEnabled) return { enabled: false };
  return {
    enabled: true,
    size: options.whiteUnderSize || 7,
    spotName: options.whiteUnderSpotName || 'Spot1',
    overprint: options.whiteUnderOverprint !== false,
  };
}
