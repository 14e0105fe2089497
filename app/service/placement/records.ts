import type { Polygon } from '../../shared/geometry/polygon.ts';

/** One copy of a part to place. */
export interface PlacementPath {
  /** The copy's index in the caller's list. */
  id: number;
  polygon: Polygon;
  rotation?: number;
  /** Names the shape; copies of equal source and rotation carry equal polygons. */
  source?: string;
  allowedRotations?: number[];
}

/** Where a copy goes: x and y are added to the points of its rotated polygon. */
export interface PartPlacement {
  x: number;
  y: number;
  id: number;
  rotation: number;
}

export interface PlacementResult<Path extends PlacementPath = PlacementPath> {
  /** One list of placements for the sheet; empty when nothing was placed. */
  placements: PartPlacement[][];
  /** Lower is better. */
  fitness: number;
  unplaced: Path[];
  /** Of the bin that was filled. */
  area: number;
}
