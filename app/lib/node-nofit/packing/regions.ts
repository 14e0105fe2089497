import { boxOf, type Ring } from '../ring.ts';
import { BORDER, INSIDE, markBorder, markInside, OUTSIDE } from './regionCells.ts';
import type { TableMemory } from './TableMemory.ts';
import { within } from './within.ts';

// How deep a position lies in a region, that is how long the shortest way out is. In the grid's cells on
// the border this is exact; further inside it is interpolated between the corners of a cell.
//
// A region is a table, and known by its place in the memory. Corners are measured and edges listed when they are first
// needed, by whichever thread needs them; two that do so at once write the same.

/** Whoever comes this close to a region counts as inside: a position found free then stays free when it is rounded. */
export const EASE = 1e-4;
/** No overlap: what comes deeper than this may truly touch the region. */
export const FREE = 0.9 * EASE;

/** A table begins with its grid, and with where all else stands that belongs to it. */
const LEFT = 0;
const TOP = 1;
const RIGHT = 2;
const BOTTOM = 3;
const PER_UNIT = 4;
const COLUMNS = 5;
const CELLS = 6;
const CORNERS = 7;
const BLOCKS = 8;
const ALL_EDGES = 9;
/** The turn between its two kinds of shapes, and the next region of these. */
const TURN = 10;
const NEXT = 11;
const HEADER = 12;

/**
 * Numbers kept for an edge: where it starts, its direction and its length. Before the first edge of a ring its last one
 * stands once more, and its first one after the last.
 */
const EDGE = 5;
/** Cells along the region's longer side, and along a block of them. */
const CELLS_ALONG = 32;
const BLOCK = 8;
/** Of a square with sides of 1, and a little for rounding. */
const DIAGONAL = Math.SQRT2 * 1.001;

let distances = new Float64Array(1024);
/** Beside the answer of `distanceInside`: the nearest place on the border, and the direction of its edge. */
const nearest = new Float64Array(4);

/** The region that some thread has published for two kinds of shapes and the turn between them; 0 if there is none. */
export function findRegion({ ints, directory }: TableMemory, kinds: number, turn: number): number {
  let region = directory[kinds]!;
  while (region !== 0 && ints[region + TURN] !== wholeTurn(turn)) region = ints[region + NEXT]!;
  return region;
}

export function publishRegion(memory: TableMemory, region: number, kinds: number, turn: number): void {
  const { ints, directory } = memory;
  ints[region + TURN] = wholeTurn(turn);
  let next = Atomics.load(directory, kinds);
  for (let before = -1; before !== next; ) {
    before = next;
    ints[region + NEXT] = next;
    next = Atomics.compareExchange(directory, kinds, next, region);
  }
}

/** Turns are as many millionths of a degree. */
function wholeTurn(turn: number): number {
  return Math.round(turn * 1e6);
}

/** Outer rings have positive area, holes negative. Answers 0 when there is no room for another region. */
export function newRegion(memory: TableMemory, rings: readonly Ring[]): number {
  const { numbers, ints } = memory;
  const boxes = rings.length > 0 ? rings.map(boxOf) : [{ minX: 0, minY: 0, maxX: 0, maxY: 0 }];
  const left = Math.fround(Math.min(...boxes.map(({ minX }) => minX)));
  const top = Math.fround(Math.min(...boxes.map(({ minY }) => minY)));
  const right = Math.fround(Math.max(...boxes.map(({ maxX }) => maxX)));
  const bottom = Math.fround(Math.max(...boxes.map(({ maxY }) => maxY)));
  const perUnit = Math.fround(CELLS_ALONG / Math.max(right - left, bottom - top, 1e-9));
  const columns = Math.floor((right - left) * perUnit) + 1;
  const rows = Math.floor((bottom - top) * perUnit) + 1;
  const edges = rings.reduce((sum, ring) => sum + ring.length / 2, 0);

  const cells = HEADER;
  const corners = cells + columns * rows;
  const blocks = corners + (columns + 1) * (rows + 1);
  const allEdges = blocks + Math.ceil(columns / BLOCK) * Math.ceil(rows / BLOCK);
  const firstEdge = allEdges + 1 + edges;
  const region = memory.take(firstEdge + (edges + 2 * rings.length) * EDGE);
  if (region === 0) return 0;
  numbers.set([left, top, right, bottom, perUnit], region);
  ints.set([columns, region + cells, region + corners, region + blocks, region + allEdges], region + COLUMNS);
  const grid = { left, top, perUnit, columns, rows };
  const ownCells = ints.subarray(region + cells, region + corners);
  markInside(ownCells, rings, grid);
  markBorder(ownCells, rings, grid);
  let listed = region + allEdges;
  let e = region + firstEdge;
  ints[listed] = edges;
  for (const ring of rings) {
    const last = ring.length - 2;
    writeEdge(numbers, e, ring, last);
    for (let i = 0; i <= last; i += 2) {
      e += EDGE;
      writeEdge(numbers, e, ring, i);
      ints[++listed] = e;
    }
    writeEdge(numbers, e + EDGE, ring, 0);
    e += 2 * EDGE;
  }
  return region;
}

function writeEdge(numbers: Float32Array, e: number, ring: Ring, i: number): void {
  const next = i + 2 < ring.length ? i + 2 : 0;
  const dx = ring[next]! - ring[i]!;
  const dy = ring[next + 1]! - ring[i + 1]!;
  const length = Math.sqrt(dx * dx + dy * dy);
  numbers[e] = ring[i]!;
  numbers[e + 1] = ring[i + 1]!;
  numbers[e + 2] = length && dx / length;
  numbers[e + 3] = length && dy / length;
  numbers[e + 4] = length;
}

/** 0 outside; else the distance to the border and EASE. */
export function depthIn(memory: TableMemory, region: number, x: number, y: number): number {
  const { numbers, ints } = memory;
  const left = numbers[region + LEFT]!;
  const top = numbers[region + TOP]!;
  if (x <= left || x >= numbers[region + RIGHT]! || y <= top || y >= numbers[region + BOTTOM]!) return 0;
  const perUnit = numbers[region + PER_UNIT]!;
  const column = (x - left) * perUnit;
  const row = (y - top) * perUnit;
  const c = column | 0;
  const r = row | 0;
  const columns = ints[region + COLUMNS]!;
  const cell = ints[region + CELLS]! + r * columns + c;
  const kind = ints[cell]!;
  if (kind === OUTSIDE) return 0;
  if (kind !== INSIDE) {
    const edges = kind === BORDER ? edgesOfCell(memory, region, c, r) : kind;
    return Math.max(0, EASE + distanceInside(memory, edges, x, y));
  }
  const corner = ints[region + CORNERS]! + r * (columns + 1) + c;
  const below = corner + columns + 1;
  const upperLeft = numbers[corner] || measureCorner(memory, region, c, r, corner);
  const upperRight = numbers[corner + 1] || measureCorner(memory, region, c, r, corner + 1);
  const lowerLeft = numbers[below] || measureCorner(memory, region, c, r, below);
  const lowerRight = numbers[below + 1] || measureCorner(memory, region, c, r, below + 1);
  const right = column - c;
  const upper = upperLeft + (upperRight - upperLeft) * right;
  const lower = lowerLeft + (lowerRight - lowerLeft) * right;
  return EASE + upper + (lower - upper) * (row - r);
}

/** The exact depth of a position, and in `way` the shortest way out. */
export function wayOutOf(memory: TableMemory, region: number, x: number, y: number, way: Float64Array): number {
  const list = edgesNear(memory, region, x, y);
  if (list === 0) return 0;
  const distance = distanceInside(memory, list, x, y);
  const depth = EASE + distance;
  if (depth <= 0) return 0;
  if (Math.abs(distance) > 1e-7) {
    const share = depth / distance;
    way[0] = (nearest[0]! - x) * share;
    way[1] = (nearest[1]! - y) * share;
  } else {
    // On the border itself: straight away from its edge.
    way[0] = nearest[3]! * depth;
    way[1] = -nearest[2]! * depth;
  }
  return depth;
}

/** x0, y0, x1, y1 of each edge. */
export function edgeEndsOf({ numbers, ints }: TableMemory, region: number): Float64Array {
  const list = ints[region + ALL_EDGES]!;
  const ends = new Float64Array(ints[list]! * 4);
  for (let i = 0; i < ends.length; i += 4) {
    const e = ints[list + 1 + i / 4]!;
    ends[i] = numbers[e]!;
    ends[i + 1] = numbers[e + 1]!;
    ends[i + 2] = numbers[e]! + numbers[e + 2]! * numbers[e + 4]!;
    ends[i + 3] = numbers[e + 1]! + numbers[e + 3]! * numbers[e + 4]!;
  }
  return ends;
}

/** The distance to the nearest of the listed edges; below 0 outside. */
function distanceInside({ numbers, ints }: TableMemory, list: number, x: number, y: number): number {
  let least = Infinity;
  let edge = 0;
  let place = 0;
  for (let i = list + 1, end = i + ints[list]!; i < end; i++) {
    const e = ints[i]!;
    const dx = x - numbers[e]!;
    const dy = y - numbers[e + 1]!;
    const ux = numbers[e + 2]!;
    const uy = numbers[e + 3]!;
    const along = dx * ux + dy * uy;
    const t = within(along, numbers[e + 4]!);
    const awayX = dx - t * ux;
    const awayY = dy - t * uy;
    const distance = awayX * awayX + awayY * awayY;
    if (distance >= least) continue;
    least = distance;
    edge = e;
    place = along;
    nearest[0] = x - awayX;
    nearest[1] = y - awayY;
  }
  const ux = numbers[edge + 2]!;
  const uy = numbers[edge + 3]!;
  nearest[2] = ux;
  nearest[3] = uy;
  // The region lies on the left of its edges, and at a corner on the side to which both its edges face.
  const other = place <= 0 ? edge - EDGE : place >= numbers[edge + 4]! ? edge + EDGE : 0;
  const isInside =
    other === 0
      ? (y - numbers[edge + 1]!) * ux > (x - numbers[edge]!) * uy
      : (y - nearest[1]!) * (ux + numbers[other + 2]!) > (x - nearest[0]!) * (uy + numbers[other + 3]!);
  return isInside ? Math.sqrt(least) : -Math.sqrt(least);
}

/** The list of edges that has the nearest one to a position, or 0 outside. */
function edgesNear(memory: TableMemory, region: number, x: number, y: number): number {
  const { numbers, ints } = memory;
  const left = numbers[region + LEFT]!;
  const top = numbers[region + TOP]!;
  if (x <= left || x >= numbers[region + RIGHT]! || y <= top || y >= numbers[region + BOTTOM]!) return 0;
  const perUnit = numbers[region + PER_UNIT]!;
  const column = ((x - left) * perUnit) | 0;
  const row = ((y - top) * perUnit) | 0;
  const kind = ints[ints[region + CELLS]! + row * ints[region + COLUMNS]! + column]!;
  if (kind === OUTSIDE) return 0;
  if (kind === INSIDE) return edgesOfBlock(memory, region, column, row);
  return kind === BORDER ? edgesOfCell(memory, region, column, row) : kind;
}

function measureCorner(memory: TableMemory, region: number, column: number, row: number, corner: number): number {
  const { numbers, ints } = memory;
  const wide = ints[region + COLUMNS]! + 1;
  const index = corner - ints[region + CORNERS]!;
  const x = numbers[region + LEFT]! + (index % wide) / numbers[region + PER_UNIT]!;
  const y = numbers[region + TOP]! + Math.floor(index / wide) / numbers[region + PER_UNIT]!;
  numbers[corner] = Math.abs(distanceInside(memory, edgesOfBlock(memory, region, column, row), x, y));
  return numbers[corner]!;
}

function edgesOfCell(memory: TableMemory, region: number, column: number, row: number): number {
  const { ints } = memory;
  const cell = ints[region + CELLS]! + row * ints[region + COLUMNS]! + column;
  const list = listNear(memory, region, edgesOfBlock(memory, region, column, row), column, row, 1);
  // Only then do other threads see the list when all of it is written.
  Atomics.store(ints, cell, list);
  return list;
}

/** Cells and corners find theirs among the edges of their block, which are much fewer than all. */
function edgesOfBlock(memory: TableMemory, region: number, column: number, row: number): number {
  const { ints } = memory;
  const across = Math.floor(column / BLOCK);
  const down = Math.floor(row / BLOCK);
  const block = ints[region + BLOCKS]! + down * Math.ceil(ints[region + COLUMNS]! / BLOCK) + across;
  const known = ints[block]!;
  if (known !== 0) return known;
  const list = listNear(memory, region, ints[region + ALL_EDGES]!, across * BLOCK, down * BLOCK, BLOCK);
  Atomics.store(ints, block, list);
  return list;
}

/** Of some listed edges, those that can be the nearest to a place in the square of so many cells at a column and row. */
function listNear(
  memory: TableMemory,
  region: number,
  from: number,
  column: number,
  row: number,
  cells: number,
): number {
  const { numbers, ints } = memory;
  const perUnit = numbers[region + PER_UNIT]!;
  const x = numbers[region + LEFT]! + (column + cells / 2) / perUnit;
  const y = numbers[region + TOP]! + (row + cells / 2) / perUnit;
  const count = ints[from]!;
  if (distances.length < count) distances = new Float64Array(count * 2);
  let least = Infinity;
  for (let i = 0; i < count; i++) {
    const e = ints[from + 1 + i]!;
    const dx = x - numbers[e]!;
    const dy = y - numbers[e + 1]!;
    const t = within(dx * numbers[e + 2]! + dy * numbers[e + 3]!, numbers[e + 4]!);
    const awayX = dx - t * numbers[e + 2]!;
    const awayY = dy - t * numbers[e + 3]!;
    const distance = Math.sqrt(awayX * awayX + awayY * awayY);
    distances[i] = distance;
    if (distance < least) least = distance;
  }
  const limit = least + (cells * DIAGONAL) / perUnit;
  let near = 0;
  for (let i = 0; i < count; i++) if (distances[i]! <= limit) near++;
  const list = memory.take(1 + near);
  // Without room for a list the longer one does as well, only more slowly.
  if (list === 0) return from;
  ints[list] = near;
  for (let i = 0, at = list + 1; i < count; i++) if (distances[i]! <= limit) ints[at++] = ints[from + 1 + i]!;
  return list;
}
