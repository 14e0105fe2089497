import type { Bounds, Point, Polygon } from '../../shared/geometry/polygon.ts';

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
  bin: Bounds;
  gap: number;
  /** On what earlier groups left of a sheet: outlines whose corners must stay out of a copy's box and the gap around it. */
  keepOff: readonly Polygon[];
}

const GRID = 5;
/** Keeps neighbours from touching through rounding. */
const APART = 0.001;

type Size = Pick<Bounds, 'width' | 'height'>;

/** For the first copy: a grid over the whole bin, row by row. */
export function gridCandidates({ width, height }: Size, scene: CandidateScene): RowCandidate[] {
  const { bin, gap } = scene;
  const step = Math.max(GRID, gap);
  const candidates: RowCandidate[] = [];
  for (let y = bin.minY + gap; y <= bin.maxY - height - gap; y += step) {
    for (let x = bin.minX + gap; x <= bin.maxX - width - gap; x += step) candidates.push({ x, y, priority: 0 });
  }
  const free = candidates.filter((candidate) => isClear(candidate, { width, height }, scene));
  return free.length > 0 ? free : [{ x: bin.minX + gap, y: bin.minY + gap, priority: 0 }];
}

/** For every later copy: on in the present row, then along a new one below. */
export function rowCandidates({ width, height }: Size, row: RowState, scene: CandidateScene): RowCandidate[] {
  const { bin, gap } = scene;
  const step = Math.max(1, gap / 2);
  const candidates: RowCandidate[] = [];
  for (let x = row.right + gap + APART; x <= bin.maxX - width; x += step) {
    candidates.push({ x, y: row.y, priority: 1 });
  }
  const y = row.bottom + gap + APART;
  if (y + height <= bin.maxY) {
    for (let x = bin.minX; x <= bin.maxX - width; x += step) candidates.push({ x, y, priority: 2 });
  }
  return candidates.filter((candidate) => isClear(candidate, { width, height }, scene));
}

function isClear({ x, y }: Point, { width, height }: Size, { gap, keepOff }: CandidateScene): boolean {
  const holds = (corner: Point) =>
    corner.x >= x - gap && corner.x <= x + width + gap && corner.y >= y - gap && corner.y <= y + height + gap;
  return !keepOff.some((outline) => outline.some(holds));
}
