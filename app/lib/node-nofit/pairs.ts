import { briefly } from './memory.ts';
import { innerFitRings, noFitRings, type Outline, outlineOf, ringsWithout } from './nofit.ts';
import { polygonsOf, ringOf } from './polygons.ts';
import { moved, type Ring } from './ring.ts';
import { forgetWhenFull, isRectangle, outlineOfShape, placedShape } from './shapes.ts';
import type { NoFitPair, Polygon } from './types.ts';

/**
 * The positions of B's first point at which B overlaps A. Where one part fits into a hole or bay of the other, the ring
 * carries that free space in `children`.
 */
export function calculateNFP({ A, B }: NoFitPair): Polygon[] {
  forgetWhenFull();
  const a = standingOutline(A, 'A');
  const b = standingOutline(B, 'B');
  const first = { x: a.x - b.x + B[0]!.x, y: a.y - b.y + B[0]!.y };
  return briefly(() => polygonsOf(noFitRings(a.outline, b.outline), first.x, first.y));
}

/** The same answer as `calculateNFP`; callers that compare two engines find one here. */
export const calculateNFPC2 = calculateNFP;

/** The positions of B's first point at which B lies inside A and clear of A's children. */
export function calculateIFP({ A, B }: NoFitPair): Polygon[] {
  forgetWhenFull();
  const part = standingOutline(B, 'B');
  const bin = standingOutline(A, 'A', []);
  let rings = isRectangle(placedShape(A).shape)
    ? rectangleFit(bin.outline, part.outline)
    : innerFitRings(bin.outline, part.outline);
  for (const child of A.children ?? []) {
    if (child.length < 3) continue;
    const { outline, x, y } = standingOutline(child, 'in A');
    const barred = noFitRings(outline, part.outline).map((ring) => moved(ring, x - bin.x, y - bin.y));
    rings = ringsWithout(rings, barred);
  }
  return polygonsOf(rings, bin.x - part.x + B[0]!.x, bin.y - part.y + B[0]!.y);
}

/** A cleaned outline and where its own origin stands. Parts come again in many pairs, so theirs are kept. */
function standingOutline(
  polygon: Polygon,
  name: string,
  holes = polygon?.children ?? [],
): { outline: Outline; x: number; y: number } {
  if (!Array.isArray(polygon) || polygon.length < 3) {
    throw new Error(`Polygon ${name} needs at least 3 points, got ${polygon?.length ?? polygon}`);
  }
  if (holes.length > 0) return { outline: outlineOf(ringOf(polygon), holes.map(ringOf)), x: 0, y: 0 };
  const { shape, x, y } = placedShape(polygon);
  return { outline: outlineOfShape(shape), x, y };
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
