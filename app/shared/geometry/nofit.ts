import type { Polygon, PolygonRecord, PolygonWithChildren } from './polygon.ts';

/** One no-fit job: where does B overlap A, or, with `inside`, where does B lie inside the bin A? */
export interface NfpPair {
  A: Polygon | PolygonRecord;
  B: Polygon | PolygonRecord;
  inside?: boolean;
  searchEdges?: number;
}

/** Rings of positions of B's first point. Where a list can keep no property, a ring with holes is a record. */
export type NoFit = PolygonWithChildren[];
export type NoFitAnswer = (PolygonWithChildren | PolygonRecord)[] | null;
