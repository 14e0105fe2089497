/** Names of the files that customer intake makes itself, by which it knows them again. */

/** The one fixed copy of a received file, whatever was fixed. */
const FINAL_SUFFIX = '_보정';
/** Copies with outlined text have it, in every language; the second one where some pages keep their text. */
const OUTLINE_SUFFIX = '_아웃라인';
const OUTLINE_PARTIAL_SUFFIX = `${OUTLINE_SUFFIX}_일부`;
const DOUBIRA_PREFIX = '도비라_';
/** Cover sheets of earlier versions, one a file. */
const LEGACY_DOUBIRA_SUFFIX = '_도비라';

const DERIVED_SUFFIXES = [FINAL_SUFFIX, '_폰트보정', '_구조보정', '_별색변환', OUTLINE_SUFFIX, OUTLINE_PARTIAL_SUFFIX];
const RESERVED_TAILS = [...DERIVED_SUFFIXES, LEGACY_DOUBIRA_SUFFIX];

export function isIntakePdfName(name: string): boolean {
  return /\.(pdf|ai)$/i.test(name);
}

export function isAiName(name: string): boolean {
  return /\.ai$/i.test(name);
}

/** `index` is the number that a name got because another file had it: " (1)". Index and extension may be empty. */
export function splitCopyIndex(name: string): { stem: string; index: string; ext: string } {
  const [, stem = '', index = '', ext = ''] = /^(.*?)( \(\d+\))?(\.[^.\\/]{1,10})?$/s.exec(name) ?? [];
  return { stem, index, ext };
}

/** The name that says how many pages the file has. Whoever gives it has to look for a free one again. */
export function pageSuffixName(name: string, pages: number): string {
  const { stem, ext } = splitCopyIndex(name);
  const suffix = `_${pages}p`;
  return (stem.endsWith(suffix) ? stem : stem + suffix) + ext;
}

export function finalFixName(received: string): string {
  return `${withoutExtension(received)}${FINAL_SUFFIX}.pdf`;
}

function withoutExtension(name: string): string {
  return name.replace(/\.[^.\\/]{1,10}$/, '');
}

export function isFinalFixName(name: string): boolean {
  return /_보정\.pdf$/i.test(name);
}

/** The names that the received file of a fixed copy can have: as a PDF and as an Illustrator file. */
export function originalsOfFinalName(name: string): string[] {
  if (!isFinalFixName(name)) return [];
  const stem = name.slice(0, -`${FINAL_SUFFIX}.pdf`.length);
  return [`${stem}.pdf`, `${stem}.ai`];
}

/** Of the copy of a print file in which all text is outlines. */
export function outlineName(printed: string): string {
  return `${withoutExtension(printed)}${OUTLINE_SUFFIX}.pdf`;
}

/** The name that such a copy gets by what has come of it. */
export function outlineNameFor(name: string, status: string): string {
  return status === 'partial' ? `${name.slice(0, -`${OUTLINE_SUFFIX}.pdf`.length)}${OUTLINE_PARTIAL_SUFFIX}.pdf` : name;
}

/** Whether two copies are of the same file, one with all text outlined and one not. */
export function outlineNameVariant(one: string, other: string): boolean {
  const whole = (name: string) => splitCopyIndex(name).stem;
  const [a, b] = [whole(one), whole(other)].sort((a, b) => a.length - b.length) as [string, string];
  return a.endsWith(OUTLINE_SUFFIX) && b === a.slice(0, -OUTLINE_SUFFIX.length) + OUTLINE_PARTIAL_SUFFIX;
}

/** The copies with outlined text that can come from a received file. */
export function outlineNamesOf(received: string): string[] {
  if (!isIntakePdfName(received)) return [];
  const whole = [received, finalFixName(received)].map(outlineName);
  return whole.flatMap((name) => [name, outlineNameFor(name, 'partial')]);
}

export function doubiraFileName(who: string): string {
  return `${DOUBIRA_PREFIX}${who || 'unknown'}.pdf`;
}

export function isDoubiraName(name: string): boolean {
  return /\.pdf$/i.test(name) && (name.startsWith(DOUBIRA_PREFIX) || /_도비라( \(\d+\))?\.pdf$/i.test(name));
}

/** Files that the system made or is writing. */
export function isQkOutputName(name: string): boolean {
  return /\.(part|tmp)$/i.test(name) || looksLikeQkOutput(name);
}

/** Whether a customer's file of that name would be taken for one of ours. */
export function looksLikeQkOutput(name: string): boolean {
  const { stem } = splitCopyIndex(name);
  return isDoubiraName(name) || DERIVED_SUFFIXES.some((suffix) => stem.endsWith(suffix));
}

/** The customer's own name for a file, without what would make it look like one of ours. */
export function defuseCustomerStem(name: string): string {
  const [, whole = '', index = ''] = /^(.*?)( \(\d+\))?$/s.exec(name) ?? [];
  let stem = whole;
  const tail = RESERVED_TAILS.find((reserved) => stem.endsWith(reserved) && stem.length > reserved.length);
  if (tail) stem = `${stem.slice(0, -tail.length)}-${tail.slice(1)}`;
  if (stem.startsWith(DOUBIRA_PREFIX) && stem.length > DOUBIRA_PREFIX.length) {
    stem = `${DOUBIRA_PREFIX.slice(0, -1)}-${stem.slice(DOUBIRA_PREFIX.length)}`;
  }
  return stem + index;
}
