import type { Ring } from '../ring.ts';
import { within } from './within.ts';

/** What a cell can be. */
export const OUTSIDE = 0;
export const INSIDE = 1;
export const BORDER = 2;

/** Squares over a region's box, row after row. */
export interface Grid {
  left: number;
  top: number;
  /** Cells for each unit of length. */
  perUnit: number;
  columns: number;
  rows: number;
}

/** Less than this, in cells, an edge may reach over without being noticed. */
const ROUNDING = 1e-5;

let steps = new Int8Array(2048);

/** Tells the cells inside a region from those outside, by how often the rings wind around their centres. */
export function markInside(
  cells: Int32Array,
  rings: readonly Ring[],
  { left, top, perUnit, columns, rows }: Grid,
): void {
  const wide = columns + 1;
  if (steps.length < rows * wide) steps = new Int8Array(rows * wide * 2);
  steps.fill(0, 0, rows * wide);
  for (const ring of rings) {
    // Neighbouring edges must agree to the last digit on where they meet, or a whole row comes out wrong.
    let x = (ring[ring.length - 2]! - left) * perUnit - 0.5;
    let y = (ring[ring.length - 1]! - top) * perUnit - 0.5;
    for (let i = 0; i < ring.length; i += 2) {
      const nextX = (ring[i]! - left) * perUnit - 0.5;
      const nextY = (ring[i + 1]! - top) * perUnit - 0.5;
      const last = Math.max(y, nextY);
      for (let row = Math.ceil(Math.min(y, nextY)); row < last; row++) {
        const column = Math.ceil(x + (nextX - x) * within((row - y) / (nextY - y), 1));
        steps[row * wide + within(column, columns)]! += nextY > y ? -1 : 1;
      }
      x = nextX;
      y = nextY;
    }
  }
  for (let row = 0; row < rows; row++) {
    let winding = 0;
    for (let column = 0; column < columns; column++) {
      winding += steps[row * wide + column]!;
      cells[row * columns + column] = winding === 0 ? OUTSIDE : INSIDE;
    }
  }
}

/** Marks the cells that the rings run through. */
export function markBorder(
  cells: Int32Array,
  rings: readonly Ring[],
  { left, top, perUnit, columns, rows }: Grid,
): void {
  for (const ring of rings) {
    let x = (ring[ring.length - 2]! - left) * perUnit;
    let y = (ring[ring.length - 1]! - top) * perUnit;
    for (let i = 0; i < ring.length; i += 2) {
      const nextX = (ring[i]! - left) * perUnit;
      const nextY = (ring[i + 1]! - top) * perUnit;
      const upper = Math.min(y, nextY);
      const lower = Math.max(y, nextY);
      // Of an almost level edge it isn't sure where it enters a row.
      const isLevel = lower - upper < ROUNDING;
      const lastRow = Math.min(rows - 1, Math.floor(lower + ROUNDING));
      for (let row = Math.max(0, Math.floor(upper - ROUNDING)); row <= lastRow; row++) {
        const from = isLevel ? x : x + (nextX - x) * within((Math.max(upper, row) - y) / (nextY - y), 1);
        const to = isLevel ? nextX : x + (nextX - x) * within((Math.min(lower, row + 1) - y) / (nextY - y), 1);
        const last = Math.min(columns - 1, Math.floor(Math.max(from, to) + ROUNDING));
        for (let column = Math.max(0, Math.floor(Math.min(from, to) - ROUNDING)); column <= last; column++) {
          cells[row * columns + column] = BORDER;
        }
      }
      x = nextX;
      y = nextY;
    }
  }
}
