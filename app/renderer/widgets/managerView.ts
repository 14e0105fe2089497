import type { ManagerInsets } from '../../shared/channels/index.ts';

/** What the user has to see in its place. */
const inFront = new Set<object>();
let isOpen = false;

/**
 * The web service's manager page is drawn above the page of the window. Whatever covers the page (a window, a menu, work
 * in progress) says so here: the manager page is back when the last of them has gone.
 */
export function coverManagerView(cover: object, on: boolean): void {
  const wasCovered = inFront.size > 0;
  if (on) inFront.add(cover);
  else inFront.delete(cover);
  const isCovered = inFront.size > 0;
  if (isCovered !== wasCovered) window.qk.send(isCovered ? 'qk:manager:hide' : 'qk:manager:show');
  markPage();
}

export function openManagerView(insets: ManagerInsets | undefined): void {
  window.qk.send('qk:manager:open', insets);
  if (inFront.size > 0) window.qk.send('qk:manager:hide');
  isOpen = true;
  markPage();
}

export function closeManagerView(): void {
  window.qk.send('qk:manager:close');
  isOpen = false;
  markPage();
}

/** Messages go where they can be seen. */
function markPage(): void {
  document.body.classList.toggle('under-manager-view', isOpen && inFront.size === 0);
}
