/*
 * Exercises the clipping wrapper, the point test and the overlap test on outlines whose areas are
 * easy to work out by hand. Results are compared by signed area, since that shows size and winding
 * at once and does not depend on which point an outline starts with. The last test checks the
 * quick overlap answer against the area that the clipping library finds, on random but repeatable
 * stars.
 */
import { describe, expect, test } from 'vitest';
import { intersect, minkowskiSum, offset, subtract, unite } from './clipper.ts';
import { overlaps } from './overlap.ts';
import { type Path, pointInPath, reversed, signedArea, toPath, translated } from './path.ts';

/**
 * The points run so that `signedArea` is positive.
 */
const square = (x: number, y: number, side: number): Path =>
  Float64Array.from([x, y, x + side, y, x + side, y + side, x, y + side]);
const areas = (paths: readonly Path[]) => paths.map(signedArea).sort((a, b) => b - a);

describe('clipping', () => {
  test('keeps whole numbers beyond 32 bits, also negative ones', () => {
    const far = 2 ** 45;
    // The squares cover 0 to 10 and 5 to 15 from the far corner, so their union is 15 by 10, or
    // 150.
    const [joined] = unite([square(-far, -far, 10), square(5 - far, -far, 10)]);
    expect([Math.min(...joined!), signedArea(joined!)]).toEqual([-far, 150]);
  });

  test('refuses what it would silently garble', () => {
    // 2 ** 60 is beyond the safe integers, so the conversion throws before the library sees the
    // point.
    expect(() => unite([square(2 ** 60, 0, 8)])).toThrow('outside the range');
    expect(() => unite([toPath([{ x: Number.NaN, y: 0 }])])).toThrow('outside the range');
  });

  test('a hole has the opposite winding of its outline', () => {
    expect(areas(subtract([square(0, 0, 100)], [square(40, 40, 20)]))).toEqual([10000, -400]);
    // The small square reaches 5 to either side of the outline it travels along: 110 across
    // outside, and a hole of 90.
    expect(areas(minkowskiSum(square(-5, -5, 10), square(0, 0, 100)))).toEqual([110 ** 2, -(90 ** 2)]);
  });

  test('an outline grows and shrinks whatever its winding', () => {
    for (const path of [square(0, 0, 100), reversed(square(0, 0, 100))]) {
      expect(Math.abs(signedArea(offset([path], 10)[0]!))).toBe(14400);
      expect(Math.abs(signedArea(offset([path], -10)[0]!))).toBe(6400);
      // Shrinking by 50 from both sides uses up the whole width of 100.
      expect(offset([path], -50)).toEqual([]);
    }
  });
});

test('a point on a slanted edge is told from one a hair beside it, where numbers have no digits left', () => {
  const scale = 1e9;
  const triangle = Float64Array.from([0, 0, 3 * scale, 1 * scale, 0, 2 * scale]);
  // The products here are about 1.5e18, far above 2 ** 53, so a difference of zero has to be
  // confirmed with BigInt.
  expect(pointInPath(1.5 * scale, 0.5 * scale, triangle)).toBe(-1);
  expect(pointInPath(1.5 * scale, 0.5 * scale + 1, triangle)).toBe(1);
  expect(pointInPath(1.5 * scale, 0.5 * scale - 1, triangle)).toBe(0);
  expect([pointInPath(0, 0, triangle), pointInPath(0, scale, triangle), pointInPath(-1, scale, triangle)]).toEqual([
    -1, -1, 0,
  ]);
});

test('what lies in an outline that was drawn twice overlaps it', () => {
  // Inside, the winding is 2: an even-odd count would take this for outside.
  const twice = Float64Array.from([...square(0, 0, 100), ...square(0, 0, 100)]);
  expect(overlaps(square(40, 40, 20), [twice])).toBe(true);
  expect(overlaps(square(140, 40, 20), [twice])).toBe(false);
});

test('the quick test for overlap agrees with the shared area, for stars in every position', () => {
  const random = seeded(7);
  const star = (points: number, size: number): Path => {
    const radii = Array.from({ length: points }, () => size * (0.3 + 0.7 * random()));
    return Float64Array.from(
      radii.flatMap((radius, i) => [
        Math.round(radius * Math.cos((2 * Math.PI * i) / points)),
        Math.round(radius * Math.sin((2 * Math.PI * i) / points)),
      ]),
    );
  };
  const answers = { true: 0, false: 0 };
  for (let round = 0; round < 1500; round++) {
    // On a coarse grid many outlines only touch, at corners and along edges.
    const grid = round % 3 === 0 ? 1 : 1e8;
    const snap = (path: Path) => path.map((value) => Math.round(value / grid) * grid);
    const one = snap(star(12, 1e9));
    const other = snap(translated(star(9, 4e8), (random() - 0.5) * 3e9, (random() - 0.5) * 3e9));
    const shared = intersect([one], [other]).some((piece) => Math.abs(signedArea(piece)) > 1);
    expect(overlaps(one, [other]), `round ${round}`).toBe(shared);
    answers[`${shared}`]++;
  }
  // Agreement would prove little if nearly all rounds had the same answer.
  expect(Math.min(answers.true, answers.false)).toBeGreaterThan(300);
});

/**
 * The seed must not be 0, or the state stays 0. Products stay below 2 ** 53, so every run yields
 * the same exact sequence.
 */
function seeded(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 48271) % 2147483647;
    return state / 2147483647;
  };
}
