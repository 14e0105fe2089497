import type { Box } from '../../shared/geometry/polygon.ts';

/** Finds what lies near a box without looking at everything on the sheet. */
export class SpatialGrid<Item> {
  readonly #cells = new Map<number, Set<Item>>();

  constructor(private readonly cellSize: number) {}

  add(item: Item, box: Box): void {
    for (const key of this.#keys(box)) {
      const cell = this.#cells.get(key);
      if (cell) cell.add(item);
      else this.#cells.set(key, new Set([item]));
    }
  }

  remove(item: Item, box: Box): void {
    for (const key of this.#keys(box)) this.#cells.get(key)?.delete(item);
  }

  /** Everything filed in the cells that the box, grown by `margin`, touches. */
  near(box: Box, margin = 0): Set<Item> {
    const found = new Set<Item>();
    const grown = {
      minX: box.minX - margin,
      minY: box.minY - margin,
      maxX: box.maxX + margin,
      maxY: box.maxY + margin,
    };
    for (const key of this.#keys(grown)) {
      for (const item of this.#cells.get(key) ?? []) found.add(item);
    }
    return found;
  }

  #keys({ minX, minY, maxX, maxY }: Box): number[] {
    const keys: number[] = [];
    const lastColumn = Math.floor(maxX / this.cellSize);
    const lastRow = Math.floor(maxY / this.cellSize);
    for (let column = Math.floor(minX / this.cellSize); column <= lastColumn; column++) {
      for (let row = Math.floor(minY / this.cellSize); row <= lastRow; row++) keys.push(column * ROWS + row);
    }
    return keys;
  }
}

/** More rows than any sheet has, so that every cell has a key of its own. */
const ROWS = 1_000_003;
