import type { Rectangle } from '../../host/index.ts';
import type { ManagerInsets } from '../../shared/channels/index.ts';

/** What of the window's content stays free around an embedded view, in px. */
export interface Insets {
  readonly left: number;
  readonly top: number;
  readonly bottom: number;
}

/** The window's menu and header. */
export const PAGE_INSETS: Insets = { left: 260, top: 64, bottom: 0 };

const LARGEST_BOTTOM = 600;

export function boundsWithin(content: { width: number; height: number }, { left, top, bottom }: Insets): Rectangle {
  return {
    x: left,
    y: top,
    width: Math.max(0, content.width - left),
    height: Math.max(0, content.height - top - bottom),
  };
}

/** The insets after the page asked for others; what it left out or got wrong stays as it was. */
export function insetsAfter(current: Insets, wanted: ManagerInsets | null | undefined): Insets {
  const { x, y, bottom } = wanted ?? {};
  const corner = isSize(x) && isSize(y) ? { left: wholePixels(x), top: wholePixels(y) } : {};
  const strip = isSize(bottom) ? { bottom: Math.min(LARGEST_BOTTOM, wholePixels(bottom)) } : {};
  return { ...current, ...corner, ...strip };
}

function isSize(value: unknown): value is number {
  return Number.isFinite(value);
}

function wholePixels(value: number): number {
  return Math.max(0, Math.round(value));
}
