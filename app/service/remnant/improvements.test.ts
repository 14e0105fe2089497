/*
 * Runs the steps that improve a filled remnant on small layouts and checks where each copy ends
 * up. A layout is a list of places that becomes a remnant, a step changes its copies, and the
 * places are read back and compared. y grows downward, so rising means a smaller y. With squares
 * of 10 and a gap of 1, close neighbours stand 11 apart.
 */
import { expect, test } from 'vitest';
import { getPolygonBounds, type Polygon, rotatePolygon, translatePolygon } from '../../shared/geometry/polygon.ts';
import { silentLogger } from '../grid/sampleSheets.ts';
import { reattachIsolatedParts } from './isolatedReattachment.ts';
import { nestleCompaction } from './nestleCompaction.ts';
import { standing } from './PlacedCopy.ts';
import { placementCompleteness } from './placementCompleteness.ts';
import type { Remnant } from './Remnant.ts';
import { RemnantPlacement } from './RemnantPlacement.ts';
import { staircaseYScanAllParts } from './staircaseScan.ts';
import { refineYPositions } from './yRefinement.ts';

const GAP = 1;
/**
 * The place is the upper left corner of the box around the part as turned, not the origin of its
 * polygon.
 */
type Place = readonly [x: number, y: number, part?: Polygon, rotation?: number];

const box = (width: number, height: number, x = 0, y = 0): Polygon => [
  { x, y },
  { x: x + width, y },
  { x: x + width, y: y + height },
  { x, y: y + height },
];
const square = box(10, 10);
const tent: Polygon = [
  { x: 0, y: 10 },
  { x: 5, y: 0 },
  { x: 10, y: 10 },
];

/**
 * The earlier outlines stand for parts that are in the way but don't belong to the copies, so no
 * step finds them in the placed list. A copy's id is its index in the places.
 */
function remnantWith(places: readonly Place[], bin: Polygon = box(200, 100), earlier: Polygon[] = []): Remnant {
  const placer = new RemnantPlacement();
  return {
    binPolygon: bin,
    binBounds: getPolygonBounds(bin),
    padding: GAP,
    externalExclusions: earlier.map((outline) => ({ outline, bounds: getPolygonBounds(outline) })),
    groupIndex: 2,
    scanStep: 0.2,
    coarseScanStep: 4,
    placed: places.map(([x, y, polygon = square, rotation = 0], id) => standing({ id, polygon }, rotation, { x, y })),
    logger: silentLogger,
    isInsideBin: (outline) => placer.polygonInsideBin(outline, bin),
    pause: async () => undefined,
  };
}

/** Where the copies stand, to a tenth; outlines and records must tell the same. */
function placesOf({ placed }: Remnant): number[][] {
  return placed.map(({ bounds, outline, polygon, x, y, path, rotation }) => {
    expect(outline).toEqual(translatePolygon(polygon, x, y));
    expect(polygon).toEqual(rotatePolygon(path.polygon, rotation));
    // Adding 0 turns -0 into 0. A value such as -0.04 rounds to -0, which toEqual tells apart from
    // 0.
    return [bounds.minX, bounds.minY].map((value) => Math.round(value * 10) / 10 + 0);
  });
}

/**
 * Reaching down to 70, it keeps a copy at y 30 from counting as the start of a new row below all
 * others. It begins such a row itself, so it stays.
 */
const low: Place = [0, 60];
// The last copy is the one that may move. Behind a copy ending at 21 it goes to 22; below one
// ending at 10, to 11. At 22.5 it is 1.5 from the others' right edge, under the 2 that make it
// next in line, and at y 9 it is within 2 of their lower edge at 10. The part at 31.4 is 1.4 below
// its neighbour, within the reach of gap plus 0.5. From y 1 a rise of 2 would leave the bin.
test.each<[string, Place[], number[] | null]>([
  [
    'alone on the right: behind the last one',
    [
      [0, 0],
      [11, 0],
      [100, 30],
    ],
    [22, 0],
  ],
  [
    'alone on the left: below the first one',
    [
      [150, 0],
      [161, 0],
      [60, 30],
    ],
    [150, 11],
  ],
  [
    'nothing free around the others: where a scan finds room',
    [
      [0, 0, box(5, 100)],
      [195, 0, box(5, 100)],
      [100, 45],
    ],
    [6, 0],
  ],
  [
    'the next in line stays',
    [
      [0, 0],
      [11, 0],
      [22.5, 30],
    ],
    null,
  ],
  [
    'the first of a new row stays',
    [
      [0, 0],
      [11, 0],
      [15, 9],
    ],
    null,
  ],
  ['a neighbour within its own width holds it', [[0, 0], [100, 30], [120, 30], low], null],
  ['a part close above it holds it', [[0, 0], [100, 20], [100, 31.4], low], null],
  ['nothing that could rise', [[0, 0], [100, 1], low], null],
])('isolated copies: %s', async (_name, places, moved) => {
  const remnant = remnantWith(places);
  const before = placesOf(remnant);
  expect(await reattachIsolatedParts(remnant)).toBe(moved ? 1 : 0);
  expect(placesOf(remnant)).toEqual(moved ? [...before.slice(0, -1), moved] : before);
});

// In the fourth case the earlier part ends at 29, just one gap above the copy at 30. The copy
// placed at 2 to 12 shares its span across but is too far up to hold it, hence the note that y
// needs refining.
test.each<[string, [number, number, number, number], Polygon[], Polygon[], string]>([
  ['at the top', [50, 1, 10, 10], [], [], 'Y:bin_top, X:NONE'],
  ['under a copy', [0.8, 20, 10, 10], [box(10, 9, 0, 10)], [], 'Y:upper_part, X:bin_left'],
  ['under an earlier part', [20, 20, 10, 10], [box(10, 10, 9, 20)], [box(50, 19)], 'Y:exclusion_below, X:left_part'],
  [
    'under an earlier part, although its group goes on above',
    [20, 30, 10, 10],
    [box(10, 10, 20, 2)],
    [box(50, 4, 0, 25)],
    'Y:exclusion_below, X:overlaps_cluster_x (NEEDS_Y_REFINEMENT)',
  ],
  ['in mid-air', [50, 40, 10, 10], [box(10, 10, 100, 0)], [], 'Y:NONE, X:NONE (NEEDS_Y_REFINEMENT)'],
  ['under a step of the remnant', [150, 21, 10, 10], [], [], 'Y:bin_step_edge, X:NONE'],
])('a copy %s: what it rests against', (_name, [x, y, width, height], placed, exclusions, reason) => {
  // The upper edge lies at 0 as far as x 100 and at 20 from there on, so a copy at 150, 21 is one
  // gap below the step and not below the top of the bin.
  const binPolygon = [
    ...box(100, 0).slice(0, 2),
    { x: 100, y: 20 },
    { x: 200, y: 20 },
    { x: 200, y: 100 },
    { x: 0, y: 100 },
  ];
  const check = placementCompleteness(getPolygonBounds(box(width, height, x, y)), {
    binPolygon,
    binBounds: getPolygonBounds(binPolygon),
    placed: placed.map(getPolygonBounds),
    exclusions: exclusions.map(getPolygonBounds),
    gap: GAP,
  });
  expect(check.reason).toBe(reason);
});

test('copies without anything above them rise, each as far as those before it now let it', async () => {
  const remnant = remnantWith([
    [1, 1],
    [1, 30],
    [1, 60],
    [50, 12.3],
  ]);
  // The second rises to 1 + 10 + 1 = 12. The third gets to 23 only because the second has moved by
  // then; measured against its old place at 30 it would have stopped at 41.
  expect(await refineYPositions(remnant)).toBe(2);
  // The last one's upper edge is level with those that rest below the first.
  expect(placesOf(remnant)).toEqual([
    [1, 1],
    [1, 12],
    [1, 23],
    [50, 12.3],
  ]);
});

test('interlocked copies that hold one another down rise as one', async () => {
  const pair = (second: number): Place[] => [
    [0, 0, box(30, 5)],
    [0.1, 9.25, tent],
    [second, 9.25, tent, 180],
  ];
  // As wide as the bar above the tents, so that nothing can pass beside it.
  const corridor = box(30, 60);
  const remnant = remnantWith(pair(6.3), corridor);
  expect(await staircaseYScanAllParts(remnant)).toBe(2);
  // A rise of 3.2 from 9.25 gives 6.05, read as 6.1. With 3.3 only 0.95 would be left to the bar,
  // which ends at 5, and the gap is 1.
  expect(placesOf(remnant)).toEqual([
    [0, 0],
    [0.1, 6.1],
    [6.3, 6.1],
  ]);
});

test('a copy alone passes what is in its way, by no more than half its width', async () => {
  const ceiling = (width: number): Place[] => [
    [0, 0],
    [0, 11, box(width, 3)],
    [0, 40],
  ];
  const corridor = box(42, 100);
  const near = remnantWith(ceiling(3.5), corridor);
  const far = remnantWith(ceiling(40), corridor);
  expect([await staircaseYScanAllParts(near), await staircaseYScanAllParts(far)]).toEqual([1, 1]);
  // Past the bar of 3.5 the copy needs x 4.5, within half its width of 5, and then rises to 11,
  // right below the first square. Past the bar of 40 it would need 41, so it stops at 15, one gap
  // under the bar's lower edge at 14.
  expect([placesOf(near)[2], placesOf(far)[2]]).toEqual([
    [4.5, 11],
    [1, 15],
  ]);
});

// The small block at 28 ends at y 10.5, so a copy has to be at 11.5 or lower to pass under it; it
// ends at 11.6. The right neighbour at 41.2 is only 1.2 from the copy that ends at 40, which is
// enough to hold it.
test.each<[string, Place[], number[] | null]>([
  [
    'the last of a row closes up',
    [
      [0, 0],
      [11, 0],
      [30, 0],
    ],
    [22, 0],
  ],
  [
    'a little lower, if it cannot pass at its own height',
    [
      [0, 10],
      [11, 10],
      [28, 10, box(1, 0.5)],
      [30, 10],
    ],
    [22, 11.6],
  ],
  [
    'nothing within reach',
    [
      [0, 0],
      [11, 0],
      [60, 0],
    ],
    null,
  ],
  [
    'held by a right neighbour',
    [
      [0, 0],
      [11, 0],
      [41.2, 0],
      [30, 0],
    ],
    null,
  ],
  [
    'alone in its row',
    [
      [0, 0],
      [30, 50],
    ],
    null,
  ],
])('slides to the left: %s', async (_name, places, moved) => {
  const remnant = remnantWith(places);
  const before = placesOf(remnant);
  await nestleCompaction(remnant);
  expect(placesOf(remnant)).toEqual(moved ? [...before.slice(0, -1), moved] : before);
});
