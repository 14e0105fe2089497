export interface Point {
  x: number;
  y: number;
}

/** A closed outline. `children` are holes in it, or in a bin: areas that no part may touch. */
export type Polygon = Point[] & { children?: Polygon[] };

export interface NoFitPair {
  A: Polygon;
  B: Polygon;
  searchEdges?: number;
}
