import { unite } from '../../app/shared/geometry/clipper.ts';
import { type Path, signedArea } from '../../app/shared/geometry/path.ts';
import type { Bounds } from '../../app/shared/geometry/polygon.ts';
import { traceOutlines, VISIBLE } from './traceOutlines.ts';

/** So many pieces can be joined exactly (see partOutline.ts); the letters of a text would take minutes. */
const FEW = 30;

/**
 * Closes the gaps between the pieces of a picture, those of up to twice the `reach` first and wider ones as long as
 * there are many pieces. Other space between them stays free.
 */
export function closeGaps(pieces: Path[], reach: number): Path[] {
  const bounds = boundsOf(pieces);
  let closed = pieces;
  for (let gap = reach; closed.length > FEW && gap < bounds.width + bounds.height; gap *= 2) {
    closed = unite(bridge(pieces, gap, bounds)).filter((path) => signedArea(path) > 0);
  }
  return closed;
}

const MOST_CELLS = 300_000;

/**
 * Grows the pieces by `reach` and shrinks them again, on a grid: there it takes as long for a text as for two squares.
 * The grid only bridges the gaps; where the pieces themselves are the border, they stay as exact as they were.
 */
function bridge(pieces: readonly Path[], reach: number, { minX, minY, width, height }: Bounds): Path[] {
  const [fullWidth, fullHeight] = [width + 2 * reach, height + 2 * reach];
  const cell = Math.max(Math.min(reach / 10, (width + height) / 500), Math.sqrt((fullWidth * fullHeight) / MOST_CELLS));
  const grid = {
    // One cell more on each side, and the frame that tracing asks for.
    columns: Math.ceil(fullWidth / cell) + 4,
    rows: Math.ceil(fullHeight / cell) + 4,
    cell,
    left: minX - reach - 2 * cell,
    top: minY - reach - 2 * cell,
  };
  const isOutside = Uint8Array.from(distances(drawn(pieces, grid), grid), (distance) =>
    Number(distance * cell > reach),
  );
  const inward = distances(isOutside, grid);
  // So that the border, where the distance is the reach, lies where tracing looks for it.
  const levels = Uint8Array.from(inward, (distance) =>
    Math.max(0, Math.min(255, VISIBLE * (1 + distance - reach / cell))),
  );
  const bridges = traceOutlines(levels, grid.columns - 2, grid.rows - 2)
    .filter((ring) => signedArea(ring) > 0)
    .map((ring) => ring.map((at, index) => Math.round((at + 1) * cell + (index % 2 ? grid.top : grid.left))));
  const reachesOut = (piece: Path) => {
    for (let at = 0; at < piece.length; at += 2) if (levels[cellAt(piece, at, grid)]! < 6 * VISIBLE) return true;
    return false;
  };
  return [...bridges, ...pieces.filter(reachesOut)];
}

function boundsOf(paths: readonly Path[]): Bounds {
  let [minX, minY, maxX, maxY] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const path of paths) {
    for (let at = 0; at < path.length; at += 2) {
      minX = Math.min(minX, path[at]!);
      maxX = Math.max(maxX, path[at]!);
      minY = Math.min(minY, path[at + 1]!);
      maxY = Math.max(maxY, path[at + 1]!);
    }
  }
  return { minX, minY, maxX, maxY, width: maxX - minX, height: maxY - minY };
}

interface Grid {
  columns: number;
  rows: number;
  cell: number;
  left: number;
  top: number;
}

const cellAt = (path: Path, at: number, { columns, cell, left, top }: Grid) =>
  Math.floor((path[at + 1]! - top) / cell) * columns + Math.floor((path[at]! - left) / cell);

/** 1 in the cells that a piece covers or its border touches. */
function drawn(pieces: readonly Path[], grid: Grid): Uint8Array {
  const { columns, rows, cell, left, top } = grid;
  const cells = new Uint8Array(columns * rows);
  /** How much the count of pieces around a cell differs from that of its left neighbour. */
  const changes = new Int16Array(columns * rows);
  for (const piece of pieces) {
    let x = (piece.at(-2)! - left) / cell;
    let y = (piece.at(-1)! - top) / cell;
    for (let at = 0; at < piece.length; at += 2) {
      const [fromX, fromY] = [x, y];
      x = (piece[at]! - left) / cell;
      y = (piece[at + 1]! - top) / cell;
      const steps = Math.ceil(2 * Math.max(Math.abs(x - fromX), Math.abs(y - fromY), 0.5));
      for (let step = 1; step <= steps; step++) {
        const share = step / steps;
        cells[Math.floor(fromY + share * (y - fromY)) * columns + Math.floor(fromX + share * (x - fromX))] = 1;
      }
      // The rows whose middle the edge crosses.
      const down = y > fromY ? 1 : -1;
      const last = Math.ceil(Math.max(y, fromY) - 0.5);
      for (let row = Math.ceil(Math.min(y, fromY) - 0.5); row < last; row++) {
        const crossing = fromX + ((row + 0.5 - fromY) / (y - fromY)) * (x - fromX);
        changes[row * columns + Math.ceil(crossing - 0.5)]! += down;
      }
    }
  }
  for (let at = 0, around = 0; at < cells.length; at++) {
    around += changes[at]!;
    if (around) cells[at] = 1;
  }
  return cells;
}

/**
 * How far each cell lies from the nearest marked one, in cells. Along each column first; along the rows, the squares of
 * these distances are parabolas, and the lowest one at each place counts (Felzenszwalb and Huttenlocher's method).
 */
function distances(marked: Uint8Array, { columns, rows }: Grid): Float32Array {
  const result = new Float32Array(marked.length);
  const far = columns + rows;
  for (let column = 0; column < columns; column++) {
    let since = far;
    for (let at = column; at < marked.length; at += columns) {
      since = marked[at] ? 0 : since + 1;
      result[at] = since;
    }
    since = far;
    for (let at = marked.length - columns + column; at >= 0; at -= columns) {
      since = marked[at] ? 0 : since + 1;
      if (since < result[at]!) result[at] = since;
    }
  }
  const heights = new Float64Array(columns);
  const lowest = new Int32Array(columns);
  const from = new Float64Array(columns + 1);
  for (let row = 0; row < rows; row++) {
    const start = row * columns;
    for (let column = 0; column < columns; column++) heights[column] = result[start + column]! ** 2;
    let last = 0;
    lowest[0] = 0;
    from[0] = Number.NEGATIVE_INFINITY;
    for (let column = 1; column < columns; column++) {
      let crossing: number;
      do {
        const other = lowest[last]!;
        crossing = (heights[column]! + column ** 2 - heights[other]! - other ** 2) / (2 * (column - other));
      } while (crossing <= from[last]! && --last >= 0);
      lowest[++last] = column;
      from[last] = crossing;
    }
    from[last + 1] = Number.POSITIVE_INFINITY;
    for (let column = 0, at = 0; column < columns; column++) {
      while (from[at + 1]! < column) at++;
      result[start + column] = Math.sqrt((column - lowest[at]!) ** 2 + heights[lowest[at]!]!);
    }
  }
  return result;
}
