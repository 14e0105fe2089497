/** Small pieces of the report's sentences. The report is Korean, whatever the language of the window. */
import { pageList, thousands } from '../../../shared/intake/textPieces.ts';

export { pageList, pageRanges, pctText, shortName, thousands } from '../../../shared/intake/textPieces.ts';

/** The same of a list that has been cut before: it ends in an ellipsis too. */
export function cutPageList(pages: readonly number[] = [], cut: boolean | undefined): string {
  const list = pageList(pages, 12);
  return cut && !list.endsWith('…') ? `${list} …` : list;
}

/** "A·B·C 외 2" */
export function firstNames(names: readonly string[]): string {
  return names.slice(0, 3).join('·') + (names.length > 3 ? ` 외 ${names.length - 3}` : '');
}

/** The first names, and a sign that there are more. */
export function namesOf(names: readonly string[], count = names.length, most = 6): string {
  return names.slice(0, most).join(', ') + (count > most ? ' …' : '');
}

/** "57개", "약 3,400개" */
export function approxCountText(count = 0): string {
  const whole = Math.max(0, Math.round(count));
  if (whole < 100) return `${whole}개`;
  const step = whole < 1000 ? 10 : 100;
  return `약 ${thousands(Math.round(whole / step) * step)}개`;
}

export function colorText(components: readonly number[]): string {
  return components.map(Number).join(' ');
}

/** What the parentheses hold, or nothing. */
export function inBrackets(content: string, before = ''): string {
  return content ? `${before}(${content})` : '';
}
