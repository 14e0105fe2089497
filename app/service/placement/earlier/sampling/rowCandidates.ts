import { type Bounds, getPolygonBounds, type Point, type Polygon } from '../../../../shared/geometry/polygon.ts';
import type { ServiceLogger } from '../../../base/ServiceLogger.ts';

/** Where the upper left corner of a copy's box could go; a lower priority number is better. */
export interface RowCandidate extends Point {
  priority: 0 | 1 | 2;
}

/** The row that is being filled: its upper edge, how far it reaches to the right, and how far down. */
export interface RowState {
  y: number;
  right: number;
  bottom: number;
}

export interface CandidateScene {
  bin: Pick<Bounds, 'minX' | 'minY' | 'maxX' | 'maxY'>;
  gap: number;
  /** On what earlier groups left of a sheet: outlines whose corners must stay out of a copy's box and the gap around it. */
  keepOff: readonly Polygon[];
}

export type Size = Pick<Bounds, 'width' | 'height'>;

/** Positions for a copy of this size. There is no row before the first copy has its place. */
export type CandidateSource = (
  size: Size,
  row: RowState | null,
  scene: CandidateScene,
  logger: ServiceLogger,
) => RowCandidate[];

const GRID = 5;
/** Copies whose upper edges differ by less join the row. */
const SAME_ROW = 1;
/** Keeps neighbours from touching through rounding. */
const APART = 0.001;

export const gridStep = (gap: number) => Math.max(GRID, gap);

/** A grid over the whole bin for the first copy; then on in the present row, and along a new one below. */
export const rowCandidates: CandidateSource = (size, row, scene) => {
  if (!row) return orCorner(gridCandidates(size, scene), scene);
  const { bin, gap } = scene;
  const candidates: RowCandidate[] = [];
  for (let x = besideRow(row, gap); x <= bin.maxX - size.width; x += rowStep(gap)) {
    candidates.push({ x, y: row.y, priority: 1 });
  }
  return [...candidates, ...newRow(size, row, scene)].filter((candidate) => isClear(candidate, size, scene));
};

/** Row by row. */
export function gridCandidates(size: Size, scene: CandidateScene): RowCandidate[] {
  const { bin, gap } = scene;
  const step = gridStep(gap);
  const candidates: RowCandidate[] = [];
  for (let y = bin.minY + gap; y <= bin.maxY - size.height - gap; y += step) {
    for (let x = bin.minX + gap; x <= bin.maxX - size.width - gap; x += step) candidates.push({ x, y, priority: 0 });
  }
  return candidates.filter((candidate) => isClear(candidate, size, scene));
}

/** Without any position, the bin's corner is worth a try. */
export function orCorner(candidates: RowCandidate[], { bin, gap }: CandidateScene): RowCandidate[] {
  return candidates.length > 0 ? candidates : [{ x: bin.minX + gap, y: bin.minY + gap, priority: 0 }];
}

export function besideRow(row: RowState, gap: number): number {
  return row.right + gap + APART;
}

/** The row with one more copy, or the new one that the copy begins. */
export function continued(row: RowState, outline: Polygon): RowState {
  const { minY, maxX, maxY } = getPolygonBounds(outline);
  if (Math.abs(minY - row.y) < SAME_ROW) return { y: row.y, right: maxX, bottom: Math.max(row.bottom, maxY) };
  return { y: minY, right: maxX, bottom: maxY };
}

/** Along the bin's whole width, below the present row. */
export function newRow({ width, height }: Size, row: RowState, { bin, gap }: CandidateScene): RowCandidate[] {
  const candidates: RowCandidate[] = [];
  const y = row.bottom + gap + APART;
  if (y + height > bin.maxY) return candidates;
  for (let x = bin.minX; x <= bin.maxX - width; x += rowStep(gap)) candidates.push({ x, y, priority: 2 });
  return candidates;
}

function rowStep(gap: number): number {
  return Math.max(1, gap / 2);
}

export function isClear({ x, y }: Point, { width, height }: Size, { gap, keepOff }: CandidateScene): boolean {
  const holds = (corner: Point) =>
    corner.x >= x - gap && corner.x <= x + width + gap && corner.y >= y - gap && corner.y <= y + height + gap;
  return !keepOff.some((outline) => outline.some(holds));
}
