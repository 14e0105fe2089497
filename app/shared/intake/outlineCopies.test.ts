/*
 * Checks how stored settings lead to the folder of the copies, which thread counts survive
 * reading, and how engine reasons are grouped. Each settings case runs on the raw record and again
 * on what `valuesOf` makes of it, so values filled in there must not change the folder.
 */
import { expect, test } from 'vitest';
import { customerIntakeFields } from '../settings/customerIntake.ts';
import { valuesOf } from '../settings/fields.ts';
import { keptKind, outlineDestOf } from './outlineCopies.ts';

test.each([
  [{ outlineSeparate: false, outlinePath: '/copies' }, ''],
  [{ outlineSeparate: true, outlinePath: ' /copies ' }, '/copies'],
  [{ outlineSeparate: true }, ''],
  [{ outlinePath: ' /copies ' }, '/copies'],
  [{ outlinePath: '  ' }, ''],
  [null, ''],
])('copies of the settings %o go to "%s"', (record, folder) => {
  expect(outlineDestOf(record)).toBe(folder);
  expect(outlineDestOf(valuesOf(customerIntakeFields, record))).toBe(folder);
});

test('only as many threads compare pages as a computer can have', () => {
  const read = (stored: unknown) => valuesOf(customerIntakeFields, { outlineGateWorkers: stored }).outlineGateWorkers;
  expect([3, '3', 0, 7, 2.5, '', true, {}].map(read)).toEqual([3, 3, ...Array(6).fill('auto')]);
});

test('reasons of the engine fall into groups', () => {
  const reasons = [
    'gate: page too large',
    'gate: differs',
    'substitute mismatch',
    'visible blank',
    'left: note',
    'odd',
  ];
  // 'gate: page too large' also begins with 'gate', so `keptKind` has to test the longer prefix
  // first; 'odd' matches no prefix and lands in the last group.
  expect(reasons.map(keptKind)).toEqual(['large', 'gate', 'gate', 'blank', 'left', 'unsupported']);
});
