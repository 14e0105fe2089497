import { coverManagerView } from './managerView.ts';

const covers = new Set<object>();
let focusBefore: Element | null = null;

/**
 * For whatever hides the whole page: while at least one cover lies on it, no key reaches the page below. Afterwards
 * the focus is where it was.
 */
export function coverPage(cover: object, on: boolean): void {
  const wasCovered = covers.size > 0;
  if (on) covers.add(cover);
  else covers.delete(cover);
  coverManagerView(cover, on);
  const isCovered = covers.size > 0;
  if (isCovered === wasCovered) return;

  if (isCovered) focusBefore = document.activeElement;
  for (const part of document.querySelectorAll<HTMLElement>('.sidebar, .main')) part.inert = isCovered;
  if (!isCovered && focusBefore instanceof HTMLElement && document.activeElement === document.body) focusBefore.focus();
}
