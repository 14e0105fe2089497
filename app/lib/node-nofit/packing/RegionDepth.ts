import { lastingFloats } from '../memory.ts';
import { boxOf, type Ring } from '../ring.ts';
import { BORDER, cellsIn, markBorder, OUTSIDE } from './regionCells.ts';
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

let distances = new Float64Array(1024);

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
  private readonly cells: Int32Array;
  /** Of each cell on the border: the edges that can be the nearest there. Found when they are first needed. */
  private readonly nearEdges: (Int32Array | undefined)[];
  /** Of each corner of a cell: the distance to the border, or 0 as long as nobody needed it. */
  private readonly corners: Float64Array;
  /** The answer of `findNearest`: an edge, whether one of its ends is nearest, and the place itself. */
  private nearest = 0;
  private end = 0;
  private nearestX = 0;
  private nearestY = 0;
  /** The answer of `wayOut`. */
  outX = 0;
  outY = 0;

  /** Outer rings have positive area, holes negative. */
  constructor(rings: readonly Ring[]) {
    this.edges = edgesOf(rings);
    const boxes = rings.length > 0 ? rings.map(boxOf) : [{ minX: 0, minY: 0, maxX: 0, maxY: 0 }];
    this.minX = Math.min(...boxes.map(({ minX }) => minX));
    this.minY = Math.min(...boxes.map(({ minY }) => minY));
    this.maxX = Math.max(...boxes.map(({ maxX }) => maxX));
    this.maxY = Math.max(...boxes.map(({ maxY }) => maxY));
    this.perUnit = CELLS / Math.max(this.maxX - this.minX, this.maxY - this.minY, 1e-9);
    this.columns = Math.floor((this.maxX - this.minX) * this.perUnit) + 1;
    const rows = Math.floor((this.maxY - this.minY) * this.perUnit) + 1;
    const grid = { left: this.minX, top: this.minY, perUnit: this.perUnit, columns: this.columns, rows };
    this.cells = cellsIn(rings, grid);
    this.nearEdges = new Array(markBorder(this.cells, rings, grid));
    this.corners = lastingFloats((this.columns + 1) * (rows + 1)).fill(0);
  }

  /** 0 outside; else the distance to the border and EASE. */
  at(x: number, y: number): number {
    if (x <= this.minX || x >= this.maxX || y <= this.minY || y >= this.maxY) return 0;
    const column = (x - this.minX) * this.perUnit;
    const row = (y - this.minY) * this.perUnit;
    const c = column | 0;
    const r = row | 0;
    const cell = r * this.columns + c;
    const kind = this.cells[cell]!;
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

  /** x0, y0, x1, y1 of each edge. */
  edgeEnds(): Float64Array {
    const { edges } = this;
    const ends = new Float64Array((edges.length / EDGE) * 4);
    for (let e = 0, i = 0; e < edges.length; e += EDGE, i += 4) {
      ends[i] = edges[e]!;
      ends[i + 1] = edges[e + 1]!;
      ends[i + 2] = edges[e]! + edges[e + 2]! * edges[e + 4]!;
      ends[i + 3] = edges[e + 1]! + edges[e + 3]! * edges[e + 4]!;
    }
    return ends;
  }

  private exactDepth(x: number, y: number, cell: number): number {
    const distance = this.findNearest(x, y, this.nearEdges[this.cells[cell]! - BORDER] ?? this.nearEdgesOf(cell));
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
    const kind = this.cells[cell]!;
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
