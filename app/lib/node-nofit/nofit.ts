import { convolve, type Tracing, tracingOf } from './convolution.ts';
import { Cycles, crossesItself, woundRegion } from './region.ts';
import { type Box, boxOf, doubleArea, type Ring, reversed, tidied } from './ring.ts';

/**
 * A part's outline, cleaned: simple rings of positive area, seen from both sides. An outline that crosses itself can
 * fall into several pieces.
 */
export interface Outline {
  pieces: Tracing[];
  /** The same pieces turned by half a turn about the origin. */
  mirrored: Tracing[];
  box: Box;
}

const REPEATED = 1e-7;
const cycles = new Cycles();

export function outlineOf(ring: Ring): Outline {
  const rings = cleaned(ring);
  return {
    pieces: rings.map(tracingOf),
    mirrored: rings.map((piece) => tracingOf(piece.map((value) => -value))),
    box: boxOf(ring),
  };
}

function cleaned(ring: Ring): Ring[] {
  const tidy = tidied(ring, REPEATED);
  if (tidy.length === 0) return [];
  if (!crossesItself(cycles.clear().add(tidy))) return [doubleArea(tidy) > 0 ? tidy : reversed(tidy)];
  const wound = [...woundRegion(cycles.clear().add(tidy)), ...woundRegion(cycles.clear().add(tidy, true))];
  return wound.filter((piece) => doubleArea(piece) > 0);
}

/** Where the origin of B may not be put: there B would overlap A. Touching is allowed. */
export function noFitRings(a: Outline, b: Outline): Ring[] {
  cycles.clear();
  for (const fixed of a.pieces) for (const moving of b.mirrored) convolve(fixed, moving, cycles);
  const single = a.pieces.length === 1 && b.pieces.length === 1;
  if (single && a.pieces[0]!.convex && b.pieces[0]!.convex) return [convexCycle(cycles)];
  return woundRegion(cycles);
}

/** Where the origin of B must be put for B to lie inside A. Empty where B fits without any room to move. */
export function innerFitRings(a: Outline, b: Outline): Ring[] {
  const room = a.box;
  const part = b.box;
  if (part.maxX - part.minX > room.maxX - room.minX || part.maxY - part.minY > room.maxY - room.minY) return [];
  let fits: Ring[] | null = null;
  for (const moving of b.mirrored) {
    cycles.clear();
    for (const fixed of a.pieces) convolve(tracingOf(reversed(fixed.ring)), moving, cycles, true);
    const rings = woundRegion(cycles);
    fits = fits ? commonRings(fits, rings) : rings;
  }
  return fits ?? [];
}

function commonRings(a: Ring[], b: Ring[]): Ring[] {
  cycles.clear();
  for (const ring of [...a, ...b]) cycles.add(ring);
  return woundRegion(cycles, 2);
}

/** What is left of `rings` without the regions in `taken`. */
export function ringsWithout(rings: Ring[], taken: Ring[]): Ring[] {
  if (taken.length === 0) return rings;
  cycles.clear();
  for (const ring of rings) cycles.add(ring);
  for (const ring of taken) cycles.add(ring, true);
  return woundRegion(cycles);
}

function convexCycle({ x, y, next, count }: Cycles): Ring {
  const ring = new Float64Array(count * 2);
  for (let i = 0, e = 0; i < count; i++, e = next[e]!) {
    ring[i * 2] = x[e]!;
    ring[i * 2 + 1] = y[e]!;
  }
  return tidied(ring, 1e-6);
}
