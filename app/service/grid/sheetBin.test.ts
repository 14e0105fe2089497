/*
 * Checks the bin that a sheet's border and register marks leave, by its corner count, its box, its
 * distance from a mark and what was logged. `binOf` merges a job with the default options, sends
 * it through `sheetLayout` and `sheetBin`, and returns the bin with a logger of spies. The
 * expected lengths are written in millimetres and converted by `mm`.
 */
import { expect, test, vi } from 'vitest';
import { getPolygonBounds, pointToSegmentDistance } from '../../shared/geometry/polygon.ts';
import { defaultNestOptions } from '../../shared/mediator/defaultOptions.ts';
import { perMM } from '../../shared/units.ts';
import { type SheetChoices, sheetBin, sheetLayout } from './sheetBin.ts';

/**
 * The ratio 0.1 is written out, while `sheetLayout` reads `nestRatio` from the options: the two
 * agree only as long as the default is 0.1.
 */
const mm = (length: number) => length * perMM * 0.1;
const binOf = (job: SheetChoices, productType = 'keyring', type: 'circle' | 'L' | 'none' = 'circle', growth = 0) => {
  const logger = { warn: vi.fn(), error: vi.fn() };
  // `registerMarkEnabled` switches off lines only; round marks go when their diameter is 0. So
  // 'none' keeps the type L, which leaves a sticker sheet with neither kind.
  const marks =
    type === 'none' ? { registerMarkType: 'L' as const, registerMarkEnabled: false } : { registerMarkType: type };
  const bin = sheetBin(sheetLayout(job, { ...defaultNestOptions(), ...marks }, productType), logger, growth);
  return { bin, logger };
};

// A round notch replaces a corner of the rectangle by a quarter of a 32-cornered circle, both ends
// included: 9 corners, 36 in all. Lines leave 5 at each, 20 in all. A border of 200 uses up the
// height of 400, so the whole sheet comes back, without notches.
test.each([
  ['round marks', {}, 'keyring', 'L', { corners: 36, left: 5 }],
  ['lines at the corners of a sticker sheet', {}, 'Sticker', 'L', { corners: 20, left: 5 }],
  ['lines within the border', { sheetPadding: 40 }, 'sticker', 'L', { corners: 4, left: 40 }],
  ['a sticker sheet without marks', {}, 'sticker', 'none', { corners: 4, left: 5 }],
  ['lines whatever the diameter of round marks', { registerMark: 0 }, 'sticker', 'L', { corners: 20, left: 5 }],
  ['round marks on a sticker sheet', {}, 'sticker', 'circle', { corners: 36, left: 5 }],
  ['marks switched off', { registerMark: 0 }, 'keyring', 'circle', { corners: 4, left: 5 }],
  ['no border', { sheetPadding: 0 }, 'keyring', 'circle', { corners: 36, left: 0 }],
  ['a border that leaves nothing', { sheetPadding: 200 }, 'keyring', 'circle', { corners: 4, left: 0 }],
  ['a mark as large as the sheet', { registerMark: 900 }, 'keyring', 'circle', { corners: 4, left: 5, warned: true }],
  [
    'a mark that cannot be measured',
    { registerMarkMargin: Number.NaN },
    'keyring',
    'circle',
    { corners: 4, left: 5, failed: true },
  ],
] as const)('%s', (_name, job, productType, type, { corners, left, ...expected }) => {
  const { bin, logger } = binOf(job, productType, type);
  const bounds = getPolygonBounds(bin);
  expect(bin).toHaveLength(corners);
  // Notches take only the corners, so the straight edges between them still show the border on all
  // four sides.
  expect([bounds.minX, bounds.minY, bounds.maxX, bounds.maxY].map((value) => value.toFixed(2))).toEqual(
    [mm(left), mm(left), mm(600 - left), mm(400 - left)].map((value) => value.toFixed(2)),
  );
  // Rows that name neither flag expect both to be false, so an unexpected warning or error fails
  // them too.
  expect({ warned: logger.warn.mock.calls.length > 0, failed: logger.error.mock.calls.length > 0 }).toEqual({
    warned: false,
    failed: false,
    ...expected,
  });
});

test.each([{}, { sheetPadding: 0 }, { sheetPadding: 15 }, { registerMark: 4, registerMarkMargin: 12 }])(
  'parts stay a gap away from the register marks, also where their outlines may reach into the border: %j',
  (job) => {
    const { bin } = binOf(job, 'keyring', 'circle', 0.07);
    expect(getPolygonBounds(bin).minX).toBeCloseTo(mm(job.sheetPadding ?? 5) - 0.07, 3);
    const { registerMark = 10, registerMarkMargin = 2.5 } = job as SheetChoices;
    const centre = mm(registerMarkMargin + registerMark / 2);
    // With the defaults the mark's centre is at 7.5 and the bin's corner at 5, 3.54 apart on the
    // diagonal. The notch radius is 3.54 + 5 + 2.1 = 10.64, which leaves 7.1 from the centre, or
    // 2.1 from the mark's rim. For index 0, `at(-1)` supplies the closing edge.
    const distances = bin.map((corner, index) =>
      pointToSegmentDistance({ x: centre, y: centre }, corner, bin.at(index - 1)!),
    );
    // The notch has straight sides, which pass a hair's breadth closer than its corners.
    expect(Math.min(...distances) - mm(registerMark / 2)).toBeGreaterThan(mm(2.1 - 0.1));
  },
);
