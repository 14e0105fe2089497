import { closestLattices, type Lattice } from './lattices.ts';
import type { SheetModel } from './SheetModel.ts';

const MOST_LATTICES = 40;
/** How many places of the lattice on the sheet are tried, along its rows and across. */
const OFFSETS = 12;

interface Place {
  shape: number;
  x: number;
  y: number;
  /** The right edge of the copy there. */
  right: number;
}

/**
 * Lays copies of one kind beside what lies on the sheet, in the lattice with room for most of them. They fill it from the
 * left, so that the next kind finds its room in one piece.
 */
export function layLattice(sheet: SheetModel, kind: number, quantity: number): void {
  const { layout, shapes } = sheet;
  layout.weight.fill(1);
  let best: Place[] = [];
  for (const lattice of closestLattices(shapes, kind, MOST_LATTICES)) {
    for (let along = 0; along < OFFSETS; along++) {
      for (let across = 0; across < OFFSETS; across++) {
        const all = freePlaces(sheet, lattice, along / OFFSETS, across / OFFSETS);
        const places = all.length > quantity ? all.sort((a, b) => a.right - b.right).slice(0, quantity) : all;
        const isBetter =
          places.length > best.length ||
          (places.length === best.length && all.length > quantity && places.at(-1)!.right < best.at(-1)!.right);
        if (isBetter) best = places;
      }
    }
  }
  for (const { shape, x, y } of best) layout.add(shape, x, y);
}

/** When the lattice is moved by shares of its period and its height. */
function freePlaces({ layout, shapes }: SheetModel, lattice: Lattice, along: number, across: number): Place[] {
  const { axis, period, shift, rowHeight } = lattice;
  const { width, height } = layout.room;
  const [length, depth] = axis === 0 ? [width, height] : [height, width];
  const places: Place[] = [];
  for (let row = -2; (row + across) * rowHeight < depth; row++) {
    const start = (along * period + (row + 2) * shift) % period;
    for (let pair = -2; start + pair * period < length; pair++) {
      for (let copy = 0; copy < 2; copy++) {
        const shape = lattice.shapes[copy]!;
        const a = start + pair * period + copy * lattice.along;
        const b = (row + across) * rowHeight + copy * lattice.across;
        const x = axis === 0 ? a : b;
        const y = axis === 0 ? b : a;
        const right = x + shapes.width[shape]!;
        if (x < 0 || y < 0 || right > width || y + shapes.height[shape]! > height) continue;
        if (layout.overlap(layout.count, shape, x, y, Infinity) === 0) places.push({ shape, x, y, right });
      }
    }
  }
  return places;
}
