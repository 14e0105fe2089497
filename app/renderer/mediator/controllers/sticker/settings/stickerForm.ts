import { type FormOf, parsedForm, type ValuesOf } from '../../../../../shared/settings/fields.ts';
import type {
  DieCutOptions,
  dieCutFields,
  StickerSheetOptions,
  stickerSheetFields,
} from '../../../../../shared/settings/stickers.ts';
import type { OutputLayer } from '../../../../../shared/settingsRecords.ts';
import {
  CUT_MODE_SPOT,
  type CutMode,
  type CutNameFault,
  type CutNames,
  layerName,
  resolveCutNames,
  type StickerSettings,
  validateCutNames,
} from '../../../../../shared/sticker/stickerCutNames.ts';
import { marksToSave } from '../../common/marksToSave.ts';

export type StickerFields = typeof dieCutFields | typeof stickerSheetFields;

/** What both products have. */
type StickerValues = Pick<StickerSheetOptions, keyof DieCutOptions & keyof StickerSheetOptions>;

/** What a record gets from the fields of a window. */
export function valuesToSave<Table extends StickerFields>(
  table: Table,
  form: FormOf<Table>,
): ValuesOf<Table> & StickerValues {
  const values = parsedForm(table, form) as ValuesOf<Table> & StickerValues;
  const marks = marksToSave(values);
  return { ...values, ...marks, whiteUnderEnabled: marks.whiteUnderEnabled && values.registerMarkType === 'circle' };
}

/** The layers beside those of the cut lines. */
export interface OtherLayers {
  readonly marks: string;
  readonly image: string;
}

export function otherLayersOf(record: StickerSettings): OtherLayers {
  const layers = record?.['layers'] as OutputLayer[];
  const nameAt = (index: number, otherwise: string) => (layerName(record, index) ? layers[index]!.name : otherwise);
  return { marks: nameAt(0, 'Register Mark'), image: nameAt(3, 'Image') };
}

/** From the top of the output down. */
export function layersToSave({ marks, image }: OtherLayers, { die, kiss }: CutNames): OutputLayer[] {
  return [
    { name: marks, fixed: true },
    { name: die, fixed: false },
    { name: kiss, fixed: false },
    { name: image, fixed: false },
  ];
}

export interface TypedCutNames extends CutNames {
  readonly mode: CutMode;
}

/**
 * The names to store, or the first fault in them. While the kiss cut is off, a fault in its name neither blocks saving
 * nor takes the place of the name that is stored.
 */
export function checkedCutNames(
  { die, kiss: typedKiss, mode }: TypedCutNames,
  { marks, image }: OtherLayers,
  hasKissCut: boolean,
  loaded: StickerSettings,
): CutNames | CutNameFault {
  const check = { die, otherLayerNames: [marks, image], spotMode: mode === CUT_MODE_SPOT };
  const isKissWrong = validateCutNames({ ...check, kiss: typedKiss, kissRequired: true })?.field === 'kiss';
  const kiss = isKissWrong && !hasKissCut ? resolveCutNames(loaded).kiss : typedKiss;
  return validateCutNames({ ...check, kiss, kissRequired: hasKissCut }) ?? { die: die.trim(), kiss: kiss.trim() };
}
