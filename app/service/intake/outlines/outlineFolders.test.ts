/*
 * Checks the rules for folders and names of outline copies: where a customer's folder lies below
 * the gathering one, which folders get in the way of the chosen one, and which names belong to the
 * same copy. Paths are built with resolve and join, so that they suit the platform's separators.
 */
import { join, resolve } from 'node:path';
import { expect, test } from 'vitest';
import { outlineNameFor, outlineNameVariant } from '../../../shared/intake/madeNames.ts';
import { outlinePathConflict, outlineRelDir } from './outlineFolders.ts';

const intake = resolve('/shop/intake');

// Outside the save folder, or without one, just the folder's own name is left. '..Kim' is an
// ordinary name and no step upwards.
test.each([
  [intake, join(intake, '2026/05/Kim'), join('2026', '05', 'Kim')],
  [intake, intake, ''],
  [intake, resolve('/elsewhere/Kim'), 'Kim'],
  [` ${intake} `, join(intake, '..Kim'), '..Kim'],
  ['', join(intake, 'Kim'), 'Kim'],
])('with files saved to "%s", copies of those in "%s" go to "%s"', (savePath, folder, below) => {
  expect(outlineRelDir(savePath, folder)).toBe(below);
});

// A folder whose name merely begins like the save folder's is no conflict, and blank paths are
// passed over.
test.each([
  [intake, { key: 'savePath', relation: 'same' }],
  [`${join(intake, 'copies')}/`, { key: 'savePath', relation: 'inside' }],
  [resolve('/shop/watched'), { key: 'imposeWatch', relation: 'above' }],
  [`${intake} copies`, null],
  ['', null],
])('copies gathered in "%s" stand in the way of %o', (dir, conflict) => {
  const others = { printCopyPath: '', imposePath: ' ', imposeSingle: '', imposeWatch: resolve('/shop/watched/in') };
  expect(outlinePathConflict(dir, { savePath: intake, ...others })).toEqual(conflict);
});

test('copies of one file in both forms are known by their names', () => {
  const whole = 'a_보정_아웃라인.pdf';
  const partial = outlineNameFor(whole, 'partial');
  expect(partial).toBe('a_보정_아웃라인_일부.pdf');
  expect(outlineNameVariant(whole, 'a_보정_아웃라인_일부 (2).pdf')).toBe(true);
  expect(outlineNameVariant(partial, whole)).toBe(true);
  // An equal name is no variant; removeOldVariant relies on this to spare a copy that kept its
  // name.
  expect(outlineNameVariant(whole, whole)).toBe(false);
  expect(outlineNameVariant(whole, 'b_보정_아웃라인_일부.pdf')).toBe(false);
  expect(outlineNameVariant('a.pdf', 'a_일부.pdf')).toBe(false);
});
