/*
 * Pins down how typed fields become stored values, how a record fills the fields, and which cut
 * names are accepted. The functions are called directly on plain objects, without a window. The
 * first table imitates recordToSave by laying typed values over the form content of a loaded
 * record; the last test follows layer names through saving and opening again.
 */
import { expect, it } from 'vitest';
import { type FormOf, formContent, storedContent } from '../../../../../shared/settings/fields.ts';
import { type DieCutOptions, dieCutFields } from '../../../../../shared/settings/stickers.ts';
import { checkedCutNames, layersToSave, otherLayersOf, type TypedCutNames, valuesToSave } from './stickerForm.ts';

type Form = Partial<FormOf<typeof dieCutFields>>;

// Each row gives what is typed, what must be stored and, optionally, the record that was loaded.
// An omitted record is an empty one, so the defaults fill the fields not typed.
it.each<[typed: Form, stored: Partial<DieCutOptions>, loaded?: object]>([
  // 0 and an empty field stand for the usual value, which need not be the one that the window starts with.
  [
    { gap: '0', binPadding: '', maskOffset: '0', targetSizeMm: '0', cutlineOffset: '0', kissCutOffset: '' },
    { gap: 2, binPadding: 5, maskOffset: 0.01, targetSizeMm: 120, cutlineOffset: 3, kissCutOffset: 2 },
  ],
  [
    { registerMark: '', registerMarkMargin: '0' },
    { registerMark: 5, registerMarkMargin: 2.5 },
  ],
  [
    { gap: '-1.5', cutlineOffset: '-2' },
    { gap: -1.5, cutlineOffset: -2 },
  ],
  [
    { registerMarkEnabled: false, regMarkLLength: '12' },
    { registerMark: 0, registerMark2: 0, registerMarkMargin: 0, regMarkLLength: 12 },
  ],
  [{ registerMark: '4' }, { registerMark: 4, registerMark2: 0 }, { registerMark: 0, registerMark2: 0 }],
  // What no field shows is carried on, and what is the same for all is written anew.
  [
    { registerMarkType: 'circle' },
    { registerMark: 9, registerMark2: 6, whiteUnderEnabled: true, whiteUnderSpotName: 'White', cutline1: 'Knife' },
    { registerMark: 6, registerMark2: 9, whiteUnderEnabled: true, whiteUnderSpotName: 'White', cutline1: ' Knife ' },
  ],
  [
    {},
    { whiteUnderEnabled: false, cutlineWidth: 0.1, borderMargin: 8 },
    { whiteUnderEnabled: true, cutlineWidth: 4, borderMargin: 8 },
  ],
])('stores %j as %j', (typed, stored, loaded = {}) => {
  // toMatchObject checks only the keys a row names; other stored values may differ unnoticed.
  expect(valuesToSave(dieCutFields, { ...formContent(dieCutFields, loaded), ...typed })).toMatchObject(stored);
});

it('fills in what the record holds, also a 0, and leaves the other fields as they are', () => {
  const record = { gap: 0, registerMark: 0, cutlineOffset: null, kissCutEnabled: 'yes' };
  // gap and registerMark show that 0 is a value and not a gap in the record. The null
  // cutlineOffset is left out of the result, 'yes' is no boolean and gives false, and
  // registerMarkType is absent but always shown, so it gets 'L'.
  expect(storedContent(dieCutFields, record, ['kissCutEnabled', 'registerMarkType'])).toEqual({
    gap: '0',
    registerMark: '0',
    kissCutEnabled: false,
    registerMarkType: 'L',
  });
});

/**
 * Equal to the usual names that otherLayersOf falls back to, which the last test relies on.
 */
const layers = { marks: 'Register Mark', image: 'Image' };

// Reserved names count in spot mode only: 'cyan' is refused there, yet 'Cyan' passes with cmyk.
// The clash with a layer depends on case, so 'Image' fails and 'image' passes. A kiss name equal
// to the die name is a fault with the kiss cut on; with it off, the stored name is taken instead.
it.each<[typed: Partial<TypedCutNames>, hasKissCut: boolean, answer: string]>([
  [{ die: ' Knife ' }, true, 'Knife, Perf'],
  [{ kiss: 'Cut' }, true, 'kiss: Duplicate'],
  [{ kiss: 'Cut' }, false, 'Cut, Stored'],
  [{ kiss: '' }, false, 'Cut, Stored'],
  [{ die: 'cyan' }, false, 'die: Reserved'],
  [{ die: 'Cyan', mode: 'cmyk' }, false, 'Cyan, Perf'],
  [{ die: 'Image' }, true, 'die: ConflictsLayer'],
  [{ die: 'image' }, true, 'image, Perf'],
  [{ die: '', kiss: '' }, false, 'die: RequiredDie'],
])('takes the cut names %j, kiss cut %s: %s', (typed, hasKissCut, answer) => {
  const loaded = { kissCutSpotName: 'Stored' };
  // The row's names are laid over a valid pair, so each row shows the effect of just what it
  // changes.
  const found = checkedCutNames({ die: 'Cut', kiss: 'Perf', mode: 'spot', ...typed }, layers, hasKissCut, loaded);
  // Folds both kinds of answer into one text: a fault as field and shortened key, a success as the
  // two names.
  const said =
    'key' in found
      ? `${found.field}: ${found.key.replace('stickerSettings.cutName', '')}`
      : `${found.die}, ${found.kiss}`;
  expect(said).toBe(answer);
});

it('gives a layer without a name its usual one at the next opening', () => {
  const stored = { layers: layersToSave({ marks: ' ', image: ' Photo ' }, { die: 'Cut', kiss: 'Perf' }) };
  // The blank name is stored as typed, and so are the spaces round Photo; the fallback applies
  // only on reading. The order also matters, since otherLayersOf finds the marks at index 0 and
  // the image at index 3.
  expect(stored.layers.map(({ name }) => name)).toEqual([' ', 'Cut', 'Perf', ' Photo ']);
  expect(otherLayersOf(stored)).toEqual({ marks: 'Register Mark', image: ' Photo ' });
  expect(otherLayersOf(null)).toEqual(layers);
});
