import { subtract } from '../../shared/geometry/clipper.ts';
import { type Path, signedArea, toPath, toPolygon } from '../../shared/geometry/path.ts';
import { type Bounds, getPolygonBounds, type Polygon } from '../../shared/geometry/polygon.ts';
import type { NestOptions } from '../../shared/mediator/defaultOptions.ts';
import { perMM } from '../../shared/units.ts';
import { simplifyPolygon } from './simplifyPolygon.ts';

/** How far cuts reach beyond the bin's edges. */
const BEYOND = 10;
/** Copies whose upper edges differ by no more than this from the first one's are one row. */
const ROW_HEIGHT = 1;
/** Neighbouring lower edges that differ by less become one step. */
const STEP_HEIGHT = 0.5;
/** More would let the line across an inner corner of the staircase cut into the gap. */
const TOLERANCE = 0.02;

type Box = Pick<Bounds, 'minX' | 'minY' | 'maxX' | 'maxY'>;

/** A stretch of the x axis and the lowest edge of the parts above it. */
export interface SkylineInterval {
  x1: number;
  x2: number;
  maxY: number;
}

/** What the next group keeps from all parts before it, in nesting units. */
export function remnantGap({ gap, groupGap, nestRatio }: NestOptions): number {
  return (gap ?? groupGap ?? 1.5) * perMM * nestRatio;
}

/**
 * What the first group, laid in rows, leaves of its bin: all that lies below its rows and to their right. Nothing when
 * there is none.
 */
export function extractRemnantStraightLine(bin: Polygon, placed: readonly Polygon[], gap: number): Polygon | null {
  const { minX, minY } = getPolygonBounds(bin);
  const rows: Box[] = [];
  for (const box of placed.map(getPolygonBounds).sort((a, b) => a.minY - b.minY)) {
    const row = rows.at(-1);
    if (!row || box.minY - row.minY > ROW_HEIGHT) {
      rows.push({ ...box });
      continue;
    }
    row.maxX = Math.max(row.maxX, box.maxX);
    row.maxY = Math.max(row.maxY, box.maxY);
  }
  return largestRest(
    bin,
    rows.map(({ maxX, maxY }) => ({ minX: minX - BEYOND, minY: minY - BEYOND, maxX: maxX + gap, maxY: maxY + gap })),
  );
}

/** What all parts placed so far leave of the sheet: what lies below them, and the free stretches between them. */
export function extractRemnantFromAllPlacements(
  sheet: Polygon,
  placed: readonly Polygon[],
  gap: number,
): Polygon | null {
  if (placed.length === 0) return sheet.map(({ x, y }) => ({ x, y }));
  const bounds = getPolygonBounds(sheet);
  const steps = skyline(placed.map(getPolygonBounds));
  const cuts = steps.map(({ x1, x2, maxY }) => ({
    minX: x1 - gap,
    maxX: x2 + gap,
    minY: bounds.minY - BEYOND,
    maxY: maxY + gap,
  }));
  const first = cuts[0]!;
  const last = cuts.at(-1)!;
  if (first.minX <= bounds.minX) first.minX = bounds.minX - BEYOND;
  if (last.maxX >= bounds.maxX) last.maxX = bounds.maxX + BEYOND;
  return largestRest(sheet, cuts);
}

/** From left to right. Where nearly level steps become one, the lower edge counts: no part may lie below it. */
export function skyline(boxes: readonly Box[]): SkylineInterval[] {
  const edges = [...new Set(boxes.flatMap(({ minX, maxX }) => [minX, maxX]))].sort((a, b) => a - b);
  const steps: SkylineInterval[] = [];
  for (const [index, x2] of edges.entries()) {
    if (index === 0) continue;
    const x1 = edges[index - 1]!;
    const middle = (x1 + x2) / 2;
    const above = boxes.filter(({ minX, maxX }) => minX <= middle && middle <= maxX);
    if (above.length === 0) continue;
    const maxY = Math.max(0, ...above.map((box) => box.maxY));
    const step = steps.at(-1);
    if (step && Math.abs(maxY - step.maxY) < STEP_HEIGHT) {
      step.x2 = x2;
      step.maxY = Math.max(step.maxY, maxY);
    } else {
      steps.push({ x1, x2, maxY });
    }
  }
  return steps;
}

function largestRest(bin: Polygon, cuts: readonly Box[]): Polygon | null {
  const pieces = subtract([toPath(bin)], cuts.map(rectangle));
  const sizes = pieces.map((piece) => Math.abs(signedArea(piece)));
  const largest = pieces[sizes.indexOf(Math.max(...sizes))];
  if (!largest) return null;
  const outline = toPolygon(largest);
  const simpler = simplifyPolygon(outline, TOLERANCE);
  // A strip thinner than the tolerance would become a line, which is no bin.
  return simpler.length < 3 ? outline : simpler;
}

function rectangle({ minX, minY, maxX, maxY }: Box): Path {
  return toPath([
    { x: minX, y: minY },
    { x: maxX, y: minY },
    { x: maxX, y: maxY },
    { x: minX, y: maxY },
  ]);
}
