import { expect, it } from 'vitest';
import { t } from '../../../i18nRenderer.ts';
import { figuresOf, megabytesOf, resultWarnings } from './completionFigures.ts';
import { diagnoseNoParts } from './noParts.ts';
import { isCompletePng, pngSize } from './png.ts';

const sheet = { width: 600, height: 400 };

it('shows the figures of a result, and sound ones for what it does not tell', () => {
  const result = { totalParts: 41, durationMs: 1500, binWidth: 300, binHeight: 0, nestedPdfSize: 1048576 };
  expect(figuresOf({ ...result, nestingYield: 61.14 }, sheet)).toEqual({
    parts: '41',
    seconds: '2',
    sheet: '300 x 400',
    megabytes: '1.0',
    fillRate: '61.1',
  });
  expect(figuresOf({ durationMs: 1499 }, sheet)).toEqual({
    parts: '0',
    seconds: '1',
    sheet: '600 x 400',
    megabytes: '0.0',
    fillRate: '0.0',
  });
  expect([0, 50 * 1024, 104_000, 105_000, Number.NaN].map(megabytesOf)).toEqual(['0.0', '0.05', '0.10', '0.1', '0.0']);
});

it('warns of a sheet whose cut lines have no ink of their own', () => {
  const sound = { leftOver: [], missingFonts: [], lacksCutInk: false };
  expect(resultWarnings(sound)).toEqual([]);
  expect(resultWarnings({ ...sound, lacksCutInk: true })).toEqual([t('nest.lacksCutInk')]);
});

it('says why a list offers nothing to nest', () => {
  const part = { folderPath: '', fileName: '', ready: true, failed: false, quantity: 0 };
  const failed = { ...part, failed: true };
  const reasonOf = (...entries: (typeof part)[]) => diagnoseNoParts(entries).reason;
  expect([reasonOf(), reasonOf(failed, failed), reasonOf(failed, part), reasonOf(part)]).toEqual([
    'empty',
    'all_failed',
    'mixed',
    'zero_qty',
  ]);
  expect(diagnoseNoParts([failed, { ...part, ready: false }])).toMatchObject({ total: 2, failed: 1, processing: 1 });
});

it('takes a PNG only when it is written to its end', () => {
  const png = 'iVBORw0KGgoAAAANSUhEUgAAAAIAAAADCAIAAAA2iEnWAAAAEElEQVR4nGP4z8AAQkCKAQAe7gP9JRzTfwAAAABJRU5ErkJggg==';
  expect([isCompletePng(png), pngSize(png)]).toEqual([true, { width: 2, height: 3 }]);
  expect([png.slice(0, -12), png.slice(0, 16), '', '%'].map(isCompletePng)).toEqual([false, false, false, false]);
  expect([pngSize(btoa('no picture, but long enough for one')), pngSize('%')]).toEqual([null, null]);
});
