/*
 * Checks the grid scan on small rectangles where each place can be worked out by hand, then the
 * rule by which one failed part rules out later ones. The scan tests run against a sample job,
 * while the rule is asked directly through `FailedParts`.
 */
import { expect, test } from 'vitest';
import type { Polygon } from '../../shared/geometry/polygon.ts';
import type { NestOptions } from '../../shared/mediator/defaultOptions.ts';
import { PlacementBase } from '../placement/PlacementBase.ts';
import { FailedParts, type TurnablePart } from './FailedParts.ts';
import { placePartsWithGridScan } from './gridScan.ts';
import { rectangle, sampleJob } from './sampleJob.ts';

// The standing rectangle ends at 3, so with a gap of 1 the first part starts at 4 and ends at 8,
// and the second reaches from 9 to 13. The third would start at 14, beyond the bin's 13.1.
test('parts keep the gap from each other and from what stands there already', () => {
  const parts = ['a', 'b', 'c'].map((uuid) => ({ uuid, polygon: rectangle(4, 4), rotation: 0 }));
  const options = { padding: 1, exclusions: [rectangle(3, 4)] };
  const placed = placePartsWithGridScan(sampleJob([]), parts, rectangle(13.1, 5), options);
  expect(placed.map(({ uuid, x }) => `${uuid} ${x.toFixed(3)}`)).toEqual(['a 4.000', 'b 9.000']);
});

// Lying, the part is 9 wide and the bin only 5, so 270 is the one turn that fits. It is added to
// the part's own 180, and the sum of 450 is not brought below 360.
test('a part that must be turned is, and keeps its whole turn', () => {
  const job = sampleJob([], { nfpRotations: [0, 180, 270] });
  const part = { uuid: 'a', polygon: rectangle(9, 4), rotation: 180 };
  const placed = placePartsWithGridScan(job, [part], rectangle(5, 12), { padding: 1, exclusions: [] });
  expect(placed).toMatchObject([{ rotation: 450, _source: 'GridScan' }]);
});

/**
 * The area is given apart from the polygon, so a case can vary it alone: `open` covers 90, yet one
 * case below states 110.
 */
const part = (uuid: string, polygon: Polygon, area: number, rotations = [0, 90]): TurnablePart => {
  return { uuid, polygon, area, rotations, rotation: 0 };
};
/** Like a C. */
const open = [...rectangle(12, 12), { x: 0, y: 9 }, { x: 9, y: 9 }, { x: 9, y: 3 }, { x: 0, y: 3 }];

// The failed part is 10 by 10 with an area of 100. The box of `open` holds it, but its arms are
// only 3 wide, so just `bbox` rules that one out. The 9 by 14 part has more area but is too narrow
// to hold it.
test.each<[string, TurnablePart, NestOptions['gridScanFootprintMode'][]]>([
  ['another copy', part('failed', rectangle(10, 10), 100), ['bbox', 'containment', 'identical']],
  ['a larger part', part('other', rectangle(11, 12), 132), ['bbox', 'containment']],
  ['a larger part in which the failed one does not fit', part('other', open, 110), ['bbox']],
  ['a narrower part', part('other', rectangle(9, 14), 126), []],
  ['a part of less area', part('other', open, 90), []],
  ['a copy that may turn otherwise', part('failed', rectangle(10, 10), 90, [0, 45]), []],
])('after a failure, %s is left out as the user chose', (_name, next, modes) => {
  // Each mode starts with a fresh record of failures. The modes left over keep this order, which
  // the lists in the table must follow.
  const leftOut = (['bbox', 'containment', 'identical'] as const).filter((mode) => {
    const failed = new FailedParts(mode, new PlacementBase());
    failed.add(part('failed', rectangle(10, 10), 100));
    return failed.tellAgainst(next);
  });
  expect(leftOut).toEqual(modes);
});
