import { ringOf } from './polygons.ts';
import { boxOf, doubleArea } from './ring.ts';
import { forgetWhenFull } from './shapes.ts';
import { SheetParts } from './sheetParts.ts';
import type { Point, Polygon } from './types.ts';

export interface SheetPath {
  /** Already turned. Paths of one source and rotation have the same polygon. */
  polygon: Point[];
  id: number;
  rotation: number;
  source: string;
}

export interface SheetRequest {
  /** Tried in this order. */
  paths: SheetPath[];
  binPolygon: Point[];
  /** Areas in the bin that no part may touch. */
  binChildren: Point[][];
  /** No-fit polygons around path A, where it stands unmoved, for the first point of path B. Missing ones are computed. */
  nfpCache: { A: number; B: number; Arotation: number; Brotation: number; nfp: Polygon[] }[];
  /** Where the first point of a part may be put in the bin. Missing ones are computed. */
  ifpCache: { source: string; rotation: number; ifp: Polygon[] }[];
  config: {
    spacing: number;
    maxConsecutiveFailures: number;
    timeoutMs: number;
    /** Keep the used area low instead of narrow when the bin is at least as wide as high. */
    useBinAspectScore: boolean;
  };
}

export interface SheetPlacement {
  /** What to add to the path's points. */
  x: number;
  y: number;
  id: number;
  rotation: number;
}

export interface SheetAnswer {
  numPlaced: number;
  numUnplaced: number;
  placements: SheetPlacement[];
  durationMs: number;
  /** Lower is better. */
  fitness: number;
}

/** Height of the rows that are filled one after another. */
const ROW = 0.2;

/**
 * Fills one sheet: each part in turn goes as far to the left as it can, and there as far up. When the used area is to
 * stay low instead, it goes up first.
 */
export function nfpPlacePathsC2(request: SheetRequest): SheetAnswer {
  const started = performance.now();
  forgetWhenFull();
  const { paths, config } = request;
  const binRing = ringOf(request.binPolygon);
  const { minX: left, maxX: right, minY: top, maxY: bottom } = boxOf(binRing);
  const rows = config.useBinAspectScore && right - left >= bottom - top;
  const parts = new SheetParts(request, !rows);
  const placements: SheetPlacement[] = [];
  let minX = Infinity;
  let maxX = -Infinity;
  let failures = 0;
  for (const path of paths) {
    if (failures >= config.maxConsecutiveFailures) break;
    if (config.timeoutMs > 0 && performance.now() - started > config.timeoutMs) break;
    const part = parts.of(path);
    // The sheet only gets fuller: copies of a part that found no place find none either, and are no new failure.
    if (part.isOut) continue;
    const offset = parts.place(part, ROW);
    if (!offset) {
      part.isOut = true;
      failures++;
      continue;
    }
    failures = 0;
    for (const { x } of path.polygon) {
      minX = Math.min(minX, x + offset.x);
      maxX = Math.max(maxX, x + offset.x);
    }
    placements.push({ ...offset, id: path.id, rotation: path.rotation });
  }
  const numUnplaced = paths.length - placements.length;
  const share = placements.length ? (maxX - minX) / Math.abs(doubleArea(binRing) / 2) : 0;
  return {
    numPlaced: placements.length,
    numUnplaced,
    placements,
    durationMs: performance.now() - started,
    fitness: paths.length ? 1 + share + 2 * numUnplaced : 0,
  };
}
