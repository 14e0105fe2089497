import { type Barrier, Gaps } from './barrier.ts';
import { innerFitOf, isRectangle, noFitOf, type Placed, type Shape } from './shapes.ts';

/**
 * Parts keep this much more than the distance asked for, and this much from the bin's edge: callers check again, some
 * without any tolerance.
 */
export const MARGIN = 1e-6;
/** A position on the edge of a no-fit polygon counts as free when it is no deeper inside than this. */
const DEPTH = 5e-7;
/** Positions whose x differs by less stand one above the other. */
const SAME_X = 1e-5;
/** Rows looked at together before they are looked at one by one. */
const ROWS_AT_ONCE = 16;

/** Limits for the upper left corner of a part's bounding box. */
export interface Range {
  minX: number;
  maxX: number;
  minY: number;
  maxY: number;
}

/** A free position; rows are counted from the range's upper edge. */
export interface Spot {
  x: number;
  y: number;
  row: number;
}

/** An outline to keep clear of, and by how much. */
export interface Obstacle extends Placed {
  distance: number;
}

/**
 * The free positions of one part, as it is turned, among obstacles in a bin. Instead of trying positions, it asks the
 * no-fit polygons for the stretches of a row that are barred, and looks closely only at what is left between them.
 */
export class Room {
  private readonly limits: Range;
  private readonly bin: Barrier | null;
  private readonly near: Obstacle[];
  private readonly barriers: (Barrier | null | undefined)[];
  private readonly gaps = new Gaps();

  constructor(
    private readonly part: Shape,
    private readonly place: Placed,
    obstacles: Obstacle[],
    private readonly range: Range,
    binMargin = MARGIN,
  ) {
    const { shape, x, y } = place;
    this.limits = {
      minX: Math.max(range.minX, x + binMargin),
      maxX: Math.min(range.maxX, x + shape.width - part.width - binMargin),
      minY: Math.max(range.minY, y + binMargin),
      maxY: Math.min(range.maxY, y + shape.height - part.height - binMargin),
    };
    const { minX, maxX, minY, maxY } = this.limits;
    this.bin = isRectangle(shape) || minX > maxX || minY > maxY ? null : innerFitOf(shape, part, binMargin);
    if (!this.bin && !isRectangle(shape)) this.limits.maxX = -Infinity;
    this.near = obstacles.filter(
      ({ shape, x, y, distance }) =>
        x - part.width - distance < maxX &&
        x + shape.width + distance > minX &&
        y - part.height - distance < maxY &&
        y + shape.height + distance > minY,
    );
    this.barriers = new Array(this.near.length);
  }

  /**
   * The free position in the topmost row, `step` high, that has one, and in that row the leftmost. With `better`, only
   * a position that beats it is worth an answer.
   */
  topmost(step: number, better?: Spot): Spot | null {
    const { minX, maxX, minY, maxY } = this.limits;
    if (minX > maxX || minY > maxY) return null;
    const first = Math.floor((minY - this.range.minY) / step);
    const last = Math.min(Math.floor((maxY - this.range.minY) / step), better?.row ?? Infinity);
    for (let row = first; row <= last; row += ROWS_AT_ONCE) {
      const spot = this.searchRows(row, Math.min(row + ROWS_AT_ONCE, last + 1), step, minX, maxX);
      if (spot) return better && spot.row === better.row && spot.x > better.x - SAME_X ? null : spot;
    }
    return null;
  }

  private searchRows(from: number, to: number, step: number, minX: number, maxX: number): Spot | null {
    const top = Math.max(this.range.minY + from * step, this.limits.minY);
    const bottom = Math.min(this.range.minY + to * step, this.limits.maxY);
    const gaps = this.gaps.open(minX, maxX);
    this.cover(gaps, top, bottom);
    if (gaps.count === 0) return null;
    if (to - from === 1) {
      const open = Array.from({ length: gaps.count }, (_, g) => [gaps.from[g]!, gaps.to[g]!] as const);
      for (const [left, right] of open) {
        const point = this.leftmost(left, right, top, bottom);
        if (point) return { ...point, row: from };
      }
      return null;
    }
    const left = gaps.from[0]!;
    const right = gaps.to[gaps.count - 1]!;
    const middle = (from + to) >> 1;
    return this.searchRows(from, middle, step, left, right) ?? this.searchRows(middle, to, step, left, right);
  }

  private cover(gaps: Gaps, top: number, bottom: number): void {
    this.bin?.cover(gaps, top, bottom, this.place.x, this.place.y, true);
    for (let i = 0; i < this.near.length && gaps.count > 0; i++) {
      const { shape, x, y, distance } = this.near[i]!;
      if (y + shape.height + distance <= top || y - this.part.height - distance >= bottom) continue;
      this.barrier(i)?.cover(gaps, top, bottom, x, y);
    }
  }

  private barrier(i: number): Barrier | null {
    let barrier = this.barriers[i];
    if (barrier === undefined) {
      const { shape, distance } = this.near[i]!;
      barrier = noFitOf(shape, this.part, distance + MARGIN);
      this.barriers[i] = barrier;
    }
    return barrier;
  }

  isFree(x: number, y: number): boolean {
    if (this.bin && !this.bin.reaches(x - this.place.x, y - this.place.y, DEPTH)) return false;
    return this.near.every((obstacle, i) => !this.barrier(i)?.holds(x - obstacle.x, y - obstacle.y, DEPTH));
  }

  /**
   * The leftmost free position in a box. It can only be a corner of the free region: an end of some edge, or a point
   * where two edges meet or one meets the side of the box.
   */
  private leftmost(left: number, right: number, top: number, bottom: number): { x: number; y: number } | null {
    const box = { minX: left, maxX: right, minY: top, maxY: bottom };
    const edges: number[] = [];
    const owners: number[] = [];
    const corners: { x: number; y: number }[] = [
      { x: left, y: top },
      { x: left, y: bottom },
    ];
    const consider = (x: number, y: number) => {
      if (x >= left && x <= right && y >= top && y <= bottom) corners.push({ x, y });
    };
    let owner = -1;
    const collect = (x0: number, y0: number, x1: number, y1: number) => {
      edges.push(x0, y0, x1, y1);
      owners.push(owner);
      consider(x0, y0);
      consider(x1, y1);
      if (y1 > y0) {
        consider(x0 + ((x1 - x0) * (top - y0)) / (y1 - y0), top);
        consider(x0 + ((x1 - x0) * (bottom - y0)) / (y1 - y0), bottom);
      }
      if (x1 !== x0) {
        const t = (left - x0) / (x1 - x0);
        if (t >= 0 && t <= 1) consider(left, y0 + t * (y1 - y0));
      }
    };
    this.bin?.visitEdges(box, this.place.x, this.place.y, collect);
    for (owner = 0; owner < this.near.length; owner++) {
      const { x, y } = this.near[owner]!;
      this.barrier(owner)?.visitEdges(box, x, y, collect);
    }
    const plain = this.firstFree(corners);
    corners.length = 0;
    const limit = plain ? plain.x : right;
    for (let i = 0; i < owners.length; i++) {
      for (let j = i + 1; j < owners.length; j++) {
        if (owners[i] === owners[j]) continue;
        const meeting = meetingPoint(edges, i * 4, j * 4);
        if (meeting && meeting.x <= limit) consider(meeting.x, meeting.y);
      }
    }
    if (plain) corners.push(plain);
    return this.firstFree(corners);
  }

  private firstFree(points: { x: number; y: number }[]): { x: number; y: number } | null {
    points.sort((a, b) => a.x - b.x || a.y - b.y);
    let best: { x: number; y: number } | null = null;
    for (const point of points) {
      if (best && point.x > best.x + SAME_X) break;
      if ((!best || point.y < best.y) && this.isFree(point.x, point.y)) best = point;
    }
    return best;
  }
}

function meetingPoint(edges: number[], a: number, b: number): { x: number; y: number } | null {
  const ax = edges[a]!;
  const ay = edges[a + 1]!;
  const adx = edges[a + 2]! - ax;
  const ady = edges[a + 3]! - ay;
  const bdx = edges[b + 2]! - edges[b]!;
  const bdy = edges[b + 3]! - edges[b + 1]!;
  const cross = adx * bdy - ady * bdx;
  if (cross === 0) return null;
  const px = edges[b]! - ax;
  const py = edges[b + 1]! - ay;
  const t = (px * bdy - py * bdx) / cross;
  const u = (px * ady - py * adx) / cross;
  return t >= 0 && t <= 1 && u >= 0 && u <= 1 ? { x: ax + t * adx, y: ay + t * ady } : null;
}
