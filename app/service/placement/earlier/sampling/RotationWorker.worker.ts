import { overlaps } from '../../../../shared/geometry/overlap.ts';
import { CLIPPER_SCALE, type Path, toPath } from '../../../../shared/geometry/path.ts';
import {
  type Box,
  boxesOverlap,
  getPolygonBounds,
  type Point,
  type Polygon,
  rotatePolygon,
  translatePolygon,
} from '../../../../shared/geometry/polygon.ts';
import type { PlacementPath } from '../../records.ts';
import { answerPool } from '../threads/answerPool.ts';
import type { RowCandidate } from './rowCandidates.ts';
import { liesWithin } from './VirtualBin.ts';

/** Finds the place of one copy in one rotation: the first of its candidates where it may be. */

export interface RotationScene {
  path: Pick<PlacementPath, 'id' | 'polygon'>;
  binBounds: Box;
  virtualBinPaths: Path[];
  /** Register marks and the parts of earlier groups. */
  exclusionZones: readonly Polygon[];
  padding: number;
  isRemnantBin: boolean;
}

export interface RotationRequest extends RotationScene {
  rotation: number;
  candidates: RowCandidate[];
}

export interface RotationResult {
  rotation: number;
  /** `x` and `y` move this polygon: it was turned about the middle of its corners, not about the origin. */
  bestPlacement: (Point & { id: number; rotation: number; polygon: Polygon }) | null;
  /** Lower is better. */
  bestScore: number;
}

const BIN_TOLERANCE = 0.01;

let scale = CLIPPER_SCALE;

answerPool(
  ({ clipperScale = CLIPPER_SCALE }: { clipperScale?: number }) => {
    scale = clipperScale;
  },
  ({ path, rotation, candidates, isRemnantBin, ...scene }: RotationRequest): RotationResult => {
    const polygon = turnedInPlace(path.polygon, rotation);
    const { minX, minY } = getPolygonBounds(polygon);
    for (const { x, y, priority } of candidates) {
      const offset = { x: x - minX, y: y - minY };
      if (!isFree(translatePolygon(polygon, offset.x, offset.y), scene)) continue;
      const bestScore = priority * 1e7 + (isRemnantBin ? x * 1e4 + y : y * 1e4 + x);
      return { rotation, bestPlacement: { ...offset, id: path.id, rotation, polygon }, bestScore };
    }
    return { rotation, bestPlacement: null, bestScore: Number.POSITIVE_INFINITY };
  },
);

type Obstacles = Pick<RotationScene, 'binBounds' | 'exclusionZones' | 'padding' | 'virtualBinPaths'>;

function isFree(outline: Polygon, { binBounds, exclusionZones, padding, virtualBinPaths }: Obstacles): boolean {
  const box = getPolygonBounds(outline);
  return (
    liesWithin(box, binBounds, BIN_TOLERANCE) &&
    !exclusionZones.some((zone) => boxesOverlap(box, getPolygonBounds(zone), padding)) &&
    !overlaps(toPath(outline, scale), virtualBinPaths)
  );
}

/** About the middle of its corners. */
function turnedInPlace(polygon: Polygon, degrees: number): Polygon {
  const x = polygon.reduce((sum, point) => sum + point.x, 0) / polygon.length;
  const y = polygon.reduce((sum, point) => sum + point.y, 0) / polygon.length;
  return translatePolygon(rotatePolygon(translatePolygon(polygon, -x, -y), degrees), x, y);
}
