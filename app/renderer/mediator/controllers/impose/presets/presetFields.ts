import type { ImposePreset } from '../../../../../shared/impose/preset.ts';
import type { PresetError } from '../../../../../shared/impose/presetErrors.ts';

const PREFIX = 'preset.';

/** The field that holds a value of the preset, such as "sheet.w". */
export const fieldId = (path: string) => PREFIX + path;

/** By which name errors know a field. */
const ERROR_FIELDS: Readonly<Record<string, string>> = {
  name: 'name',
  'sheet.w': 'sheet',
  'sheet.h': 'sheet',
  sheetMargin: 'sheetMargin',
  'trim.w': 'trim',
  'trim.h': 'trim',
  'trim.bleed': 'bleed',
  'cutstack.cols': 'grid',
  'cutstack.rows': 'grid',
  'cutstack.gap': 'gap',
  'saddle.maxPages': 'saddleMax',
  'numbers.format': 'numFormat',
  'numbers.marginX': 'numMargin',
  'numbers.marginY': 'numMargin',
  'numbers.size': 'numSize',
  'numbers.startPage': 'numStartPage',
  'numbers.start': 'numStart',
  'numbers.exclude': 'numExclude',
  'output.namePattern': 'namePattern',
  'output.folder': 'folder',
};

type Field = HTMLInputElement | HTMLSelectElement;

/** Writes the preset into its fields, and marks those that the errors are about. */
export function fillPresetFields(place: HTMLElement, preset: ImposePreset, errors: readonly PresetError[]): void {
  for (const field of place.querySelectorAll<Field>(`[id^="${PREFIX}"]`)) {
    const path = field.id.slice(PREFIX.length);
    const value = path.split('.').reduce<unknown>((record, name) => (record as Values)[name], preset);
    if (field.type === 'checkbox') (field as HTMLInputElement).checked = value === true;
    else field.value = String(value);
    field.classList.toggle(
      'err',
      errors.some((error) => error.field === ERROR_FIELDS[path]),
    );
  }
}

/** Takes over what the user has done to a field. Answers the path of its value; null: it holds none of the preset. */
export function takePresetField(field: Field, preset: ImposePreset): string | null {
  if (!field.id.startsWith(PREFIX)) return null;
  const path = field.id.slice(PREFIX.length);
  const names = path.split('.');
  const record = names.slice(0, -1).reduce((outer, name) => outer[name] as Values, preset as unknown as Values);
  record[names.at(-1)!] = typedValue(field);
  return path;
}

type Values = Record<string, unknown>;

/** An emptied number is an empty text: whether that is a mistake is seen when the preset is saved. */
function typedValue(field: Field): unknown {
  if (field.type === 'checkbox') return (field as HTMLInputElement).checked;
  return field.type === 'number' && field.value !== '' ? Number(field.value) : field.value;
}
