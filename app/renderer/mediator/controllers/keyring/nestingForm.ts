import { type FormOf, formContent, parsedForm } from '../../../../shared/settings/fields.ts';
import { freeformFields } from '../../../../shared/settings/freeformNesting.ts';
import type { HotFolderSetting, NestingOptionsRecord, OutputLayer, Rgb } from '../../../../shared/settingsRecords.ts';
import { marksToSave } from '../common/marksToSave.ts';
import { namedAfterCutline } from '../common/outputLayers.ts';
import { readCutOptions } from './cutOptions.ts';

/** The fields of the settings window as they stand there: a number is the text that the user typed. */
export interface NestingForm extends FormOf<typeof freeformFields> {
  hotFolderPath: string;
  outputPath: string;
  cutR: string;
  cutG: string;
  cutB: string;
  cutMarkR: string;
  cutMarkG: string;
  cutMarkB: string;
}

const LASER_RED: Rgb = { r: 255, g: 0, b: 0 };
const MARK_BLUE: Rgb = { r: 0, g: 0, b: 255 };

/** Options of earlier versions. No field shows them any more, but the cut lines in Illustrator still follow them. */
const LEGACY_CUT_KEYS = [
  'cutlineWidthMode',
  'cutlineWidth',
  'cutlineRenderMode',
  'spotColorEnabled',
  'spotColorName',
  'spotC',
  'spotM',
  'spotY',
  'spotK',
] as const;

// ---- From the records into the form -----------------------------------------------------------

/** A folder that no record names is left out: its field keeps what it shows. */
export function formOf(hotFolder: HotFolderSetting | null, options: NestingOptionsRecord | null): Partial<NestingForm> {
  const stored = options ?? {};
  const cut = colourOf(stored.cutRgb, LASER_RED);
  const mark = colourOf(stored.cutPdfMarkRgb, MARK_BLUE);
  return {
    ...(hotFolder?.hotFolderPath && { hotFolderPath: hotFolder.hotFolderPath }),
    ...(stored.outputPath && { outputPath: stored.outputPath }),
    ...formContent(freeformFields, withMarkSizes(stored)),
    cutR: String(cut.r),
    cutG: String(cut.g),
    cutB: String(cut.b),
    cutMarkR: String(mark.r),
    cutMarkG: String(mark.g),
    cutMarkB: String(mark.b),
  };
}

/** Marks that are off are stored without a size: switched on again, they start with the usual one. */
function withMarkSizes(stored: NestingOptionsRecord): NestingOptionsRecord {
  if (stored.registerMarkEnabled !== false) return stored;
  const { registerMark, registerMark2, registerMarkMargin, ...others } = stored;
  return others;
}

// ---- From the form into the records -----------------------------------------------------------

export interface EditedLists {
  readonly cutlineNames: readonly string[];
  readonly layers: readonly OutputLayer[];
}

export function hotFolderRecordOf({ hotFolderPath }: NestingForm): HotFolderSetting {
  return { type: 'hotfolder', hotFolderPath, enabled: true, autoStart: true, savedAt: new Date().toISOString() };
}

/** `loaded` is the record as it was read; `profile` what the profile picker gives for it. */
export function nestingRecordOf(
  form: NestingForm,
  lists: EditedLists,
  loaded: NestingOptionsRecord | null,
  profile: Pick<NestingOptionsRecord, 'iccPath' | 'iccSha256' | 'iccDescription'>,
  cutLayerName: string,
): NestingOptionsRecord {
  const cutlineNames = [...new Set(lists.cutlineNames.map((name) => name.trim()).filter(Boolean))];
  const [cutline1 = '', cutline2 = '', cutline3 = ''] = cutlineNames;
  const values = parsedForm(freeformFields, form);
  const cut = readCutOptions(form);
  return {
    type: 'nesting_options',
    outputPath: form.outputPath,
    ...values,
    ...marksToSave(values),
    cutlineNames,
    cutline1,
    cutline2,
    cutline3,
    ...Object.fromEntries(LEGACY_CUT_KEYS.flatMap((key) => (loaded && key in loaded ? [[key, loaded[key]]] : []))),
    cutRgb: cut.rgb ?? LASER_RED,
    cutPdfMarkRgb: cut.markRgb ?? MARK_BLUE,
    ...profile,
    layers: namedAfterCutline(lists.layers, cutlineNames, cutLayerName),
    savedAt: new Date().toISOString(),
  };
}

function colourOf(stored: Partial<Rgb> | undefined, otherwise: Rgb): Rgb {
  const component = (name: keyof Rgb) => {
    const value = stored?.[name];
    return Number.isInteger(value) && value! >= 0 && value! <= 255 ? value! : otherwise[name];
  };
  return { r: component('r'), g: component('g'), b: component('b') };
}
