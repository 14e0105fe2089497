/**
 * What may go to the web service. Everything is taken by name and checked against a shape: codes, numbers and a few
 * names. What doesn't fit counts as absent.
 */

export type Fields = Readonly<Record<string, unknown>>;

export function fields(value: unknown): Fields | null {
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Fields) : null;
}

export function list(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [];
}

const fitting = (shape: RegExp) => (value: unknown) => (typeof value === 'string' && shape.test(value) ? value : null);

export const code = fitting(/^[a-z0-9_]{1,40}$/);
/** Of things that PDFs and programs name: "Identity-H", "1.28.1". */
export const term = fitting(/^[A-Za-z0-9 ._+-]{1,40}$/);
export const build = fitting(/^[A-Za-z0-9._:+@-]{1,64}$/);
export const extension = fitting(/^[a-z0-9]{1,5}$/);
export const illustratorVersion = fitting(/^\d{1,3}(\.\d{1,3}){0,3}$/);
export const objectNumber = fitting(/^\d{1,9} \d{1,5}$/);
export const utcTime = fitting(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d{1,3})?Z$/);

export function number(value: unknown): number | null {
  return Number.isFinite(value) ? (value as number) : null;
}

export function count(value: unknown): number | null {
  return Number.isInteger(value) && (value as number) >= 0 ? (value as number) : null;
}

/** Free text, which is checked for the customer's own words later. */
export function shortText(value: unknown, longest: number): string | null {
  return (typeof value === 'string' && value.trim().slice(0, longest)) || null;
}

/** A font's name without the mark of a subset. */
export function fontName(value: unknown): string | null {
  return shortText(typeof value === 'string' ? value.trim().replace(/^[A-Z]{6}\+/, '') : value, 100);
}

/** What is a number or a yes or no in a map. */
export function numbersOnly(value: unknown): Record<string, number | boolean> {
  const entries = Object.entries(fields(value) ?? {});
  return Object.fromEntries(entries.filter(([key, each]) => code(key) && isNumeric(each))) as Record<string, number>;
}

export function isNumeric(value: unknown): value is number | boolean {
  return typeof value === 'boolean' || Number.isFinite(value);
}

const PAGE_LIST_MAX = 200;

/** Under its key, with its full length when it had to be cut. */
export function pageList(key: string, value: unknown): Record<string, unknown> {
  const pages = list(value)
    .map((each) => fields(each)?.['page'] ?? each)
    .filter((page) => Number.isInteger(page) && (page as number) > 0);
  if (pages.length <= PAGE_LIST_MAX) return { [key]: pages };
  return { [key]: pages.slice(0, PAGE_LIST_MAX), [`${key}_truncated`]: true, [`${key}_total`]: pages.length };
}

/** A record with the entries that have a value. */
export function present(record: Fields): Record<string, unknown> {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== null && value !== undefined));
}
