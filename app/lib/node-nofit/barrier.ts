import type { Gaps } from './gaps.ts';
import { grown, ints, lastingFloats } from './memory.ts';
import { type Box, boxOf, type Ring } from './ring.ts';

/** Edges this close to a slab belong to it as well, so that one slab settles every question about a point. */
const SLAB_MARGIN = 1e-4;

/** The slabs in which each edge of a new barrier begins and ends. */
let first = new Int32Array(1024);
let last = new Int32Array(1024);

/**
 * A region of the plane that answers fast, row by row, what lies in it. No-fit polygons are such regions: the
 * positions that one part bars another one from.
 */
export class Barrier {
  readonly minX: number;
  readonly minY: number;
  readonly maxX: number;
  readonly maxY: number;
  /** Ring after ring, each with its first point again at its end. Edge e runs from point e to the next one. */
  private readonly points: Float64Array;
  private readonly slabs: number;
  private readonly perUnit: number;
  private readonly slabStart: Int32Array;
  private readonly slabEdges: Int32Array;

  constructor(rings: Ring[]) {
    this.points = closedRings(rings);
    const { minX, minY, maxX, maxY } = boxOf(this.points);
    this.minX = minX;
    this.minY = minY;
    this.maxX = maxX;
    this.maxY = maxY;
    this.slabs = Math.max(1, Math.min(this.points.length >> 2, 512));
    this.perUnit = this.slabs / (maxY - minY + 1e-9);
    this.slabStart = ints(this.slabs + 1);
    this.slabEdges = this.sortEdges(rings);
  }

  /** How much memory it takes, in numbers. */
  get size(): number {
    return this.points.length + this.slabEdges.length;
  }

  private sortEdges(rings: Ring[]): Int32Array {
    const { points, slabStart: start, slabs } = this;
    if (first.length < points.length) {
      first = new Int32Array(points.length * 2);
      last = new Int32Array(points.length * 2);
    }
    let e = 0;
    for (const ring of rings) {
      for (const end = e + ring.length; e < end; e += 2) {
        const y = points[e + 1]!;
        const nextY = points[e + 3]!;
        first[e] = this.slabAt(Math.min(y, nextY) - SLAB_MARGIN);
        last[e] = this.slabAt(Math.max(y, nextY) + SLAB_MARGIN);
        for (let s = first[e]!; s <= last[e]!; s++) start[s]!++;
      }
      // The repeated point begins no edge.
      first[e] = 1;
      last[e] = 0;
      e += 2;
    }
    for (let s = 1; s <= slabs; s++) start[s]! += start[s - 1]!;
    const sorted = ints(start[slabs]!);
    for (e -= 2; e >= 0; e -= 2) for (let s = first[e]!; s <= last[e]!; s++) sorted[--start[s]!] = e;
    return sorted;
  }

  private slabAt(y: number): number {
    const slab = (y - this.minY) * this.perUnit;
    return slab <= 0 ? 0 : slab < this.slabs ? slab | 0 : this.slabs - 1;
  }

  /** Whether the point lies inside and further than `depth` from the edge. */
  holds(x: number, y: number, depth: number): boolean {
    if (x <= this.minX || x >= this.maxX || y <= this.minY || y >= this.maxY) return false;
    const { points, slabEdges, slabStart } = this;
    const slab = this.slabAt(y);
    const to = slabStart[slab + 1]!;
    let inside = false;
    for (let i = slabStart[slab]!; i < to; i++) {
      const e = slabEdges[i]!;
      const px = x - points[e]!;
      const py = y - points[e + 1]!;
      const dx = points[e + 2]! - points[e]!;
      const dy = points[e + 3]! - points[e + 1]!;
      const side = dx * py - dy * px;
      // The edge's ends are compared as they are stored: differences round, and a point level with a corner would
      // cross both of its edges or neither.
      const crosses = y >= points[e + 1]! !== y >= points[e + 3]!;
      if (crosses && (dy > 0 ? side < 0 : side > 0)) inside = !inside;
      if (isNear(px, py, dx, dy, side, depth)) return false;
    }
    return inside;
  }

  /** Whether the point lies inside or closer than `distance` to the edge. */
  reaches(x: number, y: number, distance: number): boolean {
    if (x <= this.minX - distance || x >= this.maxX + distance) return false;
    if (y <= this.minY - distance || y >= this.maxY + distance) return false;
    if (this.holds(x, y, 0)) return true;
    const { points, slabEdges, slabStart } = this;
    const to = slabStart[this.slabAt(y + distance) + 1]!;
    for (let i = slabStart[this.slabAt(y - distance)]!; i < to; i++) {
      const e = slabEdges[i]!;
      const px = x - points[e]!;
      const py = y - points[e + 1]!;
      const dx = points[e + 2]! - points[e]!;
      const dy = points[e + 3]! - points[e + 1]!;
      if (isNear(px, py, dx, dy, dx * py - dy * px, distance)) return true;
    }
    return false;
  }

  /**
   * Closes in `gaps` what lies inside for the whole height from `top` to `bottom`; the region stands at (dx, dy). With
   * `outside` it closes what lies outside instead.
   */
  cover(gaps: Gaps, top: number, bottom: number, dx: number, dy: number, outside = false): void {
    const y0 = top - dy;
    const y1 = bottom - dy;
    const { points, slabEdges, slabStart } = this;
    spans = 0;
    if (y1 >= this.minY && y0 <= this.maxY) {
      const firstSlab = this.slabAt(y0);
      const lastSlab = this.slabAt(y1);
      for (let slab = firstSlab; slab <= lastSlab; slab++) {
        const to = slabStart[slab + 1]!;
        for (let i = slabStart[slab]!; i < to; i++) {
          const e = slabEdges[i]!;
          const upper = points[e + 1]! <= points[e + 3]! ? e : e + 2;
          const lower = e + e + 2 - upper;
          const topY = points[upper + 1]!;
          if (points[lower + 1]! < y0 || (topY >= y1 && topY > y0)) continue;
          if (slab > firstSlab && this.slabAt(topY - SLAB_MARGIN) < slab) continue;
          addSpan(points[upper]!, topY, points[lower]!, points[lower + 1]!, y0, y1);
        }
      }
    }
    // Between the spans of the edges, the whole column lies on one side.
    let inside = outside;
    let reach = -Infinity;
    for (let s = 0; s < spans; s++) {
      if (inside && spanFrom[s]! > reach) gaps.close(reach + dx, spanFrom[s]! + dx);
      if (spanTo[s]! > reach) reach = spanTo[s]!;
      if (spanCrosses[s]) inside = !inside;
    }
    if (inside) gaps.close(reach + dx, Infinity);
  }

  /** Calls `visit` for each edge that may touch the box, with its upper and its lower end in the box's frame. */
  visitEdges(box: Box, dx: number, dy: number, visit: (x0: number, y0: number, x1: number, y1: number) => void): void {
    const { points, slabEdges, slabStart } = this;
    const y0 = box.minY - dy;
    const y1 = box.maxY - dy;
    if (y1 < this.minY || y0 > this.maxY) return;
    const firstSlab = this.slabAt(y0);
    const lastSlab = this.slabAt(y1);
    for (let slab = firstSlab; slab <= lastSlab; slab++) {
      const to = slabStart[slab + 1]!;
      for (let i = slabStart[slab]!; i < to; i++) {
        const e = slabEdges[i]!;
        const upper = points[e + 1]! <= points[e + 3]! ? e : e + 2;
        const lower = e + e + 2 - upper;
        if (points[lower + 1]! < y0 || points[upper + 1]! > y1) continue;
        if (slab > firstSlab && this.slabAt(points[upper + 1]! - SLAB_MARGIN) < slab) continue;
        const xa = points[upper]! + dx;
        const xb = points[lower]! + dx;
        if ((xa < box.minX && xb < box.minX) || (xa > box.maxX && xb > box.maxX)) continue;
        visit(xa, points[upper + 1]! + dy, xb, points[lower + 1]! + dy);
      }
    }
  }
}

function isNear(px: number, py: number, dx: number, dy: number, side: number, distance: number): boolean {
  const length2 = dx * dx + dy * dy;
  const reach2 = distance * distance;
  if (side * side > reach2 * length2) return false;
  const along = px * dx + py * dy;
  if (along < 0) return px * px + py * py <= reach2;
  if (along > length2) return (px - dx) ** 2 + (py - dy) ** 2 <= reach2;
  return true;
}

function closedRings(rings: Ring[]): Float64Array {
  let length = 0;
  for (const ring of rings) length += ring.length + 2;
  const points = lastingFloats(length);
  let at = 0;
  for (const ring of rings) {
    points.set(ring, at);
    at += ring.length + 2;
    points[at - 2] = ring[0]!;
    points[at - 1] = ring[1]!;
  }
  return points;
}

/** The stretches of x that edges take up within a row, sorted by their left ends. */
let spans = 0;
let spanFrom = new Float64Array(256);
let spanTo = new Float64Array(256);
let spanCrosses = new Int8Array(256);

function addSpan(x0: number, y0: number, x1: number, y1: number, top: number, bottom: number): void {
  const slope = y1 > y0 ? (x1 - x0) / (y1 - y0) : 0;
  const a = y0 < top ? x0 + slope * (top - y0) : x0;
  const b = y1 > bottom ? x0 + slope * (bottom - y0) : x1;
  const from = Math.min(a, b);
  let s = spans++;
  if (s === spanFrom.length) {
    spanFrom = grown(spanFrom, s * 2);
    spanTo = grown(spanTo, s * 2);
    spanCrosses = grown(spanCrosses, s * 2);
  }
  for (; s > 0 && spanFrom[s - 1]! > from; s--) {
    spanFrom[s] = spanFrom[s - 1]!;
    spanTo[s] = spanTo[s - 1]!;
    spanCrosses[s] = spanCrosses[s - 1]!;
  }
  spanFrom[s] = from;
  spanTo[s] = Math.max(a, b);
  spanCrosses[s] = y0 <= top && y1 > top ? 1 : 0;
}
