import { type Bounds, getPolygonBounds, type Polygon, rotatePolygon } from '../../shared/geometry/polygon.ts';
import type { PlacementPath } from '../placement/records.ts';

/** A copy as it is turned, wherever it stands. */
export interface TurnedPart extends Bounds {
  path: PlacementPath;
  rotation: number;
  polygon: Polygon;
}

/** A copy at a place of the sheet: x and y are the upper left corner of its box. */
export interface Place {
  part: TurnedPart;
  x: number;
  y: number;
}

export function turned(path: PlacementPath, rotation: number): TurnedPart {
  const polygon = rotatePolygon(path.polygon, rotation);
  return { path, rotation, polygon, ...getPolygonBounds(polygon) };
}

export function rotationsOf({ allowedRotations }: PlacementPath): number[] {
  return allowedRotations ?? [0];
}

/** The copy in its other rotations. */
export function otherwiseTurned({ path, rotation }: TurnedPart): TurnedPart[] {
  return rotationsOf(path)
    .filter((other) => other !== rotation)
    .map((other) => turned(path, other));
}
