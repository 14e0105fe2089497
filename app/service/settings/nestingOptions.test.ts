/*
 * Feeds small settings records to the option code and compares the result with the defaults plus
 * the expected changes. The first table calls applyNestingOptions on a complete default
 * configuration, so a field that changes without being listed fails its row too. The other tests
 * go through productOptions, which first brings the record in line with what the settings window
 * shows.
 */
import { describe, expect, it } from 'vitest';
import {
  defaultCutLineOption,
  defaultNestOptions,
  defaultSpotColorOption,
  defaultWhiteUnderOption,
} from '../../shared/mediator/defaultOptions.ts';
import type { NestingOptionsRecord } from '../../shared/settingsRecords.ts';
import { perMM } from '../../shared/units.ts';
import { applyNestingOptions, type NestingConfig, productOptions } from './nestingOptions.ts';

/**
 * Called anew for both sides of a comparison, because applyNestingOptions writes into the
 * configuration it is given.
 */
const defaults = (): NestingConfig => ({
  perMM,
  nestOptions: defaultNestOptions(),
  spotColorOption: defaultSpotColorOption(),
  whiteUnderOption: defaultWhiteUnderOption(),
  cutLineOption: defaultCutLineOption(),
});

/**
 * Even an empty record sets these two: the name falls back to CutContour unless the spot colour is
 * both on and named, and the width mode falls back to 'original'.
 */
const spotColorAlways = { spotName: 'CutContour', cutlineWidthMode: 'original' };

describe('nesting options in the configuration', () => {
  // A row holds a title, a record and only the fields that should differ. '0, 90,x,' loses its
  // empty piece and the NaN from x, which leaves [0, 90]; 'none' leaves no number, so nfpRotations
  // keeps its default. A lone registerMark of 5 is paired with 0, a lone registerMark2 is ignored.
  // Spot colour percentages of 100 and 5 become 1 and 0.05, with the missing two counted as 0.
  it.each<[string, NestingOptionsRecord, object]>([
    ['nothing but the two that always follow the record', {}, { spotColorOption: spotColorAlways }],
    [
      'the sheet in millimetres and points',
      { width: 100, height: 0, gap: 3 },
      {
        nestOptions: {
          nestWidth: 100,
          nestWidthPixel: 100 * perMM,
          nestHeight: 0,
          nestHeightPixel: 0,
          gap: 3,
          nfpGap: 3,
        },
      },
    ],
    [
      'rotations as numbers',
      { rotations: '0, 90,x,', nfpRotations: 'none' as '0' },
      { nestOptions: { rotations: [0, 90] } },
    ],
    [
      'the larger mark first',
      { registerMark: 3, registerMark2: 8 },
      { nestOptions: { registerMark: 8, registerMark2: 3 } },
    ],
    ['a single mark', { registerMark: 5 }, { nestOptions: { registerMark: 5, registerMark2: 0 } }],
    ['no second mark alone', { registerMark2: 4 }, {}],
    ['every other mark as an L', { registerMarkType: 'square' }, { nestOptions: { registerMarkType: 'L' } }],
    [
      'the spot colour',
      { spotColorEnabled: true, spotColorName: 'Laser', spotC: 100, spotK: 5 },
      { spotColorOption: { spotName: 'Laser', cmykValues: '1,0,0,0.05' } },
    ],
    [
      'no name for a spot colour that is off',
      { spotColorEnabled: false, spotColorName: 'Laser' },
      { spotColorOption: { enabled: false, spotName: 'CutContour' } },
    ],
    [
      'the names of the cut line',
      { cutlineNames: [' Cut ', '', 'Kiss'], cutline1: 'Old' },
      {
        spotColorOption: { layerNames: ['Cut', 'Kiss'], layerName: 'Cut' },
        cutLineOption: { cutline_layer_name: 'Cut' },
      },
    ],
    [
      'the names of older records',
      { cutlineNames: [], cutline1: '', cutline2: 'Old' },
      { spotColorOption: { layerNames: ['Old'], layerName: 'Old' }, cutLineOption: { cutline_layer_name: 'Old' } },
    ],
    [
      'the line and its mask',
      { cutlineWidth: 0.2, maskOffset: 0.5 },
      { spotColorOption: { tint: 0.2 }, cutLineOption: { cutline_width_pt: 0.2 * perMM, mask_offset_mm: -0.5 } },
    ],
    [
      'an output folder',
      { outputPath: '/out', maskOffset: -0.5 },
      { nestingOutputPath: '/out', cutLineOption: { mask_offset_mm: -0.5 } },
    ],
    ['no empty output folder', { outputPath: '' }, {}],
  ])('takes over %s', (_what, record, changes) => {
    const config = defaults();
    applyNestingOptions(record, config);

    const expected = defaults() as unknown as Record<string, object>;
    // Goes in before the row's own changes, so that a row with 'Laser' can override the name.
    Object.assign(expected.spotColorOption!, spotColorAlways);
    for (const [block, values] of Object.entries(changes)) {
      // Blocks are merged field by field; nestingOutputPath is a string and is set whole.
      expected[block] = typeof values === 'object' ? { ...expected[block], ...values } : values;
    }
    expect(config).toEqual(expected);
  });

  it('counts the room between stickers and at the edges from 0, whatever was typed', () => {
    // applyNestingOptions sets no lower limit itself, so the zeros come from the values that
    // productOptions fills in beforehand.
    const record = { gap: -1.5, binPadding: -5, registerMarkMargin: -2, cutlineOffset: -1 };
    const { nestOptions, cutLineOption } = productOptions('sticker_nesting_options', record);
    expect(nestOptions).toMatchObject({ gap: 0, nfpGap: 0, nestBinPadding: 0, registerMarkMargin: 0 });
    expect(cutLineOption.offset_mm).toBe(-1); // Within the picture.
  });

  it.each([
    ['the settings window shows, where the record says nothing', undefined, [0, 180]],
    ['the record says', '0,90', [0, 90]],
    ['an older record lists', [0, 90, 180, 270], [0, 90, 180, 270]],
  ])('allows the turns that %s', (_what, nfpRotations, turns) => {
    // The cast admits the array of the older record, which degreesIn turns into '0,90,180,270'
    // before splitting it. No row gives a gap, hence the same 2 in each.
    const record = { nfpRotations } as NestingOptionsRecord;
    expect(productOptions('nesting_options', record).nestOptions).toMatchObject({ nfpRotations: turns, gap: 2 });
  });
});
