/*
 * Checks which numbers the strip shows at its limit of twelve sheets and above it.
 */
import { expect, it } from 'vitest';
import { stripNumbers } from './sheetStrip.ts';

it('shows twelve sheets all, and of more those that matter', () => {
  expect(stripNumbers(12, 5, [])).toHaveLength(12);
  // 28 is the fifth problem and gets no button.
  expect(stripNumbers(30, 15, [7, 20, 22, 25, 28])).toEqual([1, 2, 3, 7, 14, 15, 16, 20, 22, 25, 30]);
  expect(stripNumbers(13, 13, [])).toEqual([1, 2, 3, 12, 13]);
});
