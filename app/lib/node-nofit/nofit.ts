import { convolve, type Tracing, tracingOf } from './convolution.ts';
import { Cycles } from './cycles.ts';
import { grownRings } from './grow.ts';
import { floats } from './memory.ts';
import { crossesItself, woundRegion } from './region.ts';
import { type Box, boxOf, doubleArea, type Ring, reversed, ringContains, tidied } from './ring.ts';

/** One connected piece of an outline, with the same turned by half a turn about the origin, and its holes. */
interface Piece {
  outer: Tracing;
  mirrored: Tracing;
  holes: Outline[];
}

/** A part's shape, cleaned: an outline that crosses itself can fall into several pieces. */
export interface Outline {
  pieces: Piece[];
  box: Box;
}

/** Points closer than this count as repeated. */
const REPEATED = 1e-7;
/** Half the width of a spike, for each unit of its length. */
const NEEDLE = 1e-6;
const cycles = new Cycles();

export function outlineOf(ring: Ring, holes: Ring[] = []): Outline {
  const spikes: number[] = [];
  const rings = cleaned(ring, spikes);
  const solid = holes.length
    ? ringsWithout(
        rings,
        holes.flatMap((hole) => cleaned(hole)),
      )
    : rings;
  return outlineFrom([...solid, ...needles(spikes)]);
}

/** Takes outer rings of positive area and holes of negative area. */
function outlineFrom(rings: Ring[]): Outline {
  const outer = rings.filter((ring) => doubleArea(ring) > 0);
  const holes = rings.filter((ring) => doubleArea(ring) < 0);
  const box = { minX: Infinity, minY: Infinity, maxX: -Infinity, maxY: -Infinity };
  for (const { minX, minY, maxX, maxY } of outer.map(boxOf)) {
    box.minX = Math.min(box.minX, minX);
    box.minY = Math.min(box.minY, minY);
    box.maxX = Math.max(box.maxX, maxX);
    box.maxY = Math.max(box.maxY, maxY);
  }
  const pieces = outer.map((ring) => ({
    outer: tracingOf(ring),
    mirrored: tracingOf(mirrored(ring)),
    holes: holes.filter((hole) => ringContains(ring, hole[0]!, hole[1]!)).map((hole) => outlineFrom([reversed(hole)])),
  }));
  return { pieces, box };
}

export function grownOutline({ pieces }: Outline, distance: number): Outline {
  const rings = pieces.flatMap(({ outer, holes }) => [
    outer.ring,
    ...holes.flatMap((hole) => hole.pieces.map((piece) => reversed(piece.outer.ring))),
  ]);
  // A bay just twice as wide as the distance closes to a line that leads nowhere.
  const grown = grownRings(rings, distance, 'round').map((ring) => tidied(ring, REPEATED));
  return outlineFrom(grown.filter(({ length }) => length > 0));
}

/** A line that the outline runs out along and back again is cut like the rest: it becomes a hair's breadth wide. */
function needles(spikes: number[]): Ring[] {
  const result: Ring[] = [];
  for (let i = 0; i < spikes.length; i += 4) {
    const [x = 0, y = 0, tipX = 0, tipY = 0] = spikes.slice(i, i + 4);
    const length = Math.hypot(tipX - x, tipY - y);
    if (length < NEEDLE) continue;
    const dx = ((tipX - x) / length) * NEEDLE * Math.max(1, length);
    const dy = ((tipY - y) / length) * NEEDLE * Math.max(1, length);
    result.push(Float64Array.of(tipX, tipY, x - dy, y + dx, x + dy, y - dx));
  }
  return result;
}

function cleaned(ring: Ring, spikes?: number[]): Ring[] {
  const tidy = tidied(ring, REPEATED, spikes);
  if (tidy.length === 0) return [];
  if (!crossesItself(cycles.clear().add(tidy))) return [doubleArea(tidy) > 0 ? tidy : reversed(tidy)];
  return [...woundRegion(cycles.clear().add(tidy)), ...woundRegion(cycles.clear().add(tidy, true))];
}

/**
 * Where the origin of B may not be put: there B would overlap A. Outer rings have positive area; the holes, with
 * negative area, are places where one part fits into a bay or hole of the other.
 */
export function noFitRings(a: Outline, b: Outline): Ring[] {
  const holed = a.pieces.some((piece) => piece.holes.length) || b.pieces.some((piece) => piece.holes.length);
  if (holed) {
    const rings = a.pieces.flatMap((fixed) => b.pieces.flatMap((moving) => noFitOfPieces(fixed, moving)));
    return a.pieces.length + b.pieces.length > 2 ? united(rings) : rings;
  }
  cycles.clear();
  for (const fixed of a.pieces) for (const moving of b.pieces) convolve(fixed.outer, moving.mirrored, cycles);
  const single = a.pieces.length === 1 && b.pieces.length === 1;
  if (single && a.pieces[0]!.outer.convex && b.pieces[0]!.outer.convex) return [singleCycle(cycles)];
  return woundRegion(cycles);
}

function noFitOfPieces(a: Piece, b: Piece): Ring[] {
  cycles.clear();
  convolve(a.outer, b.mirrored, cycles);
  const overlapping = woundRegion(cycles);
  const bInHole = a.holes.flatMap((hole) => innerFitRings(hole, { pieces: [b], box: boxOf(b.outer.ring) }));
  const aInHole = b.holes.flatMap((hole) => innerFitRings(hole, { pieces: [a], box: boxOf(a.outer.ring) }));
  return ringsWithout(overlapping, [...bInHole, ...aInHole.map(mirrored)]);
}

/** Where the origin of B must be put for B to lie inside A. Empty where B fits without any room to move. */
export function innerFitRings(a: Outline, b: Outline): Ring[] {
  const room = a.box;
  const part = b.box;
  if (part.maxX - part.minX > room.maxX - room.minX || part.maxY - part.minY > room.maxY - room.minY) return [];
  const fits = b.pieces.map((moving) => {
    cycles.clear();
    for (const fixed of a.pieces) convolve(tracingOf(reversed(fixed.outer.ring)), moving.mirrored, cycles, true);
    return woundRegion(cycles);
  });
  const islands = a.pieces.flatMap((piece) => piece.holes);
  return ringsWithout(
    fits.length === 1 ? fits[0]! : united(fits.flat(), fits.length),
    islands.flatMap((island) => noFitRings(island, b)),
  );
}

/** What is left of `rings` without the regions in `taken`. */
export function ringsWithout(rings: Ring[], taken: Ring[]): Ring[] {
  if (taken.length === 0) return rings;
  cycles.clear();
  for (const ring of rings) cycles.add(ring);
  for (const ring of taken) cycles.add(ring, true);
  return woundRegion(cycles);
}

/** The region covered by at least `times` of the given regions. */
function united(rings: Ring[], times = 1): Ring[] {
  cycles.clear();
  for (const ring of rings) cycles.add(ring);
  return woundRegion(cycles, times);
}

function mirrored(ring: Ring): Ring {
  const result = floats(ring.length);
  for (let i = 0; i < ring.length; i++) result[i] = -ring[i]!;
  return result;
}

function singleCycle({ x, y, next, count }: Cycles): Ring {
  const ring = floats(count * 2);
  for (let i = 0, e = 0; i < count; i++, e = next[e]!) {
    ring[i * 2] = x[e]!;
    ring[i * 2 + 1] = y[e]!;
  }
  return ring;
}
