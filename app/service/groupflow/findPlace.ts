import { type BestPositionConfig, findBestPositionXPriority, type Scene } from '../../lib/node-nofit/index.ts';
import { getPolygonBounds, type Polygon, rotatePolygon, translatePolygon } from '../../shared/geometry/polygon.ts';
import type { PlacementBase } from '../placement/PlacementBase.ts';

export interface Place {
  x: number;
  y: number;
  rotation: number;
  /** Turned, but not moved by x and y. */
  polygon: Polygon;
  /** Where it stands. */
  outline: Polygon;
}

/** The topmost free place of a part. What the scan finds is checked against the bin once more. */
export function findPlace(
  geometry: PlacementBase,
  scene: Scene & { config: BestPositionConfig },
): Place | 'nowhere' | 'outside' {
  const position = findBestPositionXPriority(scene);
  if (!position.valid) return 'nowhere';
  const polygon = rotatePolygon(scene.part, position.rotation);
  const { minX, minY } = getPolygonBounds(polygon);
  const x = position.x - minX;
  const y = position.y - minY;
  const outline = translatePolygon(polygon, x, y);
  return geometry.polygonInsideBin(outline, scene.bin)
    ? { x, y, rotation: position.rotation, polygon, outline }
    : 'outside';
}
