import {
  code,
  count,
  type Fields,
  fields,
  fontName,
  illustratorVersion,
  isNumeric,
  list,
  number,
  numbersOnly,
  objectNumber,
  pageList,
  present,
  shortText,
  term,
} from './shapes.ts';

const PAGE_KEYS = ['pages', 'image_pages', 'sample_pages', 'widget_pages'];
const FONT_KEYS = ['fonts', 'ocr_fonts'];
const SPOT_KEYS = ['spots', 'excluded'];
const TERM_KEYS = ['kind', 'engine', 'decision', 'form', 'rule', 'status'];
const TERM_LIST_KEYS = ['blend_modes', 'subtypes', 'forms', 'phases'];
const GRADED_IMAGES = ['image_missing', 'image_damage'];
const IMAGE_GRADES = ['minor', 'partial', 'missing', 'unknown', 'unused'];

/** Null for what is no finding. Of texts only known terms, fonts and spot colours go out. */
export function cleanFinding(value: unknown): Record<string, unknown> | null {
  const finding = fields(value);
  const findingCode = code(finding?.['code']);
  if (!finding || !findingCode) return null;
  const cleaned = { code: findingCode, level: code(finding['level']) ?? 'info' };
  const creator_version = illustratorVersion(finding['creator_version']);
  if (findingCode === 'ai_legacy_format') return { ...cleaned, creator_version };
  if (findingCode === 'illustrator_native') {
    const format_version = illustratorVersion(finding['format_version']);
    const private_bytes = count(finding['private_bytes']) ?? 0;
    return { ...cleaned, present: finding['present'] === true, private_bytes, format_version, creator_version };
  }
  const others = Object.entries(finding).filter(([key]) => code(key) && !['code', 'level'].includes(key));
  return Object.assign(cleaned, ...others.map(([key, entry]) => cleanEntry(findingCode, key, entry)));
}

function cleanEntry(findingCode: string, key: string, value: unknown): Record<string, unknown> {
  if (isNumeric(value)) return { [key]: value };
  if (typeof value === 'string') return TERM_KEYS.includes(key) ? present({ [key]: term(value) }) : {};
  if (!Array.isArray(value)) {
    const numbers = numbersOnly(value);
    return Object.keys(numbers).length ? { [key]: numbers } : {};
  }
  if (PAGE_KEYS.includes(key)) return pageList(key, value);
  if (FONT_KEYS.includes(key)) {
    const fonts = value.slice(0, 50).map(cleanFont).filter(Boolean);
    return { [key]: fonts, ...(value.length > 50 && { [`${key}_total`]: value.length }) };
  }
  if (SPOT_KEYS.includes(key)) return { [key]: spotNames(value) };
  if (TERM_LIST_KEYS.includes(key)) return { [key]: value.map(term).filter(Boolean).slice(0, 20) };
  switch (key) {
    case 'images':
      if (!GRADED_IMAGES.includes(findingCode)) return { images: value.length };
      return { images: value.slice(0, 32).map(cleanImage).filter(Boolean) };
    case 'top':
      return { top: cleanRows(value) };
    case 'refs':
      return { refs: value.slice(0, 20).map(cleanReference).filter(Boolean) };
    case 'kinds':
      return { kinds: value.slice(0, 20).map(cleanRepair).filter(Boolean) };
    default:
      return {};
  }
}

export function spotNames(value: unknown): string[] {
  return list(value)
    .map((each) => shortText(fields(each)?.['name'] ?? each, 64))
    .filter((name) => name !== null)
    .slice(0, 100);
}

/** Sizes with the number of their pages. */
export function cleanRows(value: unknown): number[][] {
  return list(value)
    .slice(0, 5)
    .filter(Array.isArray)
    .map((row) => row.filter((cell) => number(cell) !== null).slice(0, 4));
}

function cleanFont(value: unknown): unknown {
  if (typeof value === 'string') return fontName(value);
  const font = fields(value);
  if (!font) return null;
  const entries = Object.entries(font).filter(([key]) => key !== 'name' && code(key));
  return {
    ...present({ name: fontName(font['name']) }),
    ...Object.assign({}, ...entries.map(([key, entry]) => cleanFontEntry(key, entry))),
  };
}

function cleanFontEntry(key: string, value: unknown): Fields {
  if (isNumeric(value)) return { [key]: value };
  if (TERM_KEYS.includes(key)) return present({ [key]: term(value) });
  if (!TERM_LIST_KEYS.includes(key) || !Array.isArray(value)) return {};
  return { [key]: value.map(term).filter(Boolean).slice(0, 20) };
}

function cleanImage(value: unknown): Fields | null {
  const image = fields(value);
  const grade = IMAGE_GRADES.find((known) => known === image?.['grade']);
  const cleaned = present({
    obj: objectNumber(image?.['obj']),
    filter: term(image?.['filter']),
    grade,
    missing_pct: number(image?.['missing_pct']),
  });
  const pages = Array.isArray(image?.['pages']) ? pageList('pages', image['pages']) : {};
  return Object.keys({ ...cleaned, ...pages }).length ? { ...cleaned, ...pages } : null;
}

function cleanReference(value: unknown): Fields | null {
  const reference = fields(value);
  const where = code(reference?.['where']);
  if (!reference || !where) return null;
  const pages = Array.isArray(reference['pages']) ? pageList('pages', reference['pages']) : {};
  return { where, count: count(reference['count']) ?? 0, ...pages };
}

function cleanRepair(value: unknown): Fields | null {
  const repair = fields(value);
  const kind = term(repair?.['kind']);
  if (!repair || !kind) return null;
  const pages = Array.isArray(repair['pages']) ? pageList('pages', repair['pages']) : {};
  const wasCut = Boolean(repair['pages_truncated']);
  return {
    kind,
    count: count(repair['count']) ?? 0,
    ...(wasCut && { pages_truncated: true, pages_total: count(repair['pages_total']) }),
    ...pages,
  };
}
