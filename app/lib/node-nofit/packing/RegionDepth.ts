import { ints, lastingFloats } from '../memory.ts';
import type { Ring } from '../ring.ts';
import { within } from './within.ts';

/** Whoever comes this close to a region counts as inside: a position found free then stays free when it is rounded. */
export const EASE = 1e-4;
/** No overlap: what comes deeper than this may truly touch the region. */
export const FREE = 0.9 * EASE;

/** Numbers kept for an edge: where it starts, its direction, its length, and the way inwards at its start and its end. */
const EDGE = 9;
const AT_START = 5;
const AT_END = 7;
/** Cells along the region's longer side. */
const CELLS = 32;

const OUTSIDE = 0;
const INSIDE = 1;
const BORDER = 2;

let distances = new Float64Array(1024);
let steps = new Int8Array(2048);

/**
 * Says of every position how deep it lies in a region, that is how long the shortest way out is. In the grid's cells on
 * the border this is exact; further inside it is interpolated between the corners of a cell.
 */
export class RegionDepth {
  private readonly edges: Float64Array;
  private readonly minX: number;
  private readonly minY: number;
  private readonly maxX: number;
  private readonly maxY: number;
  private readonly perUnit: number;
  private readonly columns: number;
  private readonly rows: number;
  /** Of each cell: OUTSIDE, INSIDE, or BORDER and its number among those on the border. */
  private readonly kind: Int32Array;
  /** Of each cell on the border: the edges that can be the nearest there. Found when they are first needed. */
  private readonly nearEdges: (Int32Array | undefined)[];
  /** Of each corner of a cell: the distance to the border, or 0 as long as nobody needed it. */
  private readonly corners: Float64Array;
  private nearestX = 0;
  private nearestY = 0;
  /** The answer of `wayOut`. */
  outX = 0;
  outY = 0;

  /** Outer rings have positive area, holes negative. */
  constructor(rings: readonly Ring[]) {
    const edges = edgesOf(rings);
    let minX = Infinity;
    let minY = Infinity;
    let maxX = -Infinity;
    let maxY = -Infinity;
    for (let e = 0; e < edges.length; e += EDGE) {
      minX = Math.min(minX, edges[e]!);
      minY = Math.min(minY, edges[e + 1]!);
      maxX = Math.max(maxX, edges[e]!);
      maxY = Math.max(maxY, edges[e + 1]!);
    }
    this.edges = edges;
    this.minX = minX;
    this.minY = minY;
    this.maxX = maxX;
    this.maxY = maxY;
    this.perUnit = CELLS / Math.max(maxX - minX, maxY - minY, 1e-9);
    this.columns = Math.floor((maxX - minX) * this.perUnit) + 1;
    this.rows = Math.floor((maxY - minY) * this.perUnit) + 1;
    this.kind = this.windings();
    this.nearEdges = new Array(this.markBorder());
    this.corners = lastingFloats((this.columns + 1) * (this.rows + 1)).fill(0);
  }

  /** 0 outside; else the distance to the border and EASE. */
  at(x: number, y: number): number {
    if (x <= this.minX || x >= this.maxX || y <= this.minY || y >= this.maxY) return 0;
    const column = (x - this.minX) * this.perUnit;
    const row = (y - this.minY) * this.perUnit;
    const c = column | 0;
    const r = row | 0;
    const cell = r * this.columns + c;
    const kind = this.kind[cell]!;
    if (kind === OUTSIDE) return 0;
    if (kind >= BORDER) return this.exactDepth(x, y, cell);
    const { corners } = this;
    const corner = cell + r;
    const below = corner + this.columns + 1;
    const upperLeft = corners[corner] || this.measureCorner(corner);
    const upperRight = corners[corner + 1] || this.measureCorner(corner + 1);
    const lowerLeft = corners[below] || this.measureCorner(below);
    const lowerRight = corners[below + 1] || this.measureCorner(below + 1);
    const right = column - c;
    const top = upperLeft + (upperRight - upperLeft) * right;
    const bottom = lowerLeft + (lowerRight - lowerLeft) * right;
    return EASE + top + (bottom - top) * (row - r);
  }

  /** How deep a position lies, and in outX and outY the shortest way out. */
  wayOut(x: number, y: number): number {
    if (this.at(x, y) === 0) return 0;
    const column = ((x - this.minX) * this.perUnit) | 0;
    const row = ((y - this.minY) * this.perUnit) | 0;
    const distance = this.findNearest(x, y, this.nearEdgesOf(row * this.columns + column));
    const inside = this.isInside(x, y);
    const depth = inside ? distance + EASE : EASE - distance;
    if (distance > 1e-7) {
      const share = (inside ? depth : -depth) / distance;
      this.outX = (this.nearestX - x) * share;
      this.outY = (this.nearestY - y) * share;
    } else {
      // On the border itself: straight away from its edge.
      this.outX = this.edges[this.nearest + 3]! * depth;
      this.outY = -this.edges[this.nearest + 2]! * depth;
    }
    return depth;
  }

  private nearest = 0;
  private end = 0;

  private exactDepth(x: number, y: number, cell: number): number {
    const distance = this.findNearest(x, y, this.nearEdges[this.kind[cell]! - BORDER] ?? this.nearEdgesOf(cell));
    if (this.isInside(x, y)) return distance + EASE;
    return distance < EASE ? EASE - distance : 0;
  }

  /** The distance to the nearest of some edges. */
  private findNearest(x: number, y: number, from: Int32Array): number {
    const { edges } = this;
    let least = Infinity;
    for (let i = 0; i < from.length; i++) {
      const e = from[i]!;
      const dx = x - edges[e]!;
      const dy = y - edges[e + 1]!;
      const ux = edges[e + 2]!;
      const uy = edges[e + 3]!;
      const length = edges[e + 4]!;
      const along = dx * ux + dy * uy;
      const t = within(along, length);
      const awayX = dx - t * ux;
      const awayY = dy - t * uy;
      const distance = awayX * awayX + awayY * awayY;
      if (distance >= least) continue;
      least = distance;
      this.nearest = e;
      this.end = along <= 0 ? AT_START : along >= length ? AT_END : 0;
      this.nearestX = x - awayX;
      this.nearestY = y - awayY;
    }
    return Math.sqrt(least);
  }

  /** The region lies on the left of its edges, and at a corner on the side to which both its edges face. */
  private isInside(x: number, y: number): boolean {
    const { edges, nearest, end } = this;
    if (end === 0) return (y - edges[nearest + 1]!) * edges[nearest + 2]! > (x - edges[nearest]!) * edges[nearest + 3]!;
    return (x - this.nearestX) * edges[nearest + end]! + (y - this.nearestY) * edges[nearest + end + 1]! > 0;
  }

  private measureCorner(corner: number): number {
    const wide = this.columns + 1;
    const x = this.minX + (corner % wide) / this.perUnit;
    const y = this.minY + Math.floor(corner / wide) / this.perUnit;
    return (this.corners[corner] = this.measureAll(x, y));
  }

  private nearEdgesOf(cell: number): Int32Array {
    const x = this.minX + ((cell % this.columns) + 0.5) / this.perUnit;
    const y = this.minY + (Math.floor(cell / this.columns) + 0.5) / this.perUnit;
    const limit = this.measureAll(x, y) + (2 * Math.SQRT1_2 * 1.001) / this.perUnit;
    const near: number[] = [];
    for (let e = 0; e < this.edges.length; e += EDGE) if (distances[e / EDGE]! <= limit) near.push(e);
    const found = Int32Array.from(near);
    const kind = this.kind[cell]!;
    if (kind >= BORDER) this.nearEdges[kind - BORDER] = found;
    return found;
  }

  /** Writes the distance to each edge into `distances` and answers the least. */
  private measureAll(x: number, y: number): number {
    const { edges } = this;
    if (distances.length < edges.length / EDGE) distances = new Float64Array(edges.length);
    let least = Infinity;
    for (let e = 0, i = 0; e < edges.length; e += EDGE, i++) {
      const dx = x - edges[e]!;
      const dy = y - edges[e + 1]!;
      const t = within(dx * edges[e + 2]! + dy * edges[e + 3]!, edges[e + 4]!);
      const awayX = dx - t * edges[e + 2]!;
      const awayY = dy - t * edges[e + 3]!;
      const distance = Math.sqrt(awayX * awayX + awayY * awayY);
      distances[i] = distance;
      if (distance < least) least = distance;
    }
    return least;
  }

  /** Tells the cells inside from those outside, by how often the rings wind around their centres. */
  private windings(): Int32Array {
    const { edges, perUnit, columns, rows } = this;
    if (steps.length < rows * (columns + 1)) steps = new Int8Array(rows * (columns + 1) * 2);
    steps.fill(0, 0, rows * (columns + 1));
    for (let e = 0; e < edges.length; e += EDGE) {
      const x = (edges[e]! - this.minX) * perUnit - 0.5;
      const y = (edges[e + 1]! - this.minY) * perUnit - 0.5;
      const dx = edges[e + 2]! * edges[e + 4]! * perUnit;
      const dy = edges[e + 3]! * edges[e + 4]! * perUnit;
      const last = Math.max(y, y + dy);
      for (let row = Math.ceil(Math.min(y, y + dy)); row < last; row++) {
        const column = Math.max(0, Math.ceil(x + dx * within((row - y) / dy, 1)));
        steps[row * (columns + 1) + Math.min(column, columns)]! += dy > 0 ? -1 : 1;
      }
    }
    const kind = ints(rows * columns);
    for (let row = 0; row < rows; row++) {
      let winding = 0;
      for (let column = 0; column < columns; column++) {
        winding += steps[row * (columns + 1) + column]!;
        kind[row * columns + column] = winding === 0 ? OUTSIDE : INSIDE;
      }
    }
    return kind;
  }

  /** Numbers the cells that the border runs through, and answers how many there are. */
  private markBorder(): number {
    const { edges, perUnit, columns, rows, kind } = this;
    let count = 0;
    for (let e = 0; e < edges.length; e += EDGE) {
      const x = (edges[e]! - this.minX) * perUnit;
      const y = (edges[e + 1]! - this.minY) * perUnit;
      const dx = edges[e + 2]! * edges[e + 4]! * perUnit;
      const dy = edges[e + 3]! * edges[e + 4]! * perUnit;
      const top = Math.min(y, y + dy);
      const bottom = Math.max(y, y + dy);
      const isLevel = Math.abs(dy) < 1e-6;
      for (let row = Math.floor(top); row <= bottom && row < rows; row++) {
        // Of an almost level edge it isn't sure where it enters the row.
        const from = isLevel ? x : x + dx * within((Math.max(top, row) - y) / dy, 1);
        const to = isLevel ? x + dx : x + dx * within((Math.min(bottom, row + 1) - y) / dy, 1);
        const last = Math.min(columns - 1, Math.floor(Math.max(from, to) + 1e-6));
        for (let column = Math.max(0, Math.floor(Math.min(from, to) - 1e-6)); column <= last; column++) {
          const cell = row * columns + column;
          if (kind[cell]! < BORDER) kind[cell] = BORDER + count++;
        }
      }
    }
    return count;
  }
}

function edgesOf(rings: readonly Ring[]): Float64Array {
  let points = 0;
  for (const ring of rings) points += ring.length / 2;
  const edges = lastingFloats(points * EDGE);
  let e = 0;
  for (const ring of rings) {
    const first = e;
    for (let i = 0; i < ring.length; i += 2, e += EDGE) {
      const next = i + 2 < ring.length ? i + 2 : 0;
      const dx = ring[next]! - ring[i]!;
      const dy = ring[next + 1]! - ring[i + 1]!;
      const length = Math.sqrt(dx * dx + dy * dy);
      edges[e] = ring[i]!;
      edges[e + 1] = ring[i + 1]!;
      edges[e + 2] = length && dx / length;
      edges[e + 3] = length && dy / length;
      edges[e + 4] = length;
    }
    for (let at = first, before = e - EDGE; at < e; before = at, at += EDGE) {
      const inwardsX = -edges[before + 3]! - edges[at + 3]!;
      const inwardsY = edges[before + 2]! + edges[at + 2]!;
      edges[before + AT_END] = inwardsX;
      edges[before + AT_END + 1] = inwardsY;
      edges[at + AT_START] = inwardsX;
      edges[at + AT_START + 1] = inwardsY;
    }
  }
  return edges;
}
