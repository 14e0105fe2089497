import { ShiftedGroup } from '../../lib/node-nofit/index.ts';
import { translatePolygon } from '../../shared/geometry/polygon.ts';
import { outlinesOf, type Remnant } from './Remnant.ts';
import { inSameRow } from './rows.ts';
import { mayStand } from './shiftChecks.ts';

export const LEAST_LIFT = 1;
const MAX_GROUP = 30;
/** Further copies in a row that brought the group no higher, before it stops growing. */
const MAX_STALL = 3;
const EXTEND_MIN_GAIN = 0.5;
const COARSE = 0.5;
const FINE = 0.1;
/** A neighbour's upper edge is this close; a row that was lifted already is no longer near. */
const BAND = 1;

export interface GroupLift {
  members: number[];
  /** Sideways, positive to the right. */
  dx: number;
  /** Upward. */
  dy: number;
}

/**
 * How far a copy can rise together with those that follow it in its row: interlocked neighbours, which hold one
 * another down, can do so only as one.
 */
export function highestGroupLift(
  remnant: Remnant,
  lead: number,
  lifted: ReadonlySet<number>,
  isTimeLeft: () => boolean,
): GroupLift | null {
  const { placed, binPolygon, binBounds, padding } = remnant;
  const { width, minY } = placed[lead]!.bounds;
  const maxDx = 0.5 * width;
  const maxDy = minY - (binBounds.minY + padding);
  const nextAfter = (index: number) => findRightRowNeighbor(remnant, index, lifted, 0.5 * width);
  const second = nextAfter(lead);
  if (second < 0 || maxDy < LEAST_LIFT) return null;

  const members = [lead, second];
  const group = new ShiftedGroup({ bin: binPolygon, placed: outlinesOf(placed), padding, minDx: -maxDx, maxDx });
  for (const member of members) group.add(member);
  let best = liftOf(remnant, members, group, maxDx, maxDy);
  for (let stall = 0; members.length < MAX_GROUP && stall <= MAX_STALL && isTimeLeft(); ) {
    const next = nextAfter(members.at(-1)!);
    if (next < 0 || members.includes(next)) break;
    members.push(next);
    group.add(next);
    const lift = liftOf(remnant, members, group, maxDx, maxDy);
    if (lift && (!best || lift.dy >= best.dy + EXTEND_MIN_GAIN)) {
      best = lift;
      stall = 0;
    } else {
      stall++;
    }
  }
  return best;
}

/** The highest place for the whole group, and the least to the side. It may lie beyond what is in the way. */
function liftOf(
  remnant: Remnant,
  members: readonly number[],
  group: ShiftedGroup,
  maxDx: number,
  maxDy: number,
): GroupLift | null {
  const others = remnant.placed.filter((_, index) => !members.includes(index));
  const fits = (dx: number, dy: number) =>
    group.mayFit(dx, -dy) &&
    members.every((index) => {
      const outline = translatePolygon(remnant.placed[index]!.outline, dx, -dy);
      return mayStand(remnant, outline, others, remnant.padding);
    });
  const sidesteps = [0];
  for (let step = COARSE; step <= maxDx + 1e-9; step += COARSE) sidesteps.push(step, -step);

  for (let dy = Math.floor(maxDy / COARSE) * COARSE; dy >= LEAST_LIFT; dy -= COARSE) {
    const dx = sidesteps.find((sidestep) => fits(sidestep, dy));
    if (dx === undefined) continue;
    let highest = dy;
    while (highest + FINE <= maxDy + 1e-9 && fits(dx, highest + FINE)) highest += FINE;
    return { members: [...members], dx, dy: highest };
  }
  return null;
}

/** The copy that adjoins another on its right in the same row, or -1. Interlocked ones reach into each other. */
function findRightRowNeighbor(
  { placed, padding }: Remnant,
  index: number,
  lifted: ReadonlySet<number>,
  interlockTolerance: number,
): number {
  const box = placed[index]!.bounds;
  let nearest = -1;
  for (const [other, { bounds }] of placed.entries()) {
    if (other === index || lifted.has(other) || Math.abs(bounds.minY - box.minY) > BAND) continue;
    const adjoins = bounds.minX > box.minX + 0.1 && bounds.minX <= box.maxX + padding + interlockTolerance;
    if (!adjoins || !inSameRow(box, bounds)) continue;
    if (nearest < 0 || bounds.minX < placed[nearest]!.bounds.minX) nearest = other;
  }
  return nearest;
}
