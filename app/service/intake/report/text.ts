/** Small pieces of the report's sentences. The report is Korean, whatever the language of the window. */

/** "48, 241–246" */
export function pageRanges(pages: readonly number[] = []): string {
  return ranges(pages).join(', ');
}

/** "p48, 241–246 …"; empty for no pages. */
export function pageList(pages: readonly number[] = [], limit = 8): string {
  const all = ranges(pages);
  return all.length ? `p${all.slice(0, limit).join(', ')}${all.length > limit ? ' …' : ''}` : '';
}

/** The same of a list that has been cut before: it ends in an ellipsis too. */
export function cutPageList(pages: readonly number[] = [], cut: boolean | undefined): string {
  const list = pageList(pages, 12);
  return cut && !list.endsWith('…') ? `${list} …` : list;
}

function ranges(pages: readonly number[]): string[] {
  const runs: [first: number, last: number][] = [];
  for (const page of [...new Set(pages)].sort((a, b) => a - b)) {
    const run = runs.at(-1);
    if (run && page === run[1] + 1) run[1] = page;
    else runs.push([page, page]);
  }
  return runs.map(([first, last]) => (first === last ? String(first) : `${first}–${last}`));
}

const LONGEST_NAME = 28;

export function shortName(name: string): string {
  return name.length > LONGEST_NAME ? `…${name.slice(1 - LONGEST_NAME)}` : name;
}

/** "A·B·C 외 2" */
export function firstNames(names: readonly string[]): string {
  return names.slice(0, 3).join('·') + (names.length > 3 ? ` 외 ${names.length - 3}` : '');
}

/** The first names, and a sign that there are more. */
export function namesOf(names: readonly string[], count = names.length, most = 6): string {
  return names.slice(0, most).join(', ') + (count > most ? ' …' : '');
}

export function thousands(count: number): string {
  return count.toLocaleString('en-US');
}

/** "57개", "약 3,400개" */
export function approxCountText(count = 0): string {
  const whole = Math.max(0, Math.round(count));
  if (whole < 100) return `${whole}개`;
  const step = whole < 1000 ? 10 : 100;
  return `약 ${thousands(Math.round(whole / step) * step)}개`;
}

export function pctText(pct: number): string {
  return String(Math.max(1, Math.round(pct)));
}

export function colorText(components: readonly number[]): string {
  return components.map(Number).join(' ');
}

/** What the parentheses hold, or nothing. */
export function inBrackets(content: string, before = ''): string {
  return content ? `${before}(${content})` : '';
}
