import { EASE } from './regions.ts';
import type { TurnedShapes } from './TurnedShapes.ts';

/** 0: x, 1: y. */
type Axis = 0 | 1;

/** Rows along an axis in which two turns of a part take turns, each row as close to the one before as it can be. */
export interface Lattice {
  axis: Axis;
  shapes: [number, number];
  /** From the first copy of a pair to the second. */
  along: number;
  across: number;
  /** From a pair to the next, and from a row to the next. */
  period: number;
  shift: number;
  rowHeight: number;
}

/** How many places of the second copy beside the first are tried, to each side, and how many shifts from row to row. */
const LEVELS = 24;
const SHIFTS = 24;

/**
 * The closest lattices that copies of one kind can form: the best of any two turns along each axis, and then the others.
 * Rectangles have very many that are equally close, and may fit the sheet in one turn only. With rounded corners,
 * shifted rows are closer, but only straight ones fill a sheet exactly.
 */
export function closestLattices(shapes: TurnedShapes, kind: number, most: number): Lattice[] {
  const best: Lattice[] = [];
  const others: Lattice[] = [];
  for (let one = shapes.first[kind]!; one < shapes.end[kind]!; one++) {
    for (let other = one; other < shapes.end[kind]!; other++) {
      for (const axis of [0, 1] as const) {
        const [first, ...rest] = latticesOf(shapes, [one, other], axis).sort(byCloseness);
        const straight = one === other && latticeOf(shapes, [one, one], axis, 0, 1);
        if (first) best.push(first);
        if (straight) best.push(straight);
        others.push(...rest);
      }
    }
  }
  return [...best.sort(byCloseness), ...others.sort(byCloseness)].slice(0, most);
}

/** Of equally close ones, straight rows lose the least room along the sheet's edges. */
function byCloseness(a: Lattice, b: Lattice): number {
  const areaOf = ({ period, rowHeight }: Lattice) => Math.round(period * rowHeight * 100);
  return areaOf(a) - areaOf(b) || Math.abs(a.across) - Math.abs(b.across);
}

function latticesOf(shapes: TurnedShapes, pair: [number, number], axis: Axis): Lattice[] {
  const sizes = axis === 0 ? shapes.height : shapes.width;
  const furthest = Math.max(sizes[pair[0]]!, sizes[pair[1]]!);
  const found: Lattice[] = [];
  for (let level = -LEVELS; level <= LEVELS; level++) {
    const lattice = latticeOf(shapes, pair, axis, (level / LEVELS) * furthest);
    if (lattice) found.push(lattice);
  }
  return found;
}

function latticeOf(
  shapes: TurnedShapes,
  pair: [number, number],
  axis: Axis,
  across: number,
  shifts = SHIFTS,
): Lattice | null {
  const [one, other] = pair;
  const along = reach(shapes, other, one, axis, across);
  const back = reach(shapes, one, other, axis, -across);
  // At the ends of the range the two copies may no longer be side by side.
  if (!Number.isFinite(along + back)) return null;
  const period = Math.max(along + back, reach(shapes, one, one, axis, 0), reach(shapes, other, other, axis, 0));
  const row = { axis, shapes: pair, along, across, period };
  let shift = 0;
  let rowHeight = Infinity;
  for (let step = 0; step < shifts; step++) {
    const tried = (step / shifts) * period;
    const height = heightOf(shapes, row, tried, rowHeight);
    if (height >= rowHeight) continue;
    rowHeight = height;
    shift = tried;
  }
  const area = 2 * shapes.area[shapes.kindOf[one]!]!;
  return period * rowHeight > area ? { ...row, shift, rowHeight } : null;
}

/** How far the next row must stay off when it is shifted; gives up as soon as it is not below `most`. */
function heightOf(
  shapes: TurnedShapes,
  row: Omit<Lattice, 'shift' | 'rowHeight'>,
  shift: number,
  most: number,
): number {
  const { axis, along, across, period } = row;
  const sizes = axis === 0 ? shapes.width : shapes.height;
  // The gap is less than a period.
  const furthest = Math.max(sizes[row.shapes[0]]!, sizes[row.shapes[1]]!) + period;
  let height = 0;
  for (let next = 0; next < 2; next++) {
    for (let before = 0; before < 2; before++) {
      const start = shift + (next - before) * along;
      const first = start + Math.ceil((-furthest - start) / period) * period;
      for (let apart = first; apart <= furthest && height < most; apart += period) {
        const needed = reach(shapes, row.shapes[next]!, row.shapes[before]!, axis === 0 ? 1 : 0, apart);
        height = Math.max(height, needed - (next - before) * across);
      }
    }
  }
  return height;
}

/** How far along an axis a shape must stand from another to be past it, when it stands so far across. */
function reach(shapes: TurnedShapes, shape: number, other: number, axis: Axis, across: number): number {
  const border = shapes.border(shape, other);
  let most = -Infinity;
  for (let e = 0; e < border.length; e += 4) {
    const from = border[e + 1 - axis]! - across;
    const to = border[e + 3 - axis]! - across;
    if (Math.min(from, to) > EASE || Math.max(from, to) < -EASE) continue;
    const share = Math.max(0, Math.min(1, from / (from - to || 1)));
    most = Math.max(most, border[e + axis]! + share * (border[e + 2 + axis]! - border[e + axis]!));
  }
  return most + 2 * EASE;
}
