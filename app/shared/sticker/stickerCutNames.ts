import type { SavedRecord } from '../settingsRecords.ts';

/** The names of the cut lines in sticker output, and how the user's settings say them. */

/** A spot colour with overprint: the cut name is the colour's and the layer's. */
export const CUT_MODE_SPOT = 'spot';
/** CMYK with knockout: the cut name is the layer's. */
export const CUT_MODE_CMYK = 'cmyk';
export type CutMode = typeof CUT_MODE_SPOT | typeof CUT_MODE_CMYK;

export const DEFAULT_DIE_CUT_NAME = 'CutContour';
export const DEFAULT_KISS_CUT_NAME = 'PerfCutContour';

/** The cut lines' places in the list of output layers: register mark, die cut, kiss cut, image. */
export const DIE_LAYER_INDEX = 1;
export const KISS_LAYER_INDEX = 2;

/** Separates the layer names on their way to Illustrator. */
export const CUT_NAME_FORBIDDEN = /\|/;

/** Colour names with a meaning of their own in every PDF. */
export const RESERVED_SPOT_NAMES = ['All', 'None', 'Cyan', 'Magenta', 'Yellow', 'Black'];

/** The saved options of a sticker product. */
export type StickerSettings = Readonly<SavedRecord> | null | undefined;

export interface OutputLayer {
  name?: string;
  fixed?: boolean;
}

export interface CutNames {
  die: string;
  kiss: string;
}

/** The mode has no key of its own. */
export function cutOutputModeOf(ns: StickerSettings): CutMode {
  return ns?.['overPrint'] === false ? CUT_MODE_CMYK : CUT_MODE_SPOT;
}

export function overPrintOfMode(mode: string): boolean {
  return mode !== CUT_MODE_CMYK;
}

/** Older records name the cut lines only in their list of output layers. */
export function resolveCutNames(ns: StickerSettings): CutNames {
  return {
    die: textOf(ns?.['dieCutSpotName']) || layerName(ns, DIE_LAYER_INDEX) || DEFAULT_DIE_CUT_NAME,
    kiss: textOf(ns?.['kissCutSpotName']) || layerName(ns, KISS_LAYER_INDEX) || DEFAULT_KISS_CUT_NAME,
  };
}

/** The name in a place of the record's output layers; the empty text for none. */
export function layerName(ns: StickerSettings, index: number): string {
  const layers = ns?.['layers'];
  return Array.isArray(layers) ? textOf(layers[index]?.name) : '';
}

/** The output layers as Illustrator gets them. Without layers there is no list to send. */
export function layersWithCutNames(layers: unknown, { die, kiss }: CutNames): OutputLayer[] {
  if (!Array.isArray(layers) || layers.length === 0) return [];
  const named: OutputLayer[] = Array.from(layers, (layer) => ({ ...layer }));
  while (named.length <= KISS_LAYER_INDEX) named.push({ name: '', fixed: false });
  named[DIE_LAYER_INDEX]!.name = die;
  named[KISS_LAYER_INDEX]!.name = kiss;
  return named;
}

export interface CutNameCheck {
  die: unknown;
  kiss: unknown;
  /** Without the kiss cut its name may be anything. */
  kissRequired?: boolean;
  /** A cut line with the name of another layer would become part of that layer. */
  otherLayerNames?: readonly unknown[];
  spotMode?: boolean;
}

export interface CutNameFault {
  /** Key of the text that tells the user. */
  key: `stickerSettings.cutName${'RequiredDie' | 'RequiredKiss' | 'ForbiddenChar' | 'Reserved' | 'Duplicate' | 'ConflictsLayer'}`;
  field: keyof CutNames;
}

/** The first fault of names that are about to be saved; null when there is none. */
export function validateCutNames(check: CutNameCheck): CutNameFault | null {
  const { kissRequired = false, otherLayerNames = [], spotMode = false } = check;
  const die = textOf(check.die);
  const kiss = textOf(check.kiss);
  const others = otherLayerNames.map(textOf);

  const faultOf = (name: string, field: keyof CutNames): CutNameFault['key'] | null => {
    if (!name) return field === 'die' ? 'stickerSettings.cutNameRequiredDie' : 'stickerSettings.cutNameRequiredKiss';
    if (CUT_NAME_FORBIDDEN.test(name)) return 'stickerSettings.cutNameForbiddenChar';
    if (spotMode && isReserved(name)) return 'stickerSettings.cutNameReserved';
    if (field === 'kiss' && name === die) return 'stickerSettings.cutNameDuplicate';
    return others.includes(name) ? 'stickerSettings.cutNameConflictsLayer' : null;
  };
  const dieFault = faultOf(die, 'die');
  if (dieFault) return { key: dieFault, field: 'die' };
  const kissFault = kissRequired && faultOf(kiss, 'kiss');
  return kissFault ? { key: kissFault, field: 'kiss' } : null;
}

function isReserved(name: string): boolean {
  return RESERVED_SPOT_NAMES.some((reserved) => reserved.toLowerCase() === name.toLowerCase());
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}
