import { closestLattices, type Lattice } from './lattices.ts';
import { FREE } from './RegionDepth.ts';
import type { SheetModel } from './SheetModel.ts';

const MOST_LATTICES = 40;
/** How many places of the lattice on the sheet are tried, across and down. */
const OFFSETS = 12;

/** Lays copies of one kind in the lattice that has most of them on the sheet. A few may overlap a little. */
export function layLattice(sheet: SheetModel, kind: number, quantity: number): void {
  const { layout, shapes } = sheet;
  let best: number[] = [];
  for (const lattice of closestLattices(shapes, kind, MOST_LATTICES)) {
    for (let along = 0; along < OFFSETS; along++) {
      for (let across = 0; across < OFFSETS; across++) {
        const places = placesOn(sheet, lattice, along / OFFSETS, across / OFFSETS);
        if (places.length > best.length) best = places;
      }
    }
  }
  layout.count = layout.fixed;
  for (let i = 0; i < Math.min(best.length, quantity * 3); i += 3) layout.add(best[i]!, best[i + 1]!, best[i + 2]!);
}

/** Shape, x and y of each copy that lies on the sheet when the lattice is moved by shares of its period and its height. */
function placesOn({ layout, shapes }: SheetModel, lattice: Lattice, along: number, across: number): number[] {
  const { axis, period, shift, rowHeight } = lattice;
  const { width, height } = layout.room;
  const [length, depth] = axis === 0 ? [width, height] : [height, width];
  const places: number[] = [];
  for (let row = -2; (row + across) * rowHeight < depth; row++) {
    const start = (along * period + (row + 2) * shift) % period;
    for (let pair = -2; start + pair * period < length; pair++) {
      for (let copy = 0; copy < 2; copy++) {
        const shape = lattice.shapes[copy]!;
        const a = start + pair * period + copy * lattice.along;
        const b = (row + across) * rowHeight + copy * lattice.across;
        const x = axis === 0 ? a : b;
        const y = axis === 0 ? b : a;
        if (x < 0 || y < 0 || x + shapes.width[shape]! > width || y + shapes.height[shape]! > height) continue;
        let isFree = true;
        for (let obstacle = 0; obstacle < layout.fixed && isFree; obstacle++) {
          isFree = shapes.depth(shape, x, y, obstacle, layout.x[obstacle]!, layout.y[obstacle]!) <= FREE;
        }
        if (isFree) places.push(shape, x, y);
      }
    }
  }
  return places;
}
