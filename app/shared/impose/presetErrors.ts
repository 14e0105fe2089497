/*
 * Checks the raw contents of the preset form and returns a list of error codes, empty when the
 * preset may be saved. Each check adds either nothing or one entry, so all problems show at once,
 * in the order of the checks. Page numbers and creep have checks of their own, which the preset's
 * check calls only where those settings are in use. Values are judged as typed and never corrected
 * here.
 */
import type { KeyPart } from '../i18n/i18n.ts';
import { CREEP_GSM_RANGE, CREEP_THICKNESS_RANGE, CREEP_TOTAL_RANGE } from './creep.ts';
import { numberIn, readRecord, readText } from './readValues.ts';

/** What keeps a preset from being saved. */
export interface PresetError {
  /**
   * The form field concerned; it bears the code's own name unless a check gives another.
   */
  field?: string;
  code: KeyPart<'impose.err.'>;
}

/**
 * Both ends belong to the range.
 */
type Range = readonly [lowest: number, highest: number];

/** What the form holds, before anything is brought into its limits. */
export function validatePreset(raw: unknown): PresetError[] {
  const given = readRecord(raw);
  const [sheet, trim, cutstack, saddle, output] = (['sheet', 'trim', 'cutstack', 'saddle', 'output'] as const).map(
    (part) => readRecord(given[part]),
  ) as [Given, Given, Given, Given, Given];
  const [isStack, isSaddle] = [given['method'] === 'cutstack', given['method'] === 'saddle'];
  const isFixedGrid = isStack && !cutstack['auto'];
  const { maxPages } = saddle;
  // The lower limit of the sheet is stricter than in `normalizePreset`: a width of 30 can be read
  // there, but is refused here.
  return [
    ...errorIf(isBlank(given['name']), 'nameRequired', 'name'),
    ...errorIf(!areIn([sheet['w'], sheet['h']], [50, 3000]), 'sheetSize', 'sheet'),
    ...errorIf(!isIn(given['sheetMargin'], [0, 100]), 'margin', 'sheetMargin'),
    ...errorIf(!areIn([trim['w'], trim['h']], [10, 2000]), 'trimSize', 'trim'),
    ...errorIf(!isIn(trim['bleed'], [0, 10]), 'bleed'),
    ...errorIf(isFixedGrid && !areIn([cutstack['cols'], cutstack['rows']], [1, 20]), 'grid'),
    ...errorIf(isStack && !isIn(cutstack['gap'], [0, 100]), 'gap'),
    ...errorIf(isSaddle && maxPages !== undefined && !isWholeIn(maxPages, [0, 2000]), 'saddleMax'),
    ...(isSaddle ? validateCreep(saddle['creep']) : []),
    ...(readRecord(given['numbers'])['enabled'] ? validateNumbers(given['numbers']) : []),
    ...errorIf(isBlank(output['namePattern']), 'namePattern'),
    ...errorIf(isBlank(output['folder']), 'folderRequired', 'folder'),
  ];
}

export function validateNumbers(raw: unknown): PresetError[] {
  const given = readRecord(raw);
  // Only null or undefined gives way to the older `margin`. An emptied field is '' and stays, so
  // it is reported.
  const distances = [given['marginX'] ?? given['margin'], given['marginY'] ?? given['margin']];
  // `startPage` may be left out, but `start` may not.
  const { startPage } = given;
  return [
    ...errorIf(!readText(given['format'], '').includes('{page}'), 'numFormat'),
    ...errorIf(!areIn(distances, [0, 100]), 'numMargin'),
    ...errorIf(!isIn(given['size'], [4, 36]), 'numSize'),
    ...errorIf(startPage !== undefined && !isWholeIn(startPage, [1, 99_999]), 'numStartPage'),
    ...errorIf(!isWholeIn(given['start'], [0, 99_999]), 'numStart'),
    ...errorIf(!isValidPageList(given['exclude']), 'pageList', 'numExclude'),
  ];
}

export function validateCreep(raw: unknown): PresetError[] {
  const given = readRecord(raw);
  if (!given['enabled']) return [];
  // No manual total is fine as undefined or null, whereas empty text is an error.
  const { manual } = given;
  return [
    ...(given['paper'] === 'thickness'
      ? errorIf(!isIn(given['thickness'], CREEP_THICKNESS_RANGE), 'creepThickness')
      : errorIf(!isIn(given['gsm'], CREEP_GSM_RANGE), 'creepGsm')),
    ...errorIf(manual !== undefined && manual !== null && !isIn(manual, CREEP_TOTAL_RANGE), 'creepTotal'),
  ];
}

/** Such as "1, 3-4". */
export function isValidPageList(text: unknown): boolean {
  // Spaces separate items as commas do, so "3 - 4" falls into "3", "-" and "4", and the lone
  // hyphen fails. Empty text gives one empty item, which the pattern lets through.
  const items = readText(text, '').split(/[\s,]+/);
  return items.every((item) => /^(\d+([-~–]\d+)?)?$/.test(item));
}

type Given = Record<string, unknown>;

/**
 * Returns a list so that the callers can spread it: a passed check leaves no gap behind.
 */
const errorIf = (isWrong: boolean, code: PresetError['code'], field: string = code): PresetError[] =>
  isWrong ? [{ field, code }] : [];

const isBlank = (value: unknown) => readText(value, '').trim() === '';

/**
 * Blank input becomes NaN, which fails both comparisons. Converted as a number, '' would be 0 and
 * pass wherever the range starts at 0, as for the sheet margin.
 */
function isIn(value: unknown, [lowest, highest]: Range): boolean {
  const number = isBlank(value) ? Number.NaN : numberIn(value);
  return number >= lowest && number <= highest;
}

const areIn = (values: readonly unknown[], range: Range) => values.every((value) => isIn(value, range));
/**
 * The range alone isn't enough: 1.5 lies within 0 to 2000, but is no count of pages.
 */
const isWholeIn = (value: unknown, range: Range) => isIn(value, range) && Number.isInteger(numberIn(value));
