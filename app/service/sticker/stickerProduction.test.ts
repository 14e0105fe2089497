import { expect, it } from 'vitest';
import { stickerProductionOptions } from './stickerProduction.ts';

it('gives the engine names, mode and profile of a sticker product', async () => {
  const profile = { path: '/coated.icc', sha256: 'ab', description: 'Coated' };
  const resolveVerifiedProfile = async (product: string) => (product === 'freecut' ? profile : null);
  const ns = { overPrint: false, layers: [{ name: ' Marks ' }, { name: 'Die' }, {}, { name: ' ' }] };
  expect(await stickerProductionOptions(ns, 'freecut', { resolveVerifiedProfile })).toEqual({
    die_name: 'Die',
    kiss_name: 'PerfCutContour',
    cut_mode: 'cmyk',
    include_kiss: true,
    layer_names: { register: 'Marks', image: 'Image' },
    output_profile: profile,
    srgb_profile_path: expect.stringMatching(/sRGB2014\.icc$/),
    title: 'Moxtrel sticker',
  });
  expect(
    await stickerProductionOptions(null, 'stickerSheet', { resolveVerifiedProfile, includeKiss: false }),
  ).toMatchObject({ include_kiss: false, output_profile: null, cut_mode: 'spot' });
  // Saved while no kiss cut was wanted. A finished PDF may bring one along, which must not cut through.
  const alike = { dieCutSpotName: 'PerfCutContour', kissCutSpotName: 'PerfCutContour' };
  expect(await stickerProductionOptions(alike, 'stickerSheet', { resolveVerifiedProfile })).toMatchObject({
    die_name: 'PerfCutContour',
    kiss_name: 'CutContour',
  });
});
