import { doubleArea, type Ring, tidied } from './ring.ts';

/**
 * Closed directed cycles that may cross themselves and each other in any way. Edge e runs from
 * (x[e], y[e]) to the start of edge next[e].
 */
export class Cycles {
  x = new Float64Array(1024);
  y = new Float64Array(1024);
  next = new Int32Array(1024);
  count = 0;

  clear(): this {
    this.count = 0;
    return this;
  }

  reserve(edges: number): void {
    if (edges <= this.x.length) return;
    const size = Math.max(edges, this.x.length * 2);
    this.x = grown(this.x, size);
    this.y = grown(this.y, size);
    this.next = grown(this.next, size);
  }

  add(ring: Ring, backwards = false): this {
    const first = this.count;
    const n = ring.length >> 1;
    this.reserve(first + n);
    for (let i = 0; i < n; i++) {
      const from = backwards ? n - 1 - i : i;
      this.x[first + i] = ring[from * 2]!;
      this.y[first + i] = ring[from * 2 + 1]!;
      this.next[first + i] = first + i + 1;
    }
    this.next[first + n - 1] = first;
    this.count = first + n;
    return this;
  }

  /**
   * Takes out corners without a turn, above all those where an edge runs straight back over the one before: the tip of
   * such a needle on another edge would be two crossings in one place.
   */
  straighten(): void {
    const { x, y, next, count } = this;
    for (let changed = true; changed; ) {
      changed = false;
      for (let e = 0; e < count; e++) {
        while (next[e]! >= 0) {
          const middle = next[e]!;
          const end = next[middle]!;
          if (
            end !== e &&
            !isIdle(x[middle]! - x[e]!, y[middle]! - y[e]!, x[end]! - x[middle]!, y[end]! - y[middle]!)
          ) {
            break;
          }
          next[e] = end === e ? GONE : end;
          next[middle] = GONE;
          changed = true;
        }
      }
    }
    this.closeRanks();
  }

  private closeRanks(): void {
    const { x, y, next, count } = this;
    if (place.length < count) place = new Int32Array(count * 2);
    let alive = 0;
    for (let e = 0; e < count; e++) if (next[e] !== GONE) place[e] = alive++;
    if (alive === count) return;
    for (let e = 0; e < count; e++) {
      if (next[e] === GONE) continue;
      const to = place[e]!;
      x[to] = x[e]!;
      y[to] = y[e]!;
      next[to] = place[next[e]!]!;
    }
    this.count = alive;
  }
}

const GONE = -1;
let place = new Int32Array(1024);

function isIdle(ux: number, uy: number, vx: number, vy: number): boolean {
  const cross = ux * vy - uy * vx;
  return cross * cross <= 1e-14 * Math.max(ux * ux + uy * uy, vx * vx + vy * vy);
}

export function grown<T extends Float64Array | Int32Array | Int8Array>(array: T, size: number): T {
  const result = new (array.constructor as new (size: number) => T)(size);
  result.set(array);
  return result;
}

/** Points closer than this are one point; rings thinner than this are noise. */
const FINEST = 2e-7;
const SHAKE = 2e-8;
const ATTEMPTS = 8;

/**
 * The region that the cycles wind around at least once (or `times`), as clean rings: outer ones with positive area, holes with
 * negative area.
 *
 * Outlines of real parts share points and edges all the time. Instead of treating each such case, every point is
 * shaken by some 1e-8 first; then edges cross in single points only, and the winding number changes by one at each.
 * The shaking is the same in every run.
 */
export function woundRegion(cycles: Cycles, times = 1): Ring[] {
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const rings = arrangement.trace(cycles, times, attempt);
    if (rings) return rings;
  }
  throw new Error(`No consistent outline found for ${cycles.count} edges`);
}

/** Whether a ring crosses itself; one that only touches itself may count either way. */
export function crossesItself(cycles: Cycles): boolean {
  return arrangement.cross(cycles) > 0;
}

class Arrangement {
  private n = 0;
  private next = new Int32Array(0);
  private x = new Float64Array(0);
  private y = new Float64Array(0);
  /** Edges by horizontal slab: slab s holds slabEdges[slabStart[s]] up to slabStart[s + 1]. */
  private slabs = 0;
  private firstSlab = new Int32Array(0);
  private slabStart = new Int32Array(0);
  private slabEdges = new Int32Array(0);

  /** Crossing k lies on edges edgeA[k] and edgeB[k], at the fractions alongA[k] and alongB[k] of them. */
  private crossings = 0;
  private edgeA = new Int32Array(1024);
  private edgeB = new Int32Array(1024);
  private alongA = new Float64Array(1024);
  private alongB = new Float64Array(1024);
  /** 1 when B runs from A's right to its left, else -1. */
  private turn = new Int8Array(1024);

  /** Edge e is cut into the pieces pieceStart[e] up to pieceStart[e + 1]; all but its first begin at a crossing. */
  private pieceStart = new Int32Array(0);
  private pieceCrossing = new Int32Array(0);
  private pieceEdge = new Int32Array(0);
  /** How often the cycles wind around the region on the piece's left. */
  private winding = new Int32Array(0);
  private pieceOnA = new Int32Array(1024);
  private pieceOnB = new Int32Array(1024);

  trace(cycles: Cycles, times: number, attempt: number): Ring[] | null {
    if (cycles.count < 3) return [];
    this.cross(cycles, attempt);
    this.cutEdges();
    return this.countWindings() ? this.collectRings(times) : null;
  }

  cross(cycles: Cycles, attempt = 0): number {
    this.n = cycles.count;
    this.next = cycles.next;
    this.shake(cycles, attempt);
    this.sortIntoSlabs();
    this.findCrossings();
    return this.crossings;
  }

  private shake(cycles: Cycles, attempt: number): void {
    const n = this.n;
    if (this.x.length < n) {
      this.x = new Float64Array(n * 2);
      this.y = new Float64Array(n * 2);
      this.firstSlab = new Int32Array(n * 2);
      this.pieceStart = new Int32Array(n * 2 + 1);
    }
    let reach = 256;
    for (let e = 0; e < n; e++) reach = Math.max(reach, Math.abs(cycles.x[e]!), Math.abs(cycles.y[e]!));
    const amount = ((reach / 256) * SHAKE) / 0x80000000;
    let random = 0x2545f491 + attempt * 7919;
    for (let e = 0; e < n; e++) {
      random = (Math.imul(random, 1664525) + 1013904223) | 0;
      this.x[e] = cycles.x[e]! + random * amount;
      random = (Math.imul(random, 1664525) + 1013904223) | 0;
      this.y[e] = cycles.y[e]! + random * amount;
    }
  }

  private sortIntoSlabs(): void {
    const { n, next, y, firstSlab } = this;
    let low = Infinity;
    let high = -Infinity;
    for (let e = 0; e < n; e++) {
      if (y[e]! < low) low = y[e]!;
      if (y[e]! > high) high = y[e]!;
    }
    const slabs = Math.min(4096, n);
    const perUnit = (slabs - 1e-6) / (high - low);
    if (this.slabStart.length <= slabs) this.slabStart = new Int32Array(slabs * 2 + 1);
    const start = this.slabStart.fill(0, 0, slabs + 1);
    for (let e = 0; e < n; e++) {
      const a = ((y[e]! - low) * perUnit) | 0;
      const b = ((y[next[e]!]! - low) * perUnit) | 0;
      const last = Math.max(a, b);
      firstSlab[e] = Math.min(a, b);
      for (let s = firstSlab[e]!; s <= last; s++) start[s]!++;
    }
    for (let s = 1; s <= slabs; s++) start[s]! += start[s - 1]!;
    if (this.slabEdges.length < start[slabs]!) this.slabEdges = new Int32Array(start[slabs]! * 2);
    for (let e = 0; e < n; e++) {
      const a = ((y[e]! - low) * perUnit) | 0;
      const b = ((y[next[e]!]! - low) * perUnit) | 0;
      for (let s = Math.min(a, b); s <= Math.max(a, b); s++) this.slabEdges[--start[s]!] = e;
    }
    this.slabs = slabs;
  }

  private findCrossings(): void {
    const { next, x, y, firstSlab, slabStart, slabEdges, slabs } = this;
    this.crossings = 0;
    for (let s = 0; s < slabs; s++) {
      const to = slabStart[s + 1]!;
      for (let i = slabStart[s]!; i < to; i++) {
        const e = slabEdges[i]!;
        const eEnd = next[e]!;
        const eFirst = firstSlab[e]!;
        const ex = x[e]!;
        const ey = y[e]!;
        const fx = x[eEnd]!;
        const fy = y[eEnd]!;
        const dx = fx - ex;
        const dy = fy - ey;
        const left = dx > 0 ? ex : fx;
        const right = dx > 0 ? fx : ex;
        for (let j = i + 1; j < to; j++) {
          const g = slabEdges[j]!;
          const gEnd = next[g]!;
          const gx = x[g]!;
          const hx = x[gEnd]!;
          if (gx < left ? hx < left : gx > right && hx > right) continue;
          // Two edges may share several slabs: they meet in the first one only.
          const gFirst = firstSlab[g]!;
          if (Math.max(eFirst, gFirst) !== s) continue;
          const gy = y[g]!;
          const hy = y[gEnd]!;
          const sideG = dx * (gy - ey) - dy * (gx - ex);
          const sideH = dx * (hy - ey) - dy * (hx - ex);
          if (sideG >= 0 === sideH >= 0) continue;
          const sideE = (hx - gx) * (ey - gy) - (hy - gy) * (ex - gx);
          const sideF = (hx - gx) * (fy - gy) - (hy - gy) * (fx - gx);
          if (sideE >= 0 === sideF >= 0 || g === eEnd || gEnd === e) continue;
          this.addCrossing(e, g, sideE / (sideE - sideF), sideG / (sideG - sideH), sideH >= 0 ? 1 : -1);
        }
      }
    }
  }

  private addCrossing(a: number, b: number, alongA: number, alongB: number, turn: number): void {
    const k = this.crossings++;
    if (k === this.edgeA.length) {
      const size = k * 2;
      this.edgeA = grown(this.edgeA, size);
      this.edgeB = grown(this.edgeB, size);
      this.alongA = grown(this.alongA, size);
      this.alongB = grown(this.alongB, size);
      this.turn = grown(this.turn, size);
      this.pieceOnA = new Int32Array(size);
      this.pieceOnB = new Int32Array(size);
    }
    this.edgeA[k] = a;
    this.edgeB[k] = b;
    this.alongA[k] = alongA;
    this.alongB[k] = alongB;
    this.turn[k] = turn;
  }

  private cutEdges(): void {
    const { n, crossings, edgeA, edgeB, alongA, alongB, pieceStart, pieceOnA, pieceOnB } = this;
    const pieces = n + crossings * 2;
    if (this.winding.length < pieces) {
      this.winding = new Int32Array(pieces * 2);
      this.pieceCrossing = new Int32Array(pieces * 2);
      this.pieceEdge = new Int32Array(pieces * 2);
    }
    const { pieceCrossing, pieceEdge } = this;
    pieceStart.fill(1, 0, n);
    for (let k = 0; k < crossings; k++) {
      pieceStart[edgeA[k]!]!++;
      pieceStart[edgeB[k]!]!++;
    }
    let end = 0;
    for (let e = 0; e < n; e++) {
      const count = pieceStart[e]!;
      pieceStart[e] = end;
      pieceCrossing[end] = -1;
      // Crossings are put in by their place along the edge; until then the slots are free.
      for (let p = end + 1; p < end + count; p++) pieceCrossing[p] = -1;
      pieceEdge.fill(e, end, end + count);
      end += count;
    }
    pieceStart[n] = end;
    for (let k = 0; k < crossings; k++) {
      this.insert(k, edgeA[k]!, alongA[k]!);
      this.insert(k, edgeB[k]!, alongB[k]!);
    }
    for (let p = 0; p < end; p++) {
      const k = pieceCrossing[p]!;
      if (k < 0) continue;
      if (edgeA[k] === pieceEdge[p]) pieceOnA[k] = p;
      else pieceOnB[k] = p;
    }
  }

  private insert(crossing: number, edge: number, along: number): void {
    const { pieceCrossing, edgeA, alongA, alongB } = this;
    let p = this.pieceStart[edge]! + 1;
    while (pieceCrossing[p]! >= 0) p++;
    for (const first = this.pieceStart[edge]! + 1; p > first; p--) {
      const other = pieceCrossing[p - 1]!;
      if ((edgeA[other] === edge ? alongA[other]! : alongB[other]!) <= along) break;
      pieceCrossing[p] = other;
    }
    pieceCrossing[p] = crossing;
  }

  /** Answers false when rounding got the better of the crossings and a cycle does not close on itself. */
  private countWindings(): boolean {
    const { n, next, y, pieceStart, pieceCrossing, edgeA, turn, winding } = this;
    winding.fill(NONE, 0, pieceStart[n]!);
    for (let first = 0; first < n; first++) {
      if (winding[pieceStart[first]!] !== NONE) continue;
      let top = first;
      let before = first;
      for (let e = first; ; e = next[e]!) {
        if (y[next[e]!]! < y[top]!) {
          top = next[e]!;
          before = e;
        }
        if (next[e] === first) {
          if (top === first) before = e;
          break;
        }
      }
      const start = this.windingAtTop(before, top);
      let w = start;
      let e = top;
      do {
        const end = pieceStart[e + 1]!;
        let p = pieceStart[e]!;
        winding[p++] = w;
        for (; p < end; p++) {
          const k = pieceCrossing[p]!;
          w += edgeA[k] === e ? -turn[k]! : turn[k]!;
          winding[p] = w;
        }
        e = next[e]!;
      } while (e !== top);
      if (w !== start) return false;
    }
    return true;
  }

  /** The winding number on the left of edge `top`, which begins at its cycle's point of least y. */
  private windingAtTop(before: number, top: number): number {
    const { n, next, x, y } = this;
    const atX = x[top]!;
    const atY = y[top]!;
    let w = 0;
    for (let e = 0; e < n; e++) {
      const f = next[e]!;
      const ex = x[e]!;
      const fx = x[f]!;
      if (ex > atX === fx > atX || e === top || f === top) continue;
      const side = (fx - ex) * (atY - y[e]!) - (y[f]! - y[e]!) * (atX - ex);
      if (fx > ex ? side > 0 : side < 0) w += fx > ex ? 1 : -1;
    }
    const end = next[top]!;
    const turnsLeft = (atX - x[before]!) * (y[end]! - atY) - (atY - y[before]!) * (x[end]! - atX) > 0;
    return turnsLeft ? w + 1 : w;
  }

  /** The region's border runs along the pieces that have just enough windings on the left, one less on the right. */
  private collectRings(times: number): Ring[] | null {
    const { n, next, x, y, pieceStart, pieceCrossing, pieceEdge, winding, edgeA, alongA, pieceOnA, pieceOnB } = this;
    const rings: Ring[] = [];
    const pieces = pieceStart[n]!;
    for (let first = 0; first < pieces; first++) {
      if (winding[first] !== times) continue;
      const points: number[] = [];
      let p = first;
      do {
        if (winding[p] !== times) return null;
        winding[p] = NONE;
        const e = pieceEdge[p]!;
        const k = pieceCrossing[p]!;
        if (k < 0) {
          points.push(x[e]!, y[e]!);
        } else {
          const a = edgeA[k]!;
          const b = next[a]!;
          const t = alongA[k]!;
          points.push(x[a]! + t * (x[b]! - x[a]!), y[a]! + t * (y[b]! - y[a]!));
        }
        if (p + 1 < pieceStart[e + 1]!) {
          // At a crossing the border always changes over to the other edge.
          const end = pieceCrossing[p + 1]!;
          p = edgeA[end] === e ? pieceOnB[end]! : pieceOnA[end]!;
        } else {
          p = pieceStart[next[e]!]!;
        }
      } while (p !== first);
      const ring = tidied(Float64Array.from(points), FINEST);
      if (ring.length && !isSliver(ring)) rings.push(ring);
    }
    return rings;
  }
}

const NONE = -0x80000000;

function isSliver(ring: Ring): boolean {
  let length = 0;
  for (let i = 0, j = ring.length - 2; i < ring.length; j = i, i += 2) {
    length += Math.abs(ring[i]! - ring[j]!) + Math.abs(ring[i + 1]! - ring[j + 1]!);
  }
  return Math.abs(doubleArea(ring)) < length * FINEST;
}

const arrangement = new Arrangement();
