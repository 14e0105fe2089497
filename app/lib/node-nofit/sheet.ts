import type { Corners } from './corners.ts';
import { ringOf } from './polygons.ts';
import { type Box, boxOf, doubleArea } from './ring.ts';
import { SheetKinds } from './sheetKinds.ts';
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
    /** Keep the used area low rather than narrow when the bin is at least as wide as high. */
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

/** Scores and positions closer than this are equal. */
const EQUAL = 1e-4;

/**
 * Fills one sheet: each part in turn goes where the used area grows least. Free positions are kept as the corners of
 * each kind's free region, so that a new part costs only its own surroundings.
 */
export function nfpPlacePathsC2(request: SheetRequest): SheetAnswer {
  const started = performance.now();
  const { paths, config } = request;
  const kinds = new SheetKinds(request);
  const binRing = ringOf(request.binPolygon);
  const bin = boxOf(binRing);
  const wide = config.useBinAspectScore && bin.maxX - bin.minX >= bin.maxY - bin.minY;
  const [perWidth, perHeight] = wide ? [1, 2] : [2, 1];
  const used: Box = { minX: Infinity, minY: Infinity, maxX: -Infinity, maxY: -Infinity };
  const placements: SheetPlacement[] = [];
  let failures = 0;
  for (const path of paths) {
    if (failures >= config.maxConsecutiveFailures) break;
    if (config.timeoutMs > 0 && performance.now() - started > config.timeoutMs) break;
    const kind = kinds.of(path);
    const corners = kinds.freeCorners(kind);
    // Copies of a part that found no place find none either: only the first one counts as a failure.
    if (!corners) continue;
    const best = bestCorner(corners, kind.box, used, perWidth, perHeight);
    if (best < 0) {
      kind.corners = null;
      failures++;
      continue;
    }
    failures = 0;
    const x = corners.x[best]!;
    const y = corners.y[best]!;
    used.minX = Math.min(used.minX, kind.box.minX + x);
    used.minY = Math.min(used.minY, kind.box.minY + y);
    used.maxX = Math.max(used.maxX, kind.box.maxX + x);
    used.maxY = Math.max(used.maxY, kind.box.maxY + y);
    kinds.place(kind, x, y);
    placements.push({ x, y, id: path.id, rotation: path.rotation });
  }
  const numUnplaced = paths.length - placements.length;
  const share = placements.length ? (used.maxX - used.minX) / Math.abs(doubleArea(binRing) / 2) : 0;
  return {
    numPlaced: placements.length,
    numUnplaced,
    placements,
    durationMs: performance.now() - started,
    fitness: paths.length ? 1 + share + 2 * numUnplaced : 0,
  };
}

function bestCorner({ count, x, y }: Corners, box: Box, used: Box, perWidth: number, perHeight: number): number {
  let best = -1;
  let bestScore = Infinity;
  for (let c = 0; c < count; c++) {
    const width = Math.max(used.maxX, box.maxX + x[c]!) - Math.min(used.minX, box.minX + x[c]!);
    const height = Math.max(used.maxY, box.maxY + y[c]!) - Math.min(used.minY, box.minY + y[c]!);
    const score = width * perWidth + height * perHeight;
    if (best >= 0 && score > bestScore - EQUAL) {
      if (score > bestScore + EQUAL || x[c]! > x[best]! + EQUAL) continue;
      if (x[c]! > x[best]! - EQUAL && y[c]! >= y[best]!) continue;
    }
    best = c;
    bestScore = score;
  }
  return best;
}
