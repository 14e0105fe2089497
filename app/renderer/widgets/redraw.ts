import type { Markup } from './markup.ts';

/** New content for an element. The focus stays on what has the same id as before. */
export function redraw(place: HTMLElement, content: Markup): void {
  const focused = place.contains(document.activeElement) && document.activeElement?.id;
  place.innerHTML = content.text;
  if (focused) document.getElementById(focused)?.focus();
}
