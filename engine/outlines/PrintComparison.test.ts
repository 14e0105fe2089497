/*
 * Tries `arePicturesAlike` on small drawn pictures: shifts and soft edges that smoothing can cause
 * must pass, while lost or paler ink must not.
 */
import { expect, test } from 'vitest';
import type { SecondPicture } from '../pdf/pdfium.ts';
import { arePicturesAlike } from './PrintComparison.ts';

type Box = [left: number, top: number, width: number, height: number, value: number];

/** Boxes of ink on white. */
function picture(...boxes: Box[]): SecondPicture {
  // Three blocks of 32 pixels each way, so that the sums for whole blocks are checked too.
  const [width, height] = [96, 96];
  const pixels = Buffer.alloc(width * height * 4, 255);
  for (const [left, top, boxWidth, boxHeight, value] of boxes) {
    for (let row = top; row < top + boxHeight; row++) {
      pixels.fill(value, (row * width + left) * 4, (row * width + left + boxWidth) * 4);
    }
  }
  return { width, height, pixels };
}

const STEM: Box = [20, 20, 3, 30, 0];
const PALE: Box = [20, 20, 3, 30, 170];

// A pixel may find its match one pixel away, which a stem moved by three pixels does not offer.
test.each<[what: string, isAlike: boolean, before: Box[], after: Box[]]>([
  ['the same', true, [STEM], [STEM]],
  ['moved by one pixel', true, [STEM], [[21, 20, 3, 30, 0]]],
  ['a softer edge', true, [STEM], [STEM, [23, 20, 1, 30, 150]]],
  ['moved by three pixels', false, [STEM], [[23, 20, 3, 30, 0]]],
  ['a full stop less', false, [STEM, [40, 48, 2, 2, 0]], [STEM]],
  ['a pale stem less', false, [PALE], []],
  ['another tint', false, [[10, 10, 60, 60, 120]], [[10, 10, 60, 60, 150]]],
])('%s: prints alike is %s', (_, isAlike, before, after) => {
  expect(arePicturesAlike(picture(...before), picture(...after))).toBe(isAlike);
  // The answer must not depend on which picture comes first.
  expect(arePicturesAlike(picture(...after), picture(...before))).toBe(isAlike);
});
