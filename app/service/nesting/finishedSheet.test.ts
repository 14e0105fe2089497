import { expect, it } from 'vitest';
import type { Polygon } from '../../shared/geometry/polygon.ts';
import { silentLogger } from '../grid/sampleSheets.ts';
import { removeOverlaps } from './finishedSheet.ts';
import type { GroupResult, PlacedPart } from './records.ts';

const rectangle = (width: number, height: number): Polygon => [
  { x: 0, y: 0 },
  { x: width, y: 0 },
  { x: width, y: height },
  { x: 0, y: height },
];
const copy = (uuid: string, x: number, polygon = rectangle(10, 10)): PlacedPart => ({
  uuid,
  x,
  y: 0,
  rotation: 0,
  polygon,
});

function remaining(...groups: PlacedPart[][]): string[] {
  const results = groups.map((polygons) => ({ placement: { polygons, placed: 99 } })) as GroupResult[];
  removeOverlaps({ groupResults: results, fileNameOf: String, logger: silentLogger });
  return results.map(({ placement }) => `${placement.placed}: ${placement.polygons.map(({ uuid }) => uuid).join(' ')}`);
}

it('takes out the later of two copies that overlap, and keeps what only that one overlapped', () => {
  expect(remaining([copy('a', 0), copy('b', 9)], [copy('c', 18)])).toEqual(['1: a', '1: c']);
});

it('keeps copies in contact', () => {
  expect(remaining([copy('a', 0), copy('b', 10), copy('c', 20 - 1e-9)])).toEqual(['99: a b c']);
  // Along a slanted edge, rounding makes a sliver of them.
  const slanted = (x: number) => [
    { x, y: 0 },
    { x: x + 7.77777777, y: 0 },
    { x: x + 10.1234567, y: 33.3333333 },
    { x: x + 2.34567893, y: 33.3333333 },
  ];
  expect(remaining([copy('a', 0, slanted(0)), copy('b', 0, slanted(7.77777777))])).toEqual(['99: a b']);
  expect(remaining([copy('a', 0, slanted(0)), copy('b', 0, slanted(7.7776))])).toEqual(['1: a']);
});

it('sees the largest of several common areas', () => {
  // The comb's first tooth only touches the bar, its second one reaches in.
  const comb = [0, 0, 30, 0, 30, 15, 20, 15, 20, 5, 10, 5, 10, 10.000001, 0, 10.000001];
  const polygon = Array.from({ length: comb.length / 2 }, (_, i) => ({ x: comb[2 * i]!, y: comb[2 * i + 1]! }));
  const bar = { ...copy('bar', 0, rectangle(30, 10)), y: 10 };
  expect(remaining([copy('comb', 0, polygon), bar])).toEqual(['1: comb']);
});
