import { innerFitRings, noFitRings, type Outline, outlineOf, ringsWithout } from './nofit.ts';
import { polygonsOf, ringOf } from './polygons.ts';
import { boxOf, type Ring } from './ring.ts';
import type { NoFitPair, Polygon } from './types.ts';

/**
 * The positions of B's first point at which B overlaps A. Where one part fits into a hole or bay of the other, the ring
 * carries that free space in `children`.
 */
export function calculateNFP({ A, B }: NoFitPair): Polygon[] {
  return polygonsOf(noFitRings(checked(A, 'A'), checked(B, 'B')), B[0]!.x, B[0]!.y);
}

/** The same answer as `calculateNFP`; callers that compare two engines find one here. */
export const calculateNFPC2 = calculateNFP;

/** The positions of B's first point at which B lies inside A and clear of A's children. */
export function calculateIFP({ A, B }: NoFitPair): Polygon[] {
  const container = checked(A, 'A', []);
  const part = checked(B, 'B');
  let rings = isRectangle(container) ? rectangleFit(container, part) : innerFitRings(container, part);
  for (const child of A.children ?? []) {
    if (child.length >= 3) rings = ringsWithout(rings, noFitRings(outlineOf(ringOf(child)), part));
  }
  return polygonsOf(rings, B[0]!.x, B[0]!.y);
}

function checked(polygon: Polygon, name: string, holes = polygon?.children ?? []): Outline {
  if (!Array.isArray(polygon) || polygon.length < 3) {
    throw new Error(`Polygon ${name} needs at least 3 points, got ${polygon?.length ?? polygon}`);
  }
  return outlineOf(ringOf(polygon), holes.map(ringOf));
}

function isRectangle({ pieces }: Outline): boolean {
  const ring = pieces[0]?.outer.ring;
  if (pieces.length !== 1 || ring?.length !== 8) return false;
  const box = boxOf(ring);
  return ring.every((value, i) =>
    i % 2 ? value === box.minY || value === box.maxY : value === box.minX || value === box.maxX,
  );
}

/** A part exactly as large as a rectangle still fits: the answer then has no area. */
function rectangleFit({ box: room }: Outline, { box: part }: Outline): Ring[] {
  const minX = room.minX - part.minX;
  const minY = room.minY - part.minY;
  const maxX = room.maxX - part.maxX;
  const maxY = room.maxY - part.maxY;
  if (maxX < minX - 1e-9 || maxY < minY - 1e-9) return [];
  return [Float64Array.of(minX, minY, maxX, minY, maxX, maxY, minX, maxY)];
}
