import { ShiftedGroup } from '../../lib/node-nofit/index.ts';
import { messageOf } from '../../shared/errors.ts';
import { type Bounds, translatePolygon } from '../../shared/geometry/polygon.ts';
import { GAP_EPS } from './gapChecks.ts';
import { moved, type PlacedCopy } from './PlacedCopy.ts';
import { othersThan, outlinesOf, type Remnant } from './Remnant.ts';
import { inSameRow } from './rows.ts';
import { mayStand } from './shiftChecks.ts';

const TIME_BUDGET_MS = 4000;
const COARSE = 0.4;
const FINE = 0.1;
/** Over the gap, within which a neighbour on the right still holds a copy. */
const RTOL = 0.5;
const MINGAIN = 0.1;

interface Slide {
  dx: number;
  dy: number;
}

/**
 * Slides copies to the left in their rows until they touch something, when that leaves less room beside them. Answers
 * how many moved.
 */
export async function nestleCompaction(remnant: Remnant): Promise<number> {
  const { placed, logger } = remnant;
  const started = performance.now();
  const spent = () => performance.now() - started;
  const fromLeft = [...placed.keys()].sort((a, b) => placed[a]!.bounds.minX - placed[b]!.bounds.minX);
  let count = 0;
  try {
    for (const index of fromLeft) {
      await remnant.pause();
      if (spent() > TIME_BUDGET_MS) {
        logger.warn(`Nestle time budget reached (${count} moved)`);
        break;
      }
      const copy = placed[index]!;
      const others = othersThan(placed, index);
      const slide = slideToTouch(remnant, copy, others);
      if (!slide) continue;
      const slid = moved(copy, slide.dx, slide.dy);
      if (!isWorthwhile(remnant, copy, slid, others)) continue;
      placed[index] = slid;
      count++;
    }
  } catch (error) {
    logger.error(`Nestle compaction error: ${messageOf(error)}`);
  }
  logger.fileOnly(`Nestle compaction: ${count} moved in ${spent().toFixed(0)} ms`);
  return count;
}

/** To the left until something is in the way, at the copy's own height or else at the nearest that lets it pass. */
function slideToTouch(remnant: Remnant, { outline, bounds }: PlacedCopy, others: readonly PlacedCopy[]): Slide | null {
  const { binPolygon, padding } = remnant;
  const maxReach = 1.5 * bounds.width;
  const distance = Math.max(0, padding - GAP_EPS);
  const near = others.filter((other) => {
    return other.bounds.minX < bounds.maxX + padding && other.bounds.maxX > bounds.minX - maxReach - padding;
  });
  const placed = [outline, ...outlinesOf(near)];
  const scan = new ShiftedGroup({ bin: binPolygon, placed, padding: distance, minDx: -maxReach, maxDx: 0 });
  scan.add(0);
  const fits = (dx: number, dy: number) =>
    scan.mayFit(dx, dy) && mayStand(remnant, translatePolygon(outline, dx, dy), near, distance);

  for (const dy of offsetsFor(bounds.height)) {
    let steps = 0;
    let blocked = false;
    while (!blocked && (steps + 1) * COARSE <= maxReach + 1e-9) {
      if (fits(-(steps + 1) * COARSE, dy)) steps++;
      else blocked = true;
    }
    if (!blocked || steps === 0) continue;
    let dx = -steps * COARSE;
    while (dx - FINE >= -maxReach && fits(dx - FINE, dy)) dx -= FINE;
    return { dx, dy };
  }
  return null;
}

/** 0, then down and up in turn, further each time. */
function offsetsFor(height: number): number[] {
  const offsets = [0];
  const most = Math.min(0.35 * height, 2.6);
  for (let step = 1; step <= Math.ceil(most / COARSE); step++) offsets.push(step * COARSE, -step * COARSE);
  return offsets;
}

/** A slide must not tear a copy from its right neighbour, and must leave less room beside it than before. */
function isWorthwhile(
  { padding, logger }: Remnant,
  copy: PlacedCopy,
  slid: PlacedCopy,
  others: readonly PlacedCopy[],
): boolean {
  const before = sideGaps(copy.bounds, others);
  const after = sideGaps(slid.bounds, others);
  const rightAnchored = before.right <= padding + RTOL;
  const netGain = roomBeside(after) < roomBeside(before) - MINGAIN;
  const opensRight = after.right > Math.max(before.right, padding + RTOL) + MINGAIN;
  if (!rightAnchored && netGain && !opensRight) return true;
  const sums = `${roomBeside(before).toFixed(2)} → ${roomBeside(after).toFixed(2)}`;
  logger.fileOnly(`SKIP part ${copy.id}: right-anchored ${rightAnchored}, net gain ${netGain} (${sums})`);
  return false;
}

interface SideGaps {
  /** Infinite without a neighbour there; 0 when the boxes overlap, as those of interlocked copies do. */
  left: number;
  right: number;
}

function sideGaps(box: Bounds, others: readonly PlacedCopy[]): SideGaps {
  const row = others.map(({ bounds }) => bounds).filter((other) => inSameRow(box, other));
  const rightEdge = Math.min(...row.map(({ minX }) => minX).filter((minX) => minX > box.minX + 0.1));
  const leftEdge = Math.max(...row.map(({ maxX }) => maxX).filter((maxX) => maxX < box.maxX - 0.1));
  return { left: Math.max(0, box.minX - leftEdge), right: Math.max(0, rightEdge - box.maxX) };
}

function roomBeside({ left, right }: SideGaps): number {
  return (Number.isFinite(left) ? left : 0) + (Number.isFinite(right) ? right : 0);
}
