/*
 * Makes production sheets from a small sticker and reads the results back with mupdf. Before each
 * test the sticker is queued as a part and nested three times into a new work folder; the tests
 * then recolour its cut lines with add_spot_color, split the sheet into layers with
 * sticker_production_pdf, or lay whole pages with creating_sheet_nest_pdf. The spot colour step
 * writes over the nested file, so the order of calls within a test matters. Lines are found again
 * by ink or layer name through CutLineFinder.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import type { StickerProductionPdf } from '../../app/shared/engineCommands.ts';
import { perMM } from '../../app/shared/units.ts';
import { CutLineFinder } from '../pdf/CutLineFinder.ts';
import { spotColor } from '../pdf/color.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { PdfWriter } from '../pdf/PdfWriter.ts';
import { textString } from '../pdf/values.ts';
import { colorsOf } from '../testing/colorsOf.ts';
import { nestParts, queueParts } from '../testing/nestJob.ts';
import { run as addSpotColor } from './add_spot_color.ts';
import { run as nest } from './creating_nest_pdf.ts';
import { run as sheet } from './creating_sheet_nest_pdf.ts';
import { run as produce } from './sticker_production_pdf.ts';

const silent = () => undefined;
/**
 * Shared by all tests here. Die Cut is not the name of any ink in the sticker, whose die line has
 * the ink Thru, so a line found as Die Cut must have got that name on the way.
 */
const production: StickerProductionPdf = {
  die_name: 'Die Cut',
  kiss_name: 'Kiss Cut',
  cut_mode: 'spot',
  include_kiss: true,
  layer_names: { register: 'Marks', image: 'Print' },
  srgb_profile_path: resolve(import.meta.dirname, '../../app/assets/profiles/sRGB2014.icc'),
  title: 'Stickers',
};

let work = '';
let nested = '';
// Each test needs its own folder, because spot() replaces the nested file. Vitest runs the
// function returned here after the test, which removes the folder.
beforeEach(async () => {
  work = mkdtempSync(join(tmpdir(), 'stickers-'));
  queueParts(work, { sticker: makeSticker(join(work, 'sticker.pdf')) }, { layer: 'Schnitt' });
  // The copies stand at x = 20, 65 and 110, within the width of 160. One is turned by 45 degrees,
  // so lines that are not parallel to the page edges are covered too.
  const copies = [0, 90, 45].map((rotation, at) => ({ part: 'sticker', rotation, x: 20 + at * 45, y: 20 }));
  const { folder, ...payload } = nestParts(work, { width: 160, height: 80, copies });
  nested = join(folder, 'nested.pdf');
  await nest({ type: 'creating_nest_pdf', ...payload }, silent);
  return () => rmSync(work, { recursive: true });
});

/** Both cuts lie on one layer, which the shop calls "Schnitt"; their inks tell them apart. */
function makeSticker(path: string): string {
  const writer = new PdfWriter(path);
  const layer = writer.add({ Type: '/OCG', Name: textString('Schnitt') });
  const inks = { Die: spotColor('Thru', [1, 0, 0, 0]), Kiss: spotColor('Kiss Cut', [0, 1, 0, 0]) };
  // The red square and the last, blue outline lie outside the marked layer and belong to the
  // print. The blue one is a stroke like the cuts, so counting it by mistake would give 9 lines
  // for three copies instead of 6. The kiss cut alone is dashed, 3 on and 2 off, by which it is
  // recognised later.
  const content = `1 0 0 rg 20 20 60 60 re f /OC /Cut BDC 1 w /Die CS 1 SCN 5 5 90 90 re S
    [3 2] 1 d /Kiss CS 1 SCN 10 10 80 80 re S EMC 0 0 1 RG 30 30 40 40 re S`;
  // The page has to name its parent before the parent can list the page, so the number is reserved
  // first and filled in below.
  const pages = writer.reserve();
  const page = writer.add({
    Type: '/Page',
    Parent: pages,
    MediaBox: [0, 0, 100, 100],
    Resources: { ColorSpace: inks, Properties: { Cut: layer } },
    Contents: writer.addStream({}, content),
  });
  writer.add({ Type: '/Pages', Kids: [page], Count: 1 }, pages);
  writer.finish(writer.add({ Type: '/Catalog', Pages: pages, OCProperties: { OCGs: [layer], D: {} } }));
  return path;
}

function open(path: string) {
  const pdf = mupdf.Document.openDocument(readFileSync(path), 'application/pdf') as mupdf.PDFDocument;
  const page = pdf.loadPage(0) as mupdf.PDFPage;
  const linesOf = (name: string) => new CutLineFinder([name]).readPage(page).lines;
  const layers = pdf.getTrailer().get('Root', 'OCProperties', 'OCGs');
  // The names come in the order of the catalog's list, which the tests compare as well.
  const names = Array.from({ length: layers.length }, (_, at) => layers.get(at, 'Name').asString());
  return { pdf, page, names, linesOf };
}

const spot = () =>
  addSpotColor(
    {
      type: 'add_spot_color',
      input: nested,
      output: nested,
      layer_name: '칼선',
      spot_name: 'CutContour',
      cmyk_values: '0,1,0,0',
      tint: 1,
    },
    silent,
  );

test('every cut line gets the spot colour, whatever layer its part has it on', async () => {
  // Three copies with a die cut and a kiss cut each make 6 lines.
  expect(await spot()).toEqual({ output: nested, count: 6 });
  const { page, names, linesOf } = open(nested);
  expect(names).toEqual(['칼선']);
  expect(linesOf('CutContour')).toHaveLength(6);
  const resources = page.getObject().get('Resources');
  expect(resources.get('ExtGState', 'CutOverprint').asJS()).toMatchObject({ OP: true, OPM: 1 });
  expect(resources.get('ColorSpace').toString()).toContain('/Separation/CutContour');

  // A second run on its own result must find the same 6 lines and add none. The finder also gets
  // them by the name of their layer, not just by that of their ink.
  expect(await spot()).toEqual({ output: nested, count: 6 });
  expect(open(nested).linesOf('칼선')).toHaveLength(6);
});

test.each([
  ['in spot colours', 'spot', true, ['die cut', 'kiss cut']],
  ['in CMYK', 'cmyk', true, []],
  ['without the kiss cut', 'spot', false, ['die cut']],
] as const)('die cut, kiss cut, marks and print have a layer each: %s', async (_, cut_mode, include_kiss, inks) => {
  // From here on both cuts have the same ink, CutContour, so the production step cannot tell them
  // apart by ink.
  await spot();
  const output = join(work, 'production.pdf');
  const payload = { ...production, cut_mode, include_kiss, input: nested, output, output_profile: null };
  expect(await produce({ type: 'sticker_production_pdf', ...payload }, silent)).toEqual({ output });

  const { pdf, names, linesOf } = open(output);
  // The kiss cut's layer is left out altogether when the cut is not wanted; the other three stay
  // in the same order.
  expect(names).toEqual(['Marks', 'Die Cut', ...(include_kiss ? ['Kiss Cut'] : []), 'Print']);
  const [die, kiss] = [linesOf('Die Cut'), linesOf('Kiss Cut')];
  expect([die.length, kiss.length]).toEqual([3, include_kiss ? 3 : 0]);
  // The last name of each line is dropped and the rest must be the inks, in lower case. In CMYK
  // nothing is left, yet the lines are still found by the names of their layers.
  expect(new Set([...die, ...kiss].flatMap(({ names }) => names.slice(0, -1)))).toEqual(new Set(inks));
  // The pens show that the kinds were not swapped: the solid line of the sticker is the die cut,
  // the one dashed 3 and 2 the kiss cut.
  expect(die[0]?.pen).toMatchObject({ width: expect.closeTo(1), dashes: [] });
  if (include_kiss) expect(kiss[0]?.pen.dashes).toEqual([expect.closeTo(3), expect.closeTo(2)]);
  // No output profile was given, so the catalog must not name an output intent.
  expect(pdf.getTrailer().get('Root', 'OutputIntents').isNull()).toBe(true);
});

test('a sheet of whole pages is made the same way, and knows what the cut lines of its part are called', async () => {
  const output_path = join(work, 'sheet.pdf');
  // The items say nothing of cut names. The part was queued with the layer Schnitt, and its folder
  // is all that leads there.
  const item = { folder: join(work, 'queued/sticker'), file: 'original.pdf', w: 40, h: 40, y: 5 };
  const items = [
    { ...item, x: 5 },
    { ...item, x: 50, rot: 90 as const },
  ];
  const sizes = { sheet_w_mm: 100, sheet_h_mm: 50 };
  const profile = { path: production.srgb_profile_path, description: 'Press' };
  const payload = { items, output_path, ...sizes, production, output_profile: profile };
  await sheet({ type: 'creating_sheet_nest_pdf', ...payload }, silent);
  const { names: layers, linesOf, pdf } = open(output_path);
  expect(layers).toEqual(['Marks', 'Die Cut', 'Kiss Cut', 'Print']);
  // Two copies give two lines of each kind, the turned one included.
  expect([linesOf('Die Cut').length, linesOf('Kiss Cut').length]).toEqual([2, 2]);
  expect(pdf.getTrailer().get('Root', 'Metadata').readStream().asString()).toContain('>Stickers<');
});

// 6100 mm are about 17,291 points, more than the 14,400 units checked below. The page can keep its
// length only if its box counts in units larger than a point, and positions, colours and pen
// widths must survive that.
test('a sheet of a roll keeps its size and all on it through every step, though readers take no such length', async () => {
  const copies = [20, 6020].map((x) => ({ part: 'sticker', x, y: 20 }));
  const { folder: _, ...payload } = nestParts(work, { width: 6100, height: 80, copies });
  const output = join(work, 'production.pdf');
  const look = (path: string) => {
    const { pdf, page, linesOf } = open(path);
    const color = colorsOf(pdf);
    // Bounds and cut positions are compared in millimetres, while the MediaBox is read as the bare
    // number in the file.
    return {
      length: page.getBounds()[2] / perMM,
      isReadable: page.getObject().get('MediaBox', 2).asNumber() <= 14_400,
      colors: [color(30, 28), color(6030, 28), color(3000, 28)],
      cuts: ['Thru', 'Die Cut'].flatMap(linesOf).map(({ curve, pen }) => [curve.start[0] / perMM, pen.width]),
    };
  };
  // The same values hold for the nested and the produced file. The die lines are called Thru in
  // the first and Die Cut in the second, so searching for both names finds two lines each time.
  // White is expected on the empty stretch between the copies.
  const expected = {
    length: expect.closeTo(6100, 2),
    isReadable: true,
    colors: ['red', 'red', 'white'],
    cuts: [20.25, 6020.25].map((x) => [expect.closeTo(x, 1), expect.closeTo(1)]),
  };
  await nest({ type: 'creating_nest_pdf', ...payload }, silent);
  expect(look(nested)).toEqual(expected);
  expect(await spot()).toEqual({ output: nested, count: 4 });
  await produce({ type: 'sticker_production_pdf', ...production, input: nested, output, output_profile: null }, silent);
  expect(look(output)).toEqual(expected);
});
