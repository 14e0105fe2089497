import { overlaps } from '../../../../shared/geometry/overlap.ts';
import { type Path, toPath } from '../../../../shared/geometry/path.ts';
import {
  type Box,
  boxesOverlap,
  getPolygonBounds,
  type Polygon,
  rotatePolygon,
  translatePolygon,
} from '../../../../shared/geometry/polygon.ts';
import type { OutlinedPlacement, PlacementPath } from '../../records.ts';
import { answerPool } from '../threads/answerPool.ts';
import type { RowCandidate } from './rowCandidates.ts';
import { liesWithin } from './VirtualBin.ts';

/** Finds the place of one copy in one rotation: the first of its candidates where it may be. */

export interface RotationScene {
  path: Pick<PlacementPath, 'id' | 'polygon'>;
  binBounds: Box;
  virtualBinPaths?: Path[];
  /** Register marks and the parts of earlier groups. */
  exclusionZones?: readonly Polygon[];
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
  bestPlacement: (OutlinedPlacement & { actualMinY: number; actualMaxX: number; actualMaxY: number }) | null;
  /** Lower is better. */
  bestScore: number;
}

const BIN_TOLERANCE = 0.01;

answerPool((request: RotationRequest, scale): RotationResult => {
  const { path, rotation, candidates, binBounds, padding, isRemnantBin } = request;
  const { virtualBinPaths = [], exclusionZones = [] } = request;
  const exclusions = exclusionZones.map(getPolygonBounds);
  const polygon = turnedInPlace(path.polygon, rotation);
  const { minX, minY } = getPolygonBounds(polygon);
  for (const { x, y, priority } of candidates) {
    const offset = { x: x - minX, y: y - minY };
    const outline = translatePolygon(polygon, offset.x, offset.y);
    const box = getPolygonBounds(outline);
    if (!liesWithin(box, binBounds, BIN_TOLERANCE)) continue;
    if (exclusions.some((exclusion) => boxesOverlap(box, exclusion, padding))) continue;
    if (overlaps(toPath(outline, scale), virtualBinPaths)) continue;
    const bestScore = priority * 1e7 + (isRemnantBin ? x * 1e4 + y : y * 1e4 + x);
    const edges = { actualMinY: box.minY, actualMaxX: box.maxX, actualMaxY: box.maxY };
    return { rotation, bestPlacement: { ...offset, ...edges, id: path.id, rotation, polygon }, bestScore };
  }
  return { rotation, bestPlacement: null, bestScore: Number.POSITIVE_INFINITY };
});

/** About the middle of its corners. */
function turnedInPlace(polygon: Polygon, degrees: number): Polygon {
  const x = polygon.reduce((sum, point) => sum + point.x, 0) / polygon.length;
  const y = polygon.reduce((sum, point) => sum + point.y, 0) / polygon.length;
  const [middle] = rotatePolygon([{ x, y }], degrees);
  return translatePolygon(rotatePolygon(polygon, degrees), x - middle!.x, y - middle!.y);
}
