import { MARGIN } from './bin.ts';
import { type ScanConfig, search } from './scans.ts';
import type { Point } from './types.ts';

export interface CountedPoints {
  points: Point[];
  num_points: number;
}

export interface LiftRequest<Config> {
  /** Before any turn. */
  part: CountedPoints;
  binPoints: Point[];
  exclusions: CountedPoints[];
  placed: CountedPoints[];
  config: Config;
}

type LiftConfig = Omit<ScanConfig, 'rotations'> & { rotation: number };

export interface RefineConfig extends LiftConfig {
  currentX: number;
  currentY: number;
  minY: number;
}

export interface StaircaseConfig extends LiftConfig {
  startX: number;
  startY: number;
  minX: number;
  maxX: number;
  minY: number;
  maxY: number;
}

/** Neighbours that stand at exactly the padding must not hold a part that goes straight up. */
const EASE = 1.5 * MARGIN;
/** Such a part stops this much sooner, so that it keeps the whole padding from what is above it. */
const HEADROOM = 1e-5;
/** A rise smaller than this is none. */
const LEAST_RISE = 1e-4;

/** The highest free position straight above a part's present one; not valid when it already stands there. */
export function refineYPositionUpward(request: LiftRequest<RefineConfig>) {
  const { currentX, currentY, minY } = request.config;
  const straightUp = (from: number, to: number) =>
    lifted(request, { minX: currentX, maxX: currentX, minY: from, maxY: to }, currentX, EASE);
  const highest = straightUp(minY, currentY);
  if (!highest.valid || currentY - highest.y < LEAST_RISE) {
    return { valid: false, x: currentX, y: currentY, improved: 0 };
  }
  const lower = highest.y + HEADROOM;
  const { x, y } = straightUp(lower, lower).valid ? { x: highest.x, y: lower } : highest;
  return { valid: true, x, y, improved: currentY - y };
}

/** The highest free position above a part's present one; to get past obstacles it may lie to the side. */
export function findPositionStaircaseYScan(request: LiftRequest<StaircaseConfig>) {
  const { startX, startY, minX, maxX, minY, maxY } = request.config;
  const range = { minX, maxX, minY, maxY: Math.min(maxY, startY) };
  const { valid, x, y } = lifted(request, range, startX);
  const rise = startY - y;
  if (!valid || rise < LEAST_RISE) return { valid: false, x: startX, y: startY, improvedY: 0, movedX: 0 };
  return { valid, x, y, improvedY: rise, movedX: Math.abs(x - startX) };
}

function lifted<Config extends LiftConfig>(
  { part, binPoints, exclusions, placed, config }: LiftRequest<Config>,
  range: { minX: number; maxX: number; minY: number; maxY: number },
  aim: number,
  ease = 0,
) {
  const outlines = (parts: CountedPoints[]) => parts.map(({ points }) => points);
  const scene = { part: part.points, bin: binPoints, exclusions: outlines(exclusions), placed: outlines(placed) };
  return search(scene, { ...config, rotations: [config.rotation] }, range, { aim, ease });
}
