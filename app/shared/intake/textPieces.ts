/** Small pieces of what the report and the screens say of a file, alike in every language. */

/** "48, 241–246" */
export function pageRanges(pages: readonly number[] = []): string {
  return ranges(pages).join(', ');
}

/** "p48, 241–246 …"; empty for no pages. */
export function pageList(pages: readonly number[] = [], limit = 8): string {
  const all = ranges(pages);
  return all.length ? `p${all.slice(0, limit).join(', ')}${all.length > limit ? ' …' : ''}` : '';
}

const LONGEST_NAME = 28;

export function shortName(name: string): string {
  return name.length > LONGEST_NAME ? `…${name.slice(1 - LONGEST_NAME)}` : name;
}

export function thousands(count: number): string {
  return count.toLocaleString('en-US');
}

export function pctText(pct: number): string {
  return String(Math.max(1, Math.round(pct)));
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
