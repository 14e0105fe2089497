/*
 * Checks that die cuts and kiss cuts keep their kinds from a part to the finished sheet, whatever
 * a shop calls them and whether an ink or a layer bears the name. The tests draw parts or make
 * stickers, run the nesting, spot colour and production commands on them, and measure the lines
 * found under each name. Every line has a size of its own, so a size tells which line ended up
 * where. All tests share one temporary folder and use the same file names again, so they must run
 * one after another.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import sharp from 'sharp';
import { afterAll, expect, test } from 'vitest';
import type { StickerProductionPdf } from '../../app/shared/engineCommands.ts';
import { defaultCutLineOption } from '../../app/shared/mediator/defaultOptions.ts';
import { perMM } from '../../app/shared/units.ts';
import { run as addSpotColor } from '../commands/add_spot_color.ts';
import { run as nest } from '../commands/creating_nest_pdf.ts';
import { run as fillSheet } from '../commands/creating_sheet_nest_pdf.ts';
import { run as produce } from '../commands/sticker_production_pdf.ts';
import { queuedJob } from '../hotfolder/queuedJobs.ts';
import { readOutline } from '../outline/svg.ts';
import { CutLineFinder } from '../pdf/CutLineFinder.ts';
import type { CutLine } from '../pdf/cutLines.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { boundsOf } from '../sticker/cutAround.ts';
import { cutOutPicture, makeSticker } from '../sticker/makeSticker.ts';
import { nestParts, queueParts } from '../testing/nestJob.ts';
import { asOurs, cutKinds } from './cutKinds.ts';

const work = mkdtempSync(join(tmpdir(), 'cuts-'));
afterAll(() => rmSync(work, { recursive: true }));

const silent = () => undefined;
const profile = resolve(import.meta.dirname, '../../app/assets/profiles/sRGB2014.icc');

interface Names {
  die: string;
  kiss: string;
}

/**
 * The second shop swaps the names of the first, so a name alone doesn't tell the kind of a cut.
 */
const shops: Names[] = [
  { die: 'CutContour', kiss: 'PerfCutContour' },
  { die: 'PerfCutContour', kiss: 'CutContour' },
  { die: 'ThroughCut', kiss: 'CutContour' },
  { die: '칼선', kiss: 'Kiss Cut' },
];

/**
 * What bears the name of a line: its ink, or the layer it lies on, which may be switched off.
 */
const ways = ['ink', 'layer', 'hidden layer'] as const;

/** In points: a red square with a kiss cut and a die cut around it. */
const SIZES = { page: 100, die: 90, kiss: 80, art: 60 };
/**
 * Centred on the page of 100 points: a size of 90 gives `5 5 90 90 re`.
 */
const square = (size: number) => `${(100 - size) / 2} ${(100 - size) / 2} ${size} ${size} re`;

function drawPart(name: string, { die, kiss }: Names, way: (typeof ways)[number]): string {
  const pdf = new mupdf.PDFDocument();
  const ink = (called: string) =>
    pdf.addObject([pdf.newName('Separation'), pdf.newName(called), pdf.newName('DeviceGray'), {}]);
  const layers = [die, kiss].map((called) => pdf.addObject({ Type: 'OCG', Name: pdf.newString(called) }));
  const [dieLayer, kissLayer] = layers;
  // On layers both lines have the same plain CMYK colour, so nothing but the layer and the size
  // sets them apart.
  const line = (kind: 'Die' | 'Kiss', size: number) =>
    way === 'ink' ? `/${kind} CS 1 SCN ${square(size)} S` : `/OC /${kind} BDC 0 1 0 0 K ${square(size)} S EMC`;
  const content = `1 0 0 rg ${square(SIZES.art)} f ${line('Die', SIZES.die)} ${line('Kiss', SIZES.kiss)}`;
  const resources =
    way === 'ink'
      ? { ColorSpace: { Die: ink(die), Kiss: ink(kiss) } }
      : { Properties: { Die: dieLayer, Kiss: kissLayer } };
  pdf.insertPage(-1, pdf.addPage([0, 0, SIZES.page, SIZES.page], 0, resources, content));
  if (way !== 'ink') {
    // Switches both layers off by default; their lines must be found all the same.
    const state = way === 'layer' ? {} : { OFF: layers };
    pdf.getTrailer().get('Root').put('OCProperties', { OCGs: layers, D: state });
  }
  const path = join(work, `${name}.pdf`);
  mkdirSync(dirname(path), { recursive: true });
  pdf.save(path, '');
  return path;
}

/** The sizes of the lines on a layer or in an ink, whatever they lie in; in points, each once. */
function sizesOf(path: string, name: string): number[] {
  const pdf = mupdf.Document.openDocument(readFileSync(path), 'application/pdf') as mupdf.PDFDocument;
  const { lines } = new CutLineFinder([name]).readPage(pdf.loadPage(0) as mupdf.PDFPage);
  // Rounding to whole points makes small deviations equal, so that a line drawn twice counts once.
  // `sort` compares as text, which gives the right order only while all sizes have equally many
  // digits, as 60, 80 and 90 do.
  return [...new Set(lines.map(({ curve }) => Math.round(boundsOf(curve).width)))].sort();
}

const productionOf = ({ die, kiss }: Names, include_kiss: boolean): StickerProductionPdf => ({
  die_name: die,
  kiss_name: kiss,
  cut_mode: 'spot',
  include_kiss,
  layer_names: { register: 'Marks', image: 'Print' },
  srgb_profile_path: profile,
  title: 'Stickers',
});

/**
 * Three commands in a fixed order, each working on the file that the one before has left: the
 * nest, the spot colour written into that same file, and the production PDF. The shop's own names
 * come in only with the last, while the spot colour step has the same names for every shop.
 */
async function nestStickers(names: Names, include_kiss: boolean): Promise<string> {
  const { folder, ...payload } = nestParts(work, { width: 60, height: 60, copies: [{ part: 'part', x: 5, y: 5 }] });
  await nest({ type: 'creating_nest_pdf', ...payload }, silent);
  const input = join(folder, 'nested.pdf');
  const spot = { layer_name: '칼선', spot_name: 'CutContour', cmyk_values: '0,1,0,0', tint: 1 };
  await addSpotColor({ type: 'add_spot_color', input, output: input, ...spot }, silent);
  const output = join(folder, 'production.pdf');
  const production = productionOf(names, include_kiss);
  await produce({ type: 'sticker_production_pdf', input, output, output_profile: null, ...production }, silent);
  return output;
}

/**
 * Fills a sheet straight from the queued part, which therefore has to be queued first. The sheet
 * is just as large as the part's page, 100 points or about 35.3 mm, so lines keep their sizes and
 * can be compared with `SIZES`.
 */
async function fillWith(names: Names, include_kiss: boolean): Promise<string> {
  const output_path = join(work, 'sheet.pdf');
  const side = SIZES.page / perMM;
  const items = [{ folder: join(work, 'queued/part'), file: 'original.pdf', x: 0, y: 0, w: side, h: side }];
  const sheet = { items, output_path, sheet_w_mm: side, sheet_h_mm: side };
  await fillSheet({ type: 'creating_sheet_nest_pdf', ...sheet, production: productionOf(names, include_kiss) }, silent);
  return output_path;
}

/**
 * Four shops in three ways make twelve cases.
 */
const cases = shops.flatMap((names) => ways.map((way) => ({ ...names, way })));

test.each(cases)('$die cuts through, $kiss does not, by $way', async ({ way, ...names }) => {
  // Queued once for all four sheets below, so making a sheet must not use the part up.
  queueParts(work, { part: drawPart('part', names, way) }, { layer: names.die, kiss_name: names.kiss });
  for (const make of [nestStickers, fillWith]) {
    for (const include_kiss of [true, false]) {
      const sheet = await make(names, include_kiss);
      const found = [names.die, names.kiss, 'Print'].map((name) => sizesOf(sheet, name));
      // Without kiss cuts their line has to vanish, and not to turn up among the die cuts: 90
      // stays alone there. The picture's layer must hold the red square and neither of the lines.
      expect(found).toEqual([[SIZES.die], include_kiss ? [SIZES.kiss] : [], [SIZES.art]]);
    }
  }
});

/** A sticker of 40 × 20 mm with its lines 3 and 1 mm around it. */
async function makeOurs({ die, kiss }: Names): Promise<void> {
  // The picture has to lie in its place before the sticker is made from it.
  const path = cutOutPicture(work, 'part');
  mkdirSync(dirname(path), { recursive: true });
  await sharp({ create: { width: 400, height: 200, channels: 4, background: '#a40' } })
    .png()
    .toFile(path);
  // No distance is given for the die cut, so it keeps the default one; the kiss cut gets its 1 mm
  // below.
  const cutLine = { ...defaultCutLineOption(), spot_color_name: die, target_size_mm: 40 };
  const layer_name = cutLine.cutline_perf_layer_name;
  const line = { offset_mm: 1, width_pt: 1, spot_color_name: kiss, spot_color_cmyk: [0, 100, 0, 0], layer_name };
  await makeSticker(work, 'part', { cutLine, kissCut: { enabled: true, ...line }, rgbProfilePath: profile });
}

test.each(shops)('a sticker that was made while the cuts were called $die and $kiss comes out right', async (then) => {
  await makeOurs(then);
  // The sticker isn't made again, so for three of the four shops it bears names that are out of
  // date, in one pairing even swapped ones.
  for (const now of shops) {
    const sheet = await nestStickers(now, true);
    const widths = [now.die, now.kiss].map((name) => sizesOf(sheet, name).map((size) => Math.round(size / perMM)));
    // Each distance counts on both sides: 40 + 2 × 3 = 46 mm for the die cut and 40 + 2 × 1 = 42
    // mm for the kiss cut.
    expect(widths).toEqual([[46], [42]]);
  }
});

test('a sticker of ours may have been edited since: then its inks tell', () => {
  const curve: CutLine['curve'] = { start: [0, 0], pieces: [], closed: true };
  const pen = { width: 1, dashes: [], dashStart: 0 };
  // This name is neither of the two that the shop uses below, so comparing with those can't settle
  // the kind; the line must still come out as a kiss cut.
  const line = asOurs({ curve, pen, names: ['perfcutcontour', 'layer 1'] });
  expect(cutKinds([line], { die_name: 'CutContour', kiss_name: 'Kiss Cut' })).toEqual({ die: [], kiss: [line] });
});

test('where no name of a finished PDF speaks of a die cut, that is the outer line', async () => {
  // The part follows the first shop and the sheet the third. The part's die cut is thus called
  // CutContour, which is this shop's name for kiss cuts, and must become a die cut nevertheless.
  const [usual, , shop] = shops as [Names, Names, Names];
  queueParts(work, { part: drawPart('part', usual, 'ink') });
  const sheet = await fillWith(shop, true);
  expect([shop.die, shop.kiss].map((name) => sizesOf(sheet, name))).toEqual([[SIZES.die], [SIZES.kiss]]);
});

/** In free-form nesting, every line with one of the shop's names is cut. */
const freeform = [['칼선'], ['PerfCutContour'], ['ThroughCut', 'CutContour'], ['CutContour', 'PerfCutContour']].flatMap(
  (cutlineNames) => ways.map((way) => ({ cutlineNames, way })),
);

test.each(freeform)('parts are cut along the lines by which they were measured: $cutlineNames, $way', async (given) => {
  const { cutlineNames, way } = given;
  // Without a second name, the second line is a kiss cut that nobody asked for.
  const [first = '', second = first === 'PerfCutContour' ? 'Front' : 'PerfCutContour'] = cutlineNames;
  // In rising order, as `sizesOf` sorts them. With two names both lines are cut, with one only the
  // outer.
  const lines = cutlineNames.length > 1 ? [SIZES.kiss, SIZES.die] : [SIZES.die];
  // Many parts come with the usual name, whatever the shop calls its cut lines.
  for (const die of [first, 'CutContour']) {
    queueParts(work, { part: drawPart('part', { die, kiss: second }, way) }, { layer: cutlineNames.join(',') });
    // The ring mixes x and y in one list. The square is centred, so both span the same range, and
    // the greatest less the smallest number is its width.
    const { ring } = readOutline(readFileSync(queuedJob(work, 'part').outline, 'utf8'));
    const width = Math.max(...ring) - Math.min(...ring);
    // That is 91.4 points, give or take 0.05.
    expect(width).toBeCloseTo(SIZES.die + 1.4, 1); // Outlines are grown a little.

    const { folder, ...payload } = nestParts(work, { width: 60, height: 60, copies: [{ part: 'part', x: 5, y: 5 }] });
    const nested = join(folder, 'nested.pdf');
    const press = { path: profile, description: 'Press' };
    // Here the nest is finished in one go: the lines move to a file of their own, on a layer
    // called Cut, and none may stay behind in the printed one.
    const finalize = { cutlineNames, srgbProfilePath: profile, outputProfile: press };
    await nest({ type: 'creating_nest_pdf', ...payload, finalize }, silent);
    expect(sizesOf(join(folder, 'nested_cut.pdf'), 'Cut')).toEqual(lines);
    expect([die, 'PerfCutContour'].map((name) => sizesOf(nested, name))).toEqual([[], []]);

    // The same nest without that step writes `nested.pdf` anew with its lines still inside. The
    // spot colour command then has to pick the same lines as before, so that both ways cut alike.
    await nest({ type: 'creating_nest_pdf', ...payload }, silent);
    const names = { layer_name: first, layer_names: cutlineNames, spot_name: 'CutContour' };
    const spot = { type: 'add_spot_color', input: nested, output: nested, ...names } as const;
    await addSpotColor({ ...spot, cmyk_values: '0,1,0,0', tint: 1 }, silent);
    expect(sizesOf(nested, 'CutContour')).toEqual(lines);
  }
});
