import { readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { expect, test } from 'vitest';
import * as mupdf from './mupdf.ts';

const shipped = readFileSync(resolve(import.meta.dirname, '../../app/assets/profiles/sRGB2014.icc'));

function convert(from: mupdf.ColorSpace, to: mupdf.ColorSpace, color: number[]): number[] {
  const pixel = new mupdf.Pixmap(from, [0, 0, 1, 1], false);
  pixel.getPixels().set(color);
  return [...pixel.convertToColorSpace(to).getPixels()];
}

test('the shipped sRGB profile means the colours that every reader calls sRGB', () => {
  const profile = new mupdf.ColorSpace(shipped, 'shipped');
  expect(profile.isRGB()).toBe(true);
  for (let step = 0; step < 64; step++) {
    const color = [step * 4, (step * 52) & 255, (step * 148) & 255];
    const converted = convert(profile, mupdf.ColorSpace.DeviceRGB, color);
    const distance = Math.max(...converted.map((value, i) => Math.abs(value - color[i]!)));
    expect(distance, `${color} became ${converted}`).toBeLessThanOrEqual(1);
  }
  // Pure red is L* 54.3, a* 80.8, b* 69.9; eight bits hold L* of 100 as 255 and shift a* and b* by 128.
  expect(convert(profile, mupdf.ColorSpace.Lab, [255, 0, 0])).toEqual([138, 209, 198]);
});
