import type { Point, Polygon } from '../types.ts';

export interface PackingRequest {
  parts: PackingPart[];
  /** Its `children` are areas that no part may touch. */
  bin: Polygon;
  /** The true distance between parts. From the bin's edge they keep none. */
  gap: number;
  /** The sheet to be made fuller. */
  placed: PackedCopy[];
}

export interface PackingPart {
  outline: Point[];
  /** Copies that are wanted. */
  quantity: number;
  /** The turns that are allowed, in degrees about the origin. Copies placed already may have others. */
  turns: number[];
}

/** A copy in its place: its part's outline turned about the origin, and every point moved by x and y. */
export interface PackedCopy {
  /** The part's number in the request. */
  part: number;
  turn: number;
  x: number;
  y: number;
}
