/*
 * Resizes the die-cut line of two stickers and measures the lines in the result. One sticker comes
 * from makeSticker, the other is drawn by hand, with its line away from the middle of the page and
 * no kiss cut. Both have a die line of 46 × 26 mm, so the same expected numbers hold for both.
 * Each is resized twice, always from the same input, and the second result replaces the first.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import sharp from 'sharp';
import { afterAll, expect, test } from 'vitest';
import { defaultCutLineOption } from '../../app/shared/mediator/defaultOptions.ts';
import { perMM } from '../../app/shared/units.ts';
import { CutLineFinder } from '../pdf/CutLineFinder.ts';
import { inSpotColor } from '../pdf/drawCutLines.ts';
import { finishSheet } from '../pdf/finishSheet.ts';
import { withPdf } from '../pdf/openPdf.ts';
import { PdfWriter } from '../pdf/PdfWriter.ts';
import { loadPrintedPage } from '../pdf/printedPage.ts';
import { boundsOf } from '../sticker/cutAround.ts';
import { cutOutPicture, makeSticker } from '../sticker/makeSticker.ts';
import { queueParts } from '../testing/nestJob.ts';
import { run } from './sticker_resize_diecut.ts';

const work = mkdtempSync(join(tmpdir(), 'stickers-'));
afterAll(() => rmSync(work, { recursive: true }));

/**
 * Full ink is 100 here, whereas inSpotColor below is given 1 for it.
 */
const CYAN = [100, 0, 0, 0];
const MAGENTA = [0, 100, 0, 0];

/** Within 0.1 mm on each side. */
const near = (...lengths: number[]) => lengths.map((length) => expect.closeTo(length, 0.7));

/** 40 × 20 mm, so that its die-cut line is 46 × 26 mm. */
async function ownSticker(): Promise<string> {
  const path = cutOutPicture(work, 'own');
  mkdirSync(dirname(path), { recursive: true });
  // With these clear edges the picture measures 500 × 300 pixels, and its coloured part lies off
  // centre. The sizes expected later hold only if the empty edges are not counted.
  const empty = { top: 50, bottom: 50, left: 80, right: 20, background: '#0000' };
  await sharp({ create: { width: 400, height: 200, channels: 4, background: '#a40' } })
    .extend(empty)
    .png()
    .toFile(path);
  await makeSticker(work, 'own', {
    cutLine: { ...defaultCutLineOption(), spot_color_name: 'Old die', target_size_mm: 40 },
    kissCut: {
      enabled: true,
      offset_mm: 1,
      width_pt: 1,
      spot_color_name: 'K',
      spot_color_cmyk: MAGENTA,
      layer_name: 'k',
    },
    rgbProfilePath: resolve(import.meta.dirname, '../../app/assets/profiles/sRGB2014.icc'),
  });
  return join(work, 'queued/own/original.pdf');
}

/** The same line, away from the middle of a larger page. */
async function foreignSticker(): Promise<string> {
  const path = join(work, 'foreign.pdf');
  // Left, bottom, width and height, turned from millimetres into the points that the content is
  // drawn in.
  const box = [10, 10, 46, 26].map((length) => length * perMM).join(' ');
  finishSheet(new PdfWriter(path), {
    width: 200,
    height: 200,
    drawings: [
      { content: `1 0 0 rg ${box} re f\n`, resources: {} },
      inSpotColor('Old die', [1, 0, 0, 0], `${box} re S\n`),
    ],
  });
  queueParts(work, { foreign: path }, { layer: 'Old die' });
  return join(work, 'queued/foreign/original.pdf');
}

test.each([
  { from: 'here', make: ownSticker },
  { from: 'elsewhere', make: foreignSticker },
])('a sticker from $from gets a rectangle as its die-cut line, larger and smaller again', async ({ make }) => {
  const input_pdf = await make();
  const output_pdf = join(work, 'resized.pdf');
  // The second size is smaller than the first but still larger than the old line of 46 × 26 mm.
  for (const [width, height] of [
    [80, 60],
    [50, 30],
  ] as const) {
    await run(
      {
        type: 'sticker_resize_diecut',
        hotfolder: work,
        job_id: 'own',
        input_pdf,
        output_pdf,
        die_cut_width_mm: width,
        die_cut_height_mm: height,
        die_cut_option: {
          cutline_width_pt: 0.3,
          spot_color_enabled: true,
          spot_color_name: 'New die',
          spot_color_cmyk: CYAN,
        },
        kiss_cut_regen: {
          target_size_mm: null,
          orig_width_mm: null,
          orig_height_mm: null,
          offset_mm: 3,
          mask_offset_mm: null,
          simplify_tolerance_mm: 0.05,
          kiss_cut_offset_mm: 2,
          kiss_cut_width_pt: 0.3,
          kiss_cut_spot_enabled: false,
          kiss_cut_spot_color_name: null,
          kiss_cut_spot_color_cmyk: MAGENTA,
        },
        existing_die_cut: { spot_color_name: 'CutContour', layer_name: 'CutLine' },
      },
      () => undefined,
    );
    const linesCalled = (...names: string[]) =>
      withPdf(output_pdf, (pdf) => {
        const { lines } = new CutLineFinder(names).readPage(loadPrintedPage(pdf));
        return lines.map(({ curve }) => {
          const box = boundsOf(curve);
          return [box.minX, box.minY, box.width, box.height].map((length) => length / perMM);
        });
      });
    // The new line starts in the corner of the page and has exactly the size asked for. The 0.7 in
    // near() is a number of digits: closeTo then allows 10^-0.7 / 2, about 0.0998 mm.
    expect(linesCalled('New die')).toEqual([near(0, 0, width, height)]);
    // The old die line less its offset of 3 mm per side leaves 40 × 20 mm, and 2 mm per side for
    // the kiss cut make 44 × 24 mm. It sits in the middle: 18 mm from the left and from the top at
    // 80 × 60, 3 mm at 50 × 30.
    expect(linesCalled('PerfCutContour')).toEqual([near((width - 44) / 2, (height - 24) / 2, 44, 24)]);
    // Neither the old die line nor the old kiss cut may remain beside the new ones.
    expect(linesCalled('Old die', 'K')).toEqual([]);
  }
});
