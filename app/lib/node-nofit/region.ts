import type { Cycles } from './cycles.ts';
import { floatsFrom, grown } from './memory.ts';
import { doubleArea, type Ring, tidied } from './ring.ts';

/** Points closer than this are one point; rings thinner than this are noise. */
const FINEST = 2e-7;
const SHAKE = 2e-8;
const ATTEMPTS = 8;

/**
 * The region that the cycles wind around at least once, or `times`, as clean rings: outer ones with positive area,
 * holes with negative area.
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
  /** A grid over all points. Cell c holds the edges cellEdges[cellStart[c]] up to cellStart[c + 1]. */
  private side = 0;
  private column = new Int32Array(0);
  private row = new Int32Array(0);
  private cellStart = new Int32Array(0);
  private cellEdges = new Int32Array(0);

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
  /** Pieces of cycles yet to be counted, each followed by its winding number. */
  private readonly pending: number[] = [];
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
    this.sortIntoCells();
    this.findCrossings();
    return this.crossings;
  }

  private shake(cycles: Cycles, attempt: number): void {
    const n = this.n;
    if (this.x.length < n) {
      this.x = new Float64Array(n * 2);
      this.y = new Float64Array(n * 2);
      this.column = new Int32Array(n * 2);
      this.row = new Int32Array(n * 2);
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

  private sortIntoCells(): void {
    const { n, next, x, y, column, row } = this;
    let minX = Infinity;
    let minY = Infinity;
    let maxX = -Infinity;
    let maxY = -Infinity;
    for (let e = 0; e < n; e++) {
      if (x[e]! < minX) minX = x[e]!;
      if (x[e]! > maxX) maxX = x[e]!;
      if (y[e]! < minY) minY = y[e]!;
      if (y[e]! > maxY) maxY = y[e]!;
    }
    const side = Math.min(64, Math.ceil(Math.sqrt(n)));
    const perX = (side - 1e-6) / (maxX - minX);
    const perY = (side - 1e-6) / (maxY - minY);
    for (let e = 0; e < n; e++) {
      column[e] = (x[e]! - minX) * perX;
      row[e] = (y[e]! - minY) * perY;
    }
    this.side = side;
    const cells = side * side;
    if (this.cellStart.length <= cells) this.cellStart = new Int32Array(cells * 2 + 1);
    const start = this.cellStart.fill(0, 0, cells + 1);
    for (let e = 0; e < n; e++) {
      const f = next[e]!;
      const right = Math.max(column[e]!, column[f]!);
      const bottom = Math.max(row[e]!, row[f]!) * side;
      for (let r = Math.min(row[e]!, row[f]!) * side; r <= bottom; r += side) {
        for (let c = Math.min(column[e]!, column[f]!); c <= right; c++) start[r + c]!++;
      }
    }
    for (let c = 1; c <= cells; c++) start[c]! += start[c - 1]!;
    if (this.cellEdges.length < start[cells]!) this.cellEdges = new Int32Array(start[cells]! * 2);
    const sorted = this.cellEdges;
    for (let e = 0; e < n; e++) {
      const f = next[e]!;
      const right = Math.max(column[e]!, column[f]!);
      const bottom = Math.max(row[e]!, row[f]!) * side;
      for (let r = Math.min(row[e]!, row[f]!) * side; r <= bottom; r += side) {
        for (let c = Math.min(column[e]!, column[f]!); c <= right; c++) sorted[--start[r + c]!] = e;
      }
    }
  }

  private findCrossings(): void {
    const { next, x, y, column, row, cellStart, cellEdges, side } = this;
    const cells = side * side;
    this.crossings = 0;
    for (let cell = 0; cell < cells; cell++) {
      const to = cellStart[cell + 1]!;
      for (let i = cellStart[cell]!; i < to - 1; i++) {
        const e = cellEdges[i]!;
        const eEnd = next[e]!;
        const ex = x[e]!;
        const ey = y[e]!;
        const fx = x[eEnd]!;
        const fy = y[eEnd]!;
        const dx = fx - ex;
        const dy = fy - ey;
        for (let j = i + 1; j < to; j++) {
          const g = cellEdges[j]!;
          const gEnd = next[g]!;
          const gx = x[g]!;
          const gy = y[g]!;
          const hx = x[gEnd]!;
          const hy = y[gEnd]!;
          const sideG = dx * (gy - ey) - dy * (gx - ex);
          const sideH = dx * (hy - ey) - dy * (hx - ex);
          if (sideG >= 0 === sideH >= 0) continue;
          const sideE = (hx - gx) * (ey - gy) - (hy - gy) * (ex - gx);
          const sideF = (hx - gx) * (fy - gy) - (hy - gy) * (fx - gx);
          if (sideE >= 0 === sideF >= 0 || g === eEnd || gEnd === e) continue;
          // Two edges may share several cells: they meet in the first one only.
          const firstColumn = Math.max(Math.min(column[e]!, column[eEnd]!), Math.min(column[g]!, column[gEnd]!));
          const firstRow = Math.max(Math.min(row[e]!, row[eEnd]!), Math.min(row[g]!, row[gEnd]!));
          if (firstRow * side + firstColumn !== cell) continue;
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
      // Crossings are put in by their place along the edge; until then the slots are free.
      for (const last = end + count; end < last; end++) {
        pieceCrossing[end] = -1;
        pieceEdge[end] = e;
      }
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
    const { n, pieceStart, winding, pending } = this;
    winding.fill(NONE, 0, pieceStart[n]!);
    for (let e = 0; e < n; e++) {
      if (winding[pieceStart[e]!] !== NONE) continue;
      const top = this.topOfCycle(e);
      if (!this.walk(pieceStart[top]!, this.windingAtTop(top))) return false;
      // Cycles that cross one already counted learn from it, those without any contact are counted anew.
      while (pending.length > 0) {
        const w = pending.pop()!;
        const piece = pending.pop()!;
        if (winding[piece] === NONE && !this.walk(piece, w)) return false;
      }
    }
    return true;
  }

  /** Goes round a cycle once, from a piece with the winding number `start` on its left. */
  private walk(first: number, start: number): boolean {
    const { next, pieceStart, pieceCrossing, pieceEdge, edgeA, turn, pieceOnA, pieceOnB, winding, pending } = this;
    let e = pieceEdge[first]!;
    let end = pieceStart[e + 1]!;
    let p = first;
    let w = start;
    do {
      winding[p++] = w;
      if (p === end) {
        e = next[e]!;
        p = pieceStart[e]!;
        end = pieceStart[e + 1]!;
        continue;
      }
      const k = pieceCrossing[p]!;
      const onA = edgeA[k] === e;
      // Whether the other edge comes from the right: then its left side is what lies behind, else what lies ahead.
      const rises = onA ? turn[k]! > 0 : turn[k]! < 0;
      const other = onA ? pieceOnB[k]! : pieceOnA[k]!;
      if (rises) {
        if (winding[other] === NONE) pending.push(other, w);
        w--;
      } else {
        w++;
        if (winding[other - 1] === NONE) pending.push(other - 1, w);
      }
    } while (p !== first);
    return w === start;
  }

  private topOfCycle(first: number): number {
    const { next, y } = this;
    let top = first;
    for (let e = next[first]!; e !== first; e = next[e]!) if (y[e]! < y[top]!) top = e;
    return top;
  }

  /** The winding number on the left of edge `top`, which begins at its cycle's point of least y. */
  private windingAtTop(top: number): number {
    const { n, next, x, y } = this;
    let before = top;
    while (next[before] !== top) before = next[before]!;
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
      const ring = tidied(floatsFrom(points), FINEST);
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
