import { expect, test } from 'vitest';
import { nestWithOverlapGuard } from './overlapGuard.ts';

const box = (width: number, height: number): [number, number][] => [
  [0, 0],
  [width, 0],
  [width, height],
  [0, height],
];
const parts = [
  { id: 'a', poly: box(10, 10) },
  { id: 'b', poly: box(10, 10) },
];

/** Nests by laying the second part beside the first, `gaps` apart in run after run. */
async function guard(gaps: number[], spacing: number, given = parts) {
  const runs: { spacing: number; rotations: number[]; widths: number[] }[] = [];
  const result = await nestWithOverlapGuard({
    parts: given,
    sheet: { w: 100, h: 100 },
    opt: { spacing, rotations: [0, 180] },
    runNest: async (shrunk, _sheet, options) => {
      const widths = shrunk.map(({ poly }) => Math.max(...poly.map(([x]) => x)) - Math.min(...poly.map(([x]) => x)));
      runs.push({ ...options, widths });
      // Turned by a quarter, the first part reaches from -10 to 0.
      return [
        { id: 'a', x: 10, y: 0, rotation: 90 },
        { id: 'b', x: 10 + gaps[runs.length - 1]!, y: 0 },
      ];
    },
  });
  return { result, runs };
}

test('parts are nested shrunk, and their true outlines checked', async () => {
  const { result, runs } = await guard([-0.05], 1);
  expect(result).toMatchObject({ ok: true, placements: [{ id: 'a' }, { id: 'b' }] });
  expect(runs).toEqual([{ spacing: 1, rotations: [0, 180], widths: [8.8, 8.8] }]);
  // What would vanish is nested as it is, and without a spacing a tenth of a millimetre comes off.
  const thin = await guard([0], 0, [parts[0]!, { id: 'b', poly: box(0.2, 10) }]);
  expect(thin.runs[0]!.widths).toEqual([9.8, 0.2]);
});

test('an overlap is tried again with more spacing, then with right angles, then reported', async () => {
  const { result, runs } = await guard([-0.06, -0.06, -0.06], 1);
  expect(result).toMatchObject({ ok: false, overlaps: [['a', 'b']] });
  expect(runs.map(({ spacing, rotations }) => [spacing, rotations])).toEqual([
    [1, [0, 180]],
    [1.2, [0, 180]],
    [1.2, [0, 90, 180, 270]],
  ]);
  expect((await guard([-1, 0], 1)).result.ok).toBe(true);
});
