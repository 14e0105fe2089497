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

/** Packs boxes onto one sheet: each goes to the free rectangle that it leaves with the narrowest strip. */
export class MaxRects {
  readonly placed: PlacedSheetBox[] = [];
  /** May overlap one another; none lies wholly inside another. */
  #freeRects: Rect[];
  /** The smallest sizes that found no place. Free rectangles only shrink, so whatever is as large finds none either. */
  #refused: Pick<Rect, 'w' | 'h'>[] = [];

  constructor(
    readonly sheetW: number,
    readonly sheetH: number,
    readonly padding = 0,
  ) {
    this.#freeRects = [{ x: 0, y: 0, w: Math.round(sheetW * PER_MM), h: Math.round(sheetH * PER_MM) }];
  }

  /** The used share of the sheet. */
  get fillRate(): number {
    return this.placed.reduce((area, { w, h }) => area + w * h, 0) / (this.sheetW * this.sheetH);
  }

  /** Boxes will lie the gap away from this area, which may reach beyond the sheet. */
  block({ minX, minY, maxX, maxY }: Box): void {
    const [x, y, right, bottom] = [minX, minY, maxX + this.padding, maxY + this.padding].map((length) =>
      Math.round(length * PER_MM),
    ) as [number, number, number, number];
    this.#occupy({ x, y, w: right - x, h: bottom - y });
  }

  hasRoomFor(box: SheetBox): boolean {
    const { w, h } = this.#withGap(box);
    return this.#bestShortSideFit(w, h) !== undefined;
  }

  /** False when no free rectangle takes the box. */
  insert(box: SheetBox): boolean {
    const { w, h } = this.#withGap(box);
    const free = this.#bestShortSideFit(w, h);
    if (free) this.#place(box, { x: free.x, y: free.y, w, h });
    return free !== undefined;
  }

  /** False when something else lies there. At the sheet's edge, rounding pushes nothing beyond it. */
  insertAt(box: SheetBox, x: number, y: number): boolean {
    const { w, h } = this.#withGap(box);
    const [lastX, lastY] = [Math.round(this.sheetW * PER_MM) - w, Math.round(this.sheetH * PER_MM) - h];
    const used = { x: Math.min(Math.round(x * PER_MM), lastX), y: Math.min(Math.round(y * PER_MM), lastY), w, h };
    const isFree = this.#freeRects.some((free) => contains(free, used));
    if (isFree) this.#place(box, used);
    return isFree;
  }

  #withGap({ w, h }: SheetBox) {
    return { w: Math.round((w + this.padding) * PER_MM), h: Math.round((h + this.padding) * PER_MM) };
  }

  #place(box: SheetBox, used: Rect): void {
    this.placed.push({ ...box, x: used.x / PER_MM, y: used.y / PER_MM });
    this.#occupy(used);
  }

  #bestShortSideFit(w: number, h: number): Rect | undefined {
    if (this.#refused.some((size) => w >= size.w && h >= size.h)) return undefined;
    let best: Rect | undefined;
    let bestRest = Number.POSITIVE_INFINITY;
    for (const free of this.#freeRects) {
      if (!(free.w >= w && free.h >= h)) continue;
      const rest = Math.min(free.w - w, free.h - h);
      if (rest < bestRest) {
        best = free;
        bestRest = rest;
      }
    }
    if (!best) this.#refused = [...this.#refused.filter((size) => size.w < w || size.h < h), { w, h }];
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
