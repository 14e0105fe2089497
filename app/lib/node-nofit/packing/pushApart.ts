import type { Layout } from './Layout.ts';
import { FREE } from './regions.ts';
import { within } from './within.ts';

const ROUNDS = 200;
/** After so many rounds the overlaps must have shrunk by a fifth. */
const CHECK = 40;
/** Each of two copies gives way a little further than half the depth. */
const SHARE = 0.55;

/** Pushes overlapping copies out of each other, both at once; answers whether none overlaps any more. */
export function pushApart(layout: Layout): boolean {
  const { shapes, room, shape, x, y, fixed } = layout;
  const { width, height, way } = shapes;
  const near = neighbours(layout);
  /** Of each copy: the last round in which it was pushed. */
  const pushed = new Int32Array(layout.count).fill(-1);
  let before = Infinity;
  for (let round = 0; round < ROUNDS; round++) {
    let sum = 0;
    for (let k = 0; k < near.length; k += 2) {
      const i = near[k]!;
      const j = near[k + 1]!;
      // Two that were free of each other and haven't moved still are.
      if (pushed[i]! < round - 1 && pushed[j]! < round - 1) continue;
      const s = shape[i]!;
      const t = shape[j]!;
      const depth = shapes.wayOut(s, t, x[i]! - x[j]!, y[i]! - y[j]!);
      if (depth === 0) continue;
      if (depth > FREE) sum += depth;
      pushed[i] = round;
      pushed[j] = round;
      const shareI = j < fixed ? 1 : i < fixed ? 0 : SHARE;
      const shareJ = i < fixed ? 1 : j < fixed ? 0 : SHARE;
      x[i] = within(x[i]! + way[0]! * shareI, room.width - width[s]!);
      y[i] = within(y[i]! + way[1]! * shareI, room.height - height[s]!);
      x[j] = within(x[j]! - way[0]! * shareJ, room.width - width[t]!);
      y[j] = within(y[j]! - way[1]! * shareJ, room.height - height[t]!);
    }
    if (sum === 0) return layout.measure() === 0;
    if (round % CHECK !== 0) continue;
    if (sum > before * 0.8) return false;
    before = sum;
  }
  return false;
}

/** Pairs of copies that can meet when they move a little, the one with the lower shape first. */
function neighbours({ count, fixed, shapes, shape, x, y, room, gap }: Layout): number[] {
  const { width, height } = shapes;
  const reach = gap + room.height * 0.02;
  const pairs: number[] = [];
  for (let i = 0; i < count; i++) {
    const s = shape[i]!;
    for (let j = Math.max(fixed, i + 1); j < count; j++) {
      const t = shape[j]!;
      if (x[i]! > x[j]! + width[t]! + reach || x[j]! > x[i]! + width[s]! + reach) continue;
      if (y[i]! > y[j]! + height[t]! + reach || y[j]! > y[i]! + height[s]! + reach) continue;
      if (s <= t) pairs.push(i, j);
      else pairs.push(j, i);
    }
  }
  return pairs;
}
