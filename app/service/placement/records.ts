import { type Polygon, translatePolygon } from '../../shared/geometry/polygon.ts';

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

/** A placed copy with its outline: what the nesting job draws, cuts the remnant from, and keeps later groups clear of. */
export interface OutlinedPlacement extends PartPlacement {
  /** Turned by `rotation`, not yet moved by x and y. */
  polygon: Polygon;
  source?: string;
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

/** The sheet's outlines as they lie, in the order of their placements. */
export function placedOutlines(placements: readonly OutlinedPlacement[]): Polygon[] {
  return placements.map(({ polygon, x, y }) => translatePolygon(polygon, x, y));
}
