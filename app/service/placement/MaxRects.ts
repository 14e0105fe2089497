import type { PlacedSheetBox, SheetBox } from '../../shared/channels/index.ts';
import type { Box } from '../../shared/geometry/polygon.ts';

interface Rect {
  x: number;
  y: number;
  w: number;
  h: number;
}

/** Inside, lengths are whole nanometres: sums of millimetres such as 33.3 + 0.1 would miss an exact fit. */
const PER_MM = 1e6;

/** Without the rounding errors of sums such as 100.1 − 10.1, which would cost a box that just fits. */
export function exact(length: number): number {
  return Math.round(length * PER_MM) / PER_MM;
}

/** A box goes to the free rectangle for which this is least. */
const ORDERS = {
  /** That one is left with the narrowest strip. */
  tight: (free: Rect, w: number, h: number) => Math.min(free.w - w, free.h - h),
  // The other direction only decides between places that are level.
  rows: ({ x, y }: Rect) => y * 1e4 + x,
  columns: ({ x, y }: Rect) => x * 1e4 + y,
};

export type PackingOrder = keyof typeof ORDERS;

/** Packs boxes onto one sheet. */
export class MaxRects {
  readonly placed: PlacedSheetBox[] = [];
  /** May overlap one another; none lies wholly inside another. */
  #freeRects: Rect[];

  constructor(
    readonly sheetW: number,
    readonly sheetH: number,
    readonly padding = 0,
    readonly order: PackingOrder = 'tight',
  ) {
    this.#freeRects = [{ x: 0, y: 0, w: Math.round(sheetW * PER_MM), h: Math.round(sheetH * PER_MM) }];
  }

  /** The used share of the sheet. */
  get fillRate(): number {
    return this.placed.reduce((area, { w, h }) => area + w * h, 0) / (this.sheetW * this.sheetH);
  }

  /** Boxes will keep this gap to the area, which may reach beyond the sheet. */
  block({ minX, minY, maxX, maxY }: Box, gap: number): void {
    // What lies before the area may reach into it with what is left of its own gap, even past its end.
    const left = this.padding - gap;
    const [x, y, right, bottom] = [minX + left, minY + left, maxX + gap, maxY + gap].map((length) =>
      Math.round(length * PER_MM),
    ) as [number, number, number, number];
    this.#occupy({ x, y, w: right - x, h: bottom - y });
  }

  hasRoomFor(box: SheetBox): boolean {
    const { w, h } = this.#withGap(box);
    return this.#bestFreeRect(w, h) !== undefined;
  }

  /** False when no free rectangle takes the box. */
  insert(box: SheetBox): boolean {
    const { w, h } = this.#withGap(box);
    const free = this.#bestFreeRect(w, h);
    if (!free) return false;
    this.placed.push({ ...box, x: free.x / PER_MM, y: free.y / PER_MM });
    this.#occupy({ x: free.x, y: free.y, w, h });
    return true;
  }

  #withGap({ w, h }: SheetBox) {
    return { w: Math.round((w + this.padding) * PER_MM), h: Math.round((h + this.padding) * PER_MM) };
  }

  #bestFreeRect(w: number, h: number): Rect | undefined {
    let best: Rect | undefined;
    let least = Number.POSITIVE_INFINITY;
    for (const free of this.#freeRects) {
      if (!(free.w >= w && free.h >= h)) continue;
      const rank = ORDERS[this.order](free, w, h);
      if (rank < least) {
        best = free;
        least = rank;
      }
    }
    return best;
  }

  /** The gap belongs to the used area, so it lies to the right of each box and below it. */
  #occupy(used: Rect): void {
    const kept: Rect[] = [];
    const pieces: Rect[] = [];
    for (let index = this.#freeRects.length - 1; index >= 0; index--) {
      const free = this.#freeRects[index]!;
      if (overlap(free, used)) pieces.push(...around(free, used));
      else kept.push(free);
    }
    kept.reverse();
    // Every piece borders on the used area, and so does whatever contains one.
    const bordering = kept.filter((free) => touch(free, used));
    const isInner = (piece: Rect, index: number) =>
      bordering.some((free) => contains(free, piece)) ||
      pieces.some((other, at) => at !== index && contains(other, piece) && (at < index || !contains(piece, other)));
    this.#freeRects = [...kept, ...pieces.filter((piece, index) => !isInner(piece, index))];
  }
}

function overlap(a: Rect, b: Rect): boolean {
  return a.x < b.x + b.w && b.x < a.x + a.w && a.y < b.y + b.h && b.y < a.y + a.h;
}

function touch(a: Rect, b: Rect): boolean {
  return a.x <= b.x + b.w && b.x <= a.x + a.w && a.y <= b.y + b.h && b.y <= a.y + a.h;
}

function contains(outer: Rect, inner: Rect): boolean {
  return (
    inner.x >= outer.x &&
    inner.y >= outer.y &&
    inner.x + inner.w <= outer.x + outer.w &&
    inner.y + inner.h <= outer.y + outer.h
  );
}

/** What is left of a free rectangle to the left, to the right, above and below, each in its full extent. */
function around(free: Rect, used: Rect): Rect[] {
  const pieces: Rect[] = [];
  const right = free.x + free.w;
  const bottom = free.y + free.h;
  const usedRight = used.x + used.w;
  const usedBottom = used.y + used.h;
  if (used.x > free.x) pieces.push({ ...free, w: used.x - free.x });
  if (usedRight < right) pieces.push({ ...free, x: usedRight, w: right - usedRight });
  if (used.y > free.y) pieces.push({ ...free, h: used.y - free.y });
  if (usedBottom < bottom) pieces.push({ ...free, y: usedBottom, h: bottom - usedBottom });
  return pieces;
}
