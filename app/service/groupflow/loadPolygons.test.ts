/*
 * Checks that turns are dealt out by a count running over all copies, and how a rotation setting
 * becomes a list of angles.
 */
import { expect, test, vi } from 'vitest';
import type { NestItem } from '../../shared/nest/groupedItems.ts';
import { shapes } from '../grid/sampleSheets.ts';
import { loadPolygons } from './loadPolygons.ts';
import { sampleJob } from './sampleJob.ts';
import { rotationAngles } from './turns.ts';

test('the turns go round over all copies, and a part without a file uses none up', async () => {
  const job = sampleJob([
    [
      { name: 'A', outline: shapes.letterL(30), quantity: 3 },
      { name: 'B', outline: shapes.heart(30), quantity: 2 },
    ],
  ]);
  const [a, b] = job.order.groupedItems['Group_0']! as [NestItem, NestItem];
  // The 7 copies of this item are never made, so the first B is copy number 3 and gets 270 as if
  // the item were absent.
  const missing = { ...a, uuid: 'missing', quantity: 7 };
  const instances = await loadPolygons(job, [a, missing, b]);
  expect(instances.map(({ uuid, rotation }) => `${uuid} ${rotation}`)).toEqual([
    'A 0',
    'A 90',
    'A 180',
    'B 270',
    'B 0',
  ]);
  // Turning about the origin leaves a point there in place; the hypotenuse also hides a negative
  // zero, which toBe(0) would refuse.
  for (const { polygon } of instances) expect(Math.hypot(polygon[0]!.x, polygon[0]!.y)).toBe(0);
  // Each call starts its count anew, so B on its own begins at 0.
  expect((await loadPolygons(job, [b])).map(({ rotation }) => rotation)).toEqual([0, 90]);
});

// A number given as text counts like a number, while 3 and a missing setting fall back to the
// single angle 0 with one warning.
test.each([
  [[30, 60], [30, 60], 0],
  [2, [0, 180], 0],
  ['4', [0, 90, 180, 270], 0],
  [3, [0], 1],
  [undefined, [0], 1],
])('a rotation setting of %j means %j', (setting, angles, warnings) => {
  const warn = vi.fn();
  expect(rotationAngles(setting, { warn })).toEqual(angles);
  expect(warn).toHaveBeenCalledTimes(warnings);
});
