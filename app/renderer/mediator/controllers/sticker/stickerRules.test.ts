import { beforeAll, expect, it } from 'vitest';
import en from '../../../../locales/en.json' with { type: 'json' };
import { initI18n } from '../../../../shared/i18n/i18n.ts';
import type { QueuedPartRow } from '../../../../shared/jobs.ts';
import { valuesInUse, valuesOf } from '../../../../shared/settings/fields.ts';
import { stickerSheetFields } from '../../../../shared/settings/stickers.ts';
import { belongsTo, resolutionWarning } from './stickerParts.ts';
import {
  areaInside,
  areasOfMarks,
  copiesFor,
  dieCutRefusal,
  knownSizes,
  nextFolderName,
  placedCopies,
} from './stickerSheetRules.ts';

beforeAll(() => initI18n('en', { en: { translation: en } }));

const part = (fields: Partial<QueuedPartRow>) => ({ origin: 'local', order: null, ...fields }) as QueuedPartRow;

it('shows a web order in the tab of its unit, and everything else in both', () => {
  const tabsOf = (fields: Partial<QueuedPartRow>) =>
    (['diecut', 'sheet'] as const).filter((tab) => belongsTo(tab, part(fields)));
  expect(tabsOf({})).toEqual(['diecut', 'sheet']);
  expect(tabsOf({ origin: 'web', order: {} })).toEqual(['diecut', 'sheet']);
  expect(tabsOf({ origin: 'web', order: { nest_unit: 'sheet' } })).toEqual(['sheet']);
  expect(tabsOf({ origin: 'web', order: { nest_unit: 'shape' } })).toEqual(['diecut']);
});

it.each([
  ['해상도 281dpi (권장 350dpi)', 'Resolution 281 dpi (recommended: 300 dpi)'],
  ['해상도 300.0 DPI (권장 350 DPI)', 'Resolution 300.0 dpi (recommended: 300 dpi)'],
  ['해상도 320dpi (권장 350dpi)', ''],
  ['해상도 부족', 'Insufficient resolution'],
  ['', 'Insufficient resolution'],
])('says of the resolution "%s": "%s"', (fail_reason, warning) => {
  expect(resolutionWarning(part({ verify_status: 'dpi_warning', fail_reason }))).toBe(warning);
  expect(resolutionWarning(part({ fail_reason }))).toBe('');
});

it('offers more copies than a sheet holds, and places them inside the margins with the pages of the PDF in turn', () => {
  const options = valuesOf(stickerSheetFields, { marginLeft: 0, marginTop: 7.5 });
  const pdf = { uuid: 'a', folder: '/a', file: 'original.pdf', size: { w: 50, h: 30 }, pageCount: 3 };
  const copies = copiesFor(areaInside(valuesOf(stickerSheetFields, null)), 2, pdf);
  expect(copies).toHaveLength(282);
  const stored = valuesInUse(stickerSheetFields, { marginLeft: -20, marginTop: -1, gap: -2, regMarkLMargin: -15 });
  expect([areaInside(stored), stored.gap, stored.regMarkLMargin]).toEqual([{ w: 595, h: 395 }, 0, 0]);
  expect(copiesFor({ w: 590, h: 390 }, 2, { ...pdf, size: { w: 300, h: 300 } })).toHaveLength(10);

  const turned = { ...copies[1]!, x: 10.004, y: 2, w: 30, h: 50, rotated: true };
  const placed = placedCopies([turned, turned, turned, turned], pdf, options);
  expect(placed[1]).toEqual({ folder: '/a', file: 'original.pdf', page: 1, x: 10, y: 9.5, w: 30, h: 50, rot: 90 });
  expect(placed.map(({ page }) => page)).toEqual([0, 1, 2, 0]);
});

it.each([
  ['lines', {}, [30, 10.5], [10.5, 30]],
  ['short lines', { regMarkLLength: 0, registerMark: 0 }, [10.5, 10.5], [10.5, 10.5]],
  ['discs', { registerMarkType: 'circle' }, [7.5, 7.5]],
  ['discs without a size', { registerMarkType: 'circle', registerMark: 0 }],
  ['none', { registerMarkEnabled: false }],
])('leaves the corners to the register marks: %s', (_name, record, ...reaches) => {
  const areas = areasOfMarks(valuesOf(stickerSheetFields, record));
  const atUpperLeft = areas.filter(({ maxX, maxY }) => maxX < 290 && maxY < 190);
  expect(atUpperLeft.map(({ maxX, maxY }) => [maxX, maxY])).toEqual(reaches);
  expect(areas).toHaveLength(4 * reaches.length);
});

it('numbers the folders of a day', () => {
  expect(nextFolderName([])).toBe('0001');
  expect(nextFolderName(['0007', '0012_old', 'notes.txt', '-40'])).toBe('0013');
  expect(nextFolderName(['9999'])).toBe('10000');
});

it('lets a die-cut be any size that leaves a millimetre around the sticker, also after a larger one', () => {
  const ticket = { pdf_size: { widthMm: 39.5, heightMm: 39.5 }, cutlineOffset: 3, kissCutOffset: 2 };
  const known = knownSizes(ticket, { w: 60, h: 60 });
  expect(known.kissCut).toEqual({ w: 37.5, h: 37.5 });
  expect(dieCutRefusal({ w: 40, h: 40 }, known)).toEqual({
    text: 'stickerSheetNest.dieCutVsStickerWarn',
    values: { origW: 39.5, origH: 39.5, w: 40, h: 40, minW: 40.5, minH: 40.5 },
  });
  expect(dieCutRefusal({ w: 50, h: 41 }, known)).toBeNull();
  expect(dieCutRefusal({ w: Number.NaN, h: 41 }, known)?.text).toBe('stickerSheetNest.invalidSize');

  const unmeasured = knownSizes({ cutlineOffset: 3, kissCutOffset: 2 }, { w: 41.6, h: 30 });
  expect(dieCutRefusal({ w: 40, h: 40 }, unmeasured)).toMatchObject({
    text: 'stickerSheetNest.dieCutVsKissWarn',
    values: { kissW: 39.6, minW: 40.6, minH: 29 },
  });
  expect(dieCutRefusal({ w: 1, h: 1 }, knownSizes({ kissCutOffset: null }, { w: 9, h: 9 }))).toBeNull();
});
