import type { NestOptions, SpotColorOption } from '../../shared/mediator/defaultOptions.ts';
import { perMM } from '../../shared/units.ts';
import type { NestConfig } from './records.ts';

/** The user's options as they are when a job starts: what is saved or switched meanwhile holds for the next one. */
export interface JobOptions {
  nestOptions: NestOptions;
  spotColorOption: SpotColorOption;
}

/** The gap of no-fit placement in millimetres. */
export function nfpSpacing({ nfpGap, gap }: NestOptions): number {
  return nfpGap || gap || 0;
}

export function nestConfigOf(options: NestOptions): NestConfig {
  const units = (millimetres: number) => millimetres * perMM * options.nestRatio;
  return {
    sheetWidth: units(options.nestWidth),
    sheetHeight: units(options.nestHeight),
    spacing: nfpSpacing(options),
    rotations: options.rotations,
    nfpRotations: options.nfpRotations,
  };
}

export function isSticker(productType: string): boolean {
  return productType.toLowerCase() === 'sticker';
}
