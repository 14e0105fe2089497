/*
 * Turns a ring about the origin by degrees into a new array, with one cosine and sine for all its
 * points.
 */
import type { Ring } from '../ring.ts';

export function turnedRing(ring: Ring, turn: number): Ring {
  const { cos, sin } = directionOf(turn);
  const result = new Float64Array(ring.length);
  for (let i = 0; i < ring.length; i += 2) {
    result[i] = ring[i]! * cos - ring[i + 1]! * sin;
    result[i + 1] = ring[i]! * sin + ring[i + 1]! * cos;
  }
  return result;
}

/** Exact for quarter turns. */
export function directionOf(turn: number): { cos: number; sin: number } {
  const angle = (turn * Math.PI) / 180;
  // For 90 degrees Math.cos gives about 6e-17, which rounding makes 0.
  const exact = turn % 90 === 0;
  return {
    cos: exact ? Math.round(Math.cos(angle)) : Math.cos(angle),
    sin: exact ? Math.round(Math.sin(angle)) : Math.sin(angle),
  };
}
