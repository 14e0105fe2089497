/*
 * Checks that the nesting settings survive the way from a stored record into the form and back,
 * and that laser options are refused or warned about where they should be. The first tests go
 * through `save`, which opens a record, changes some fields and builds the new record, so both
 * directions are tested together. The laser tests build a form with `laser` and hand the options
 * read from it to `cutProblem` and `cutWarnings`.
 */
import { expect, it } from 'vitest';
import type { NestingOptionsRecord } from '../../../../shared/settingsRecords.ts';
import { cutlineNamesOf, layersOf } from '../common/outputLayers.ts';
import { cutProblem, cutWarnings, readCutOptions } from './cutOptions.ts';
import { formOf, type NestingForm, nestingRecordOf } from './nestingForm.ts';

/**
 * Layer names handed to `layersOf`. With no stored cut line name, 'Cut Line' becomes the name of
 * the fixed first layer.
 */
const names = { cutline: 'Cut Line', others: ['Front', 'Back', 'White'] };

/** What is stored when a record is opened, these fields are changed, and the window saves. */
function save(stored: NestingOptionsRecord | null, changes: Partial<NestingForm> = {}): NestingOptionsRecord {
  // The order of the spreads matters: a stored output path replaces '/out', and `changes` come
  // last so that they win over both. The cast is needed because `formOf` leaves out folders that
  // no record names.
  const form = { hotFolderPath: '/in', outputPath: '/out', ...formOf(null, stored), ...changes } as NestingForm;
  // Both lists come from the stored record, so `changes` to the form cannot alter cut line names
  // or layers.
  const lists = { cutlineNames: cutlineNamesOf(stored), layers: layersOf(stored, names) };
  return nestingRecordOf(form, lists, stored, {}, names.cutline);
}

it('stores defaults for a first save, and gives back what an earlier one stored', () => {
  const first = save(null);
  expect(first).toMatchObject({
    width: 600,
    height: 400,
    gap: 2,
    nfpRotations: '0,180',
    registerMark: 5,
    registerMark2: 0,
    registerMarkMargin: 2.5,
    whiteUnderEnabled: false,
    binPadding: 5,
    cutMode: 'original',
    cutRgb: { r: 255, g: 0, b: 0 },
    qtyRule: 'none',
    layers: [{ name: 'Cut Line', fixed: true }, { name: 'Front' }, { name: 'Back' }, { name: 'White' }],
  });
  // Saving a changed record without touching the form must return it whole. `savedAt` is blanked
  // on both sides because each save writes the current time.
  const chosen = { ...first, width: 700, gap: 0.5, cutMode: 'qk', cutWidthMode: 'custom', cutWidthMm: 0.02 } as const;
  expect({ ...save(chosen), savedAt: '' }).toEqual({ ...chosen, savedAt: '' });
});

it('knows where 0 is a value and where it means the default', () => {
  // The form holds text, so these are typed zeros. A gap, a bin padding or a position of 0 gives
  // the default, while the mark margin and the white size keep 0.
  const zeros = { gap: '0', binPadding: '0', registerMarkMargin: '0', whiteUnderSize: '0', qtyPosition: '0' };
  expect(save(null, zeros)).toMatchObject({
    gap: 2,
    binPadding: 5,
    registerMarkMargin: 0,
    whiteUnderSize: 0,
    qtyPosition: 4,
  });
  expect(save(null, { gap: '-5', binPadding: '-1', registerMark: '-3' })).toMatchObject({
    gap: 2,
    binPadding: 5,
    registerMark: 5,
  });
  // The larger mark size is stored first, whichever field it was typed in: 3 and 8 become 8 and 3.
  expect(save(null, { registerMark: '3', registerMark2: '8' })).toMatchObject({ registerMark: 8, registerMark2: 3 });
  // Switching the marks off zeroes their sizes and turns the white under them off too, although
  // the form asked for it.
  const withoutMarks = save(null, { registerMarkEnabled: false, whiteUnderEnabled: true });
  expect(withoutMarks).toMatchObject({
    registerMark: 0,
    registerMark2: 0,
    registerMarkMargin: 0,
    whiteUnderEnabled: false,
  });
  // The stored zeros must not come back as sizes. `formOf` drops them for marks that are off, so
  // the defaults 5, 0 and 2.5 fill the fields.
  expect(save(withoutMarks, { registerMarkEnabled: true })).toMatchObject({
    registerMark: 5,
    registerMark2: 0,
    registerMarkMargin: 2.5,
  });
});

it('reads records of earlier versions, and carries on what no field shows any more', () => {
  const old = { cutline1: ' A ', cutline2: 'B', spotColorEnabled: false, spotC: 30, forgotten: 1 };
  const saved = save(old);
  expect(saved).toMatchObject({
    cutlineNames: ['A', 'B'],
    cutline1: 'A',
    cutline3: '',
    spotColorEnabled: false,
    spotC: 30,
  });
  // Only the listed legacy keys are carried over, and only if the loaded record has them:
  // `forgotten` is not listed, and `spotM` was not there.
  expect(saved).not.toHaveProperty('forgotten');
  expect(saved).not.toHaveProperty('spotM');
  expect(saved.layers?.[0]).toEqual({ name: 'A', fixed: true });
  // Names are trimmed before empty and repeated ones are dropped, so 'A ' and 'A' count as one.
  expect(save({ cutlineNames: ['A ', '', 'A'] }).cutlineNames).toEqual(['A']);
  // Each colour component is judged alone: 1.5 and -1 fall back to the 255 and 0 of the default
  // red, while 7 stays.
  expect(formOf(null, { cutMode: 'new' as 'qk', cutRgb: { r: 1.5, g: 7, b: -1 } })).toMatchObject({
    cutMode: 'original',
    cutR: '255',
    cutG: '7',
    cutB: '0',
  });
});

const laser = (changes: Partial<NestingForm>) =>
  readCutOptions({ ...(formOf(null, { cutMode: 'qk' }) as NestingForm), ...changes });

// Each row gives a case name, the changed fields and the expected text key, or undefined for no
// problem. The second row has a bad colour and no width, which fixes that the colour is reported
// first. In the row of marks that would be cut, the cut colour becomes 0, 0, 255, the same blue
// that the marks have by default.
it.each<[string, Partial<NestingForm>, string | undefined]>([
  ['valid', { cutR: '007' }, undefined],
  ['a colour that is none', { cutR: '256', cutWidthMode: 'custom', cutWidthMm: '' }, 'settings.cutRgbInvalid'],
  ['half a colour step', { cutR: '1.5' }, 'settings.cutRgbInvalid'],
  ['no width', { cutWidthMode: 'custom', cutWidthMm: '0' }, 'settings.cutWidthInvalid'],
  ['a mark without colour', { cutPdfMarkMode: 'outline', cutMarkB: '' }, 'settings.cutRgbInvalid'],
  [
    'marks that would be cut',
    { cutPdfMarkMode: 'outline', cutR: '0', cutB: '255' },
    'settings.cutPdfMarkConflictOutline',
  ],
  ['black marks, black cuts', { cutPdfMarkMode: 'trotec', cutR: '0' }, 'settings.cutPdfMarkConflictTrotec'],
  ['no laser', { cutMode: 'original', cutR: '300' }, undefined],
])('refuses laser options that cannot be cut: %s', (_case, changes, problem) => {
  expect(cutProblem(laser(changes))?.text).toBe(problem);
});

it('warns of lines that a laser may engrave', () => {
  const width = (cutWidthMm: string) =>
    cutWarnings(laser({ cutWidthMode: 'custom', cutWidthMm, cutPdfMarkMode: 'outline' }));
  expect(width('0.03')).toMatchObject({ width: true, markWidth: true });
  expect(width('0.0254')).toMatchObject({ width: false, markWidth: false });
  expect(cutWarnings(laser({ cutWidthMode: 'original' }))).toMatchObject({ width: true, markWidth: false });
  // With the laser off nothing may be flagged, even though the width mode alone would warn and the
  // red component is empty.
  const off = { cutMode: 'original', cutWidthMode: 'original', cutPdfMarkMode: 'trotec', cutR: '' };
  expect(Object.values(cutWarnings(laser(off))).some(Boolean)).toBe(false);
});
