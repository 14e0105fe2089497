import type { BinPolygon, Polygon, PolygonRecord, PolygonWithChildren } from './polygon.ts';

/** One no-fit job: where does B overlap A, or, with `inside`, where does B lie inside the bin A? */
export interface NfpPair {
  A: PolygonWithChildren | PolygonRecord;
  B: PolygonWithChildren | PolygonRecord;
  inside?: boolean;
  searchEdges?: number;
}

/** Rings of positions of B's first point; a ring may carry holes as its children. */
export type NoFit = PolygonWithChildren[];

/** The same as a batch gives it: a ring with holes is a record, a pair without a result is null. */
export type NoFitAnswer = (Polygon | PolygonRecord)[] | null;

export interface GridPlacementOrder {
  parts: Polygon[];
  bin: BinPolygon;
  exclusions?: Polygon[];
  config?: Record<string, unknown>;
}

export interface GridPlacementAnswer {
  placements: unknown[];
  numPlaced: number;
  numSkipped: number;
}
