/*
 * Nests small parts on real sheets and checks the files that come out: where copies lie, what is
 * stored, which colours show and what is refused. A test queues its parts first, then lays out
 * copies and runs the command on them, since a copy refers to a queued part by name. Results are
 * read back from the written PDFs and SVGs, by their operators, by their outlines or by the colour
 * at a point in millimetres. All of it happens in a temporary folder that is made anew for each
 * test.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import type { FinishedCut, NestPdf } from '../../app/shared/engineCommands.ts';
import { offset, unite } from '../../app/shared/geometry/clipper.ts';
import { type Path, toPolygon } from '../../app/shared/geometry/path.ts';
import { type Bounds, getPolygonBounds } from '../../app/shared/geometry/polygon.ts';
import { perMM } from '../../app/shared/units.ts';
import { readCutPdf } from '../nesting/writeCutPdf.ts';
import { readSilhouette } from '../outline/silhouette.ts';
import { readPoints } from '../outline/svg.ts';
import { readOperations } from '../pdf/contentStream.ts';
import { type Curve, toRing } from '../pdf/curves.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { readContent } from '../pdf/pageContent.ts';
import { colorsOf } from '../testing/colorsOf.ts';
import { makePdf } from '../testing/makePdf.ts';
import { type NestedCopy, nestParts, queueParts } from '../testing/nestJob.ts';
import { run } from './creating_nest_pdf.ts';

const fixtures = join(import.meta.dirname, '../testing/parts');
const finalize: FinishedCut = {
  srgbProfilePath: resolve(import.meta.dirname, '../../app/assets/profiles/sRGB2014.icc'),
  // Any profile will do: the engine only puts it into the file.
  outputProfile: { path: resolve(import.meta.dirname, '../../app/assets/profiles/sRGB2014.icc'), description: 'Press' },
};

let work = '';
// Vitest runs the function returned here after the test, which removes the folder even when the
// test failed.
beforeEach(() => {
  work = mkdtempSync(join(tmpdir(), 'nest-'));
  return () => rmSync(work, { recursive: true });
});

async function nest(
  size: [width: number, height: number],
  copies: NestedCopy[],
  { border = 0, ...more }: Partial<NestPdf> & { border?: number } = {},
  fonts_missing?: string[],
) {
  const [width, height] = size;
  const { folder, ...payload } = nestParts(work, { width, height, border, copies });
  // The reply is checked here for all tests that use this helper. toEqual ignores undefined, so
  // leaving out fonts_missing demands that no fonts are reported.
  const result = await run({ type: 'creating_nest_pdf', ...payload, ...more }, () => undefined);
  expect(result).toEqual({ output: join(folder, 'nested.pdf'), count: copies.length, fonts_missing });
  return folder;
}

function open(path: string) {
  const pdf = mupdf.Document.openDocument(readFileSync(path), 'application/pdf') as mupdf.PDFDocument;
  // The library mends a damaged file silently while opening it, so without this check a broken
  // cross-reference table would go unnoticed.
  expect(pdf.wasRepaired()).toBe(false);
  const page = pdf.loadPage(0) as mupdf.PDFPage;
  const operations = [...readOperations(readContent(page.getObject().get('Contents')))];
  return { pdf, page, operators: operations.map(({ operator }) => operator) };
}

/** The boxes of closed outlines in points, after they were grown. */
function boxesOf(outlines: readonly Path[], growth = 0): Bounds[] {
  // Clipping is done on whole numbers, so points are scaled by 1000 and the growth with them: 0.7
  // becomes 700. Rounding costs at most 0.0005 of a point.
  const whole = outlines.map((outline) => outline.map((value) => Math.round(value * 1000)));
  return offset(unite(whole), growth * 1000).map((outline) => getPolygonBounds(toPolygon(outline, 1000)));
}

/** What nesting placed. */
function outlinesIn(folder: string): Path[] {
  const svg = readFileSync(join(folder, 'job_final.svg'), 'utf8');
  // Coordinates in the SVG are a tenth of those in points, hence the factor of 10.
  return Array.from(svg.matchAll(/points="([^"]+)" data-uuid/g), ([, points = '']) =>
    readPoints(points).map((value) => value * 10),
  );
}

/**
 * The largest gap between a side of the placed box and the same side of what was found in it.
 * Shapes belong to the box when their centre lies inside, so several pieces of one part are
 * measured together. With none inside, the minimum of nothing is Infinity, and the test fails as
 * it should.
 */
function distance(one: Bounds, shapes: readonly Bounds[]): number {
  const inside = shapes.filter(({ minX, minY, width, height }) => {
    const [x, y] = [minX + width / 2, minY + height / 2];
    return x > one.minX && x < one.maxX && y > one.minY && y < one.maxY;
  });
  return Math.max(
    Math.abs(one.minX - Math.min(...inside.map(({ minX }) => minX))),
    Math.abs(one.minY - Math.min(...inside.map(({ minY }) => minY))),
    Math.abs(one.maxX - Math.max(...inside.map(({ maxX }) => maxX))),
    Math.abs(one.maxY - Math.max(...inside.map(({ maxY }) => maxY))),
  );
}

test.each([
  ['ghostscript-layer', 'cut line'],
  ['reportlab-ink', 'cut line'],
  ['cairo-plain', 'picture'],
  ['inkscape-plain', 'picture'],
  ['libreoffice-plain', 'picture'],
])('copies of %s lie where nesting put them, however they are turned: by their %s', async (file, seen) => {
  queueParts(work, { [file]: join(fixtures, `${file}.pdf`) }, { tolerance: 0.01 });
  // Beside quarter turns there are slanted ones, and 450, which is more than a full turn and has
  // to act like 90.
  const angles = [0, 33.3, 90, 180, 315, 450];
  // Three to a row, 85 mm apart: the copy at index 4 lies at 89, 89.
  const place = (at: number) => ({ x: 4 + (at % 3) * 85, y: 4 + Math.floor(at / 3) * 85 });
  const copies = angles.map((rotation, at) => ({ part: file, rotation, ...place(at) }));
  const folder = await nest([260, 175], copies, { finalize, is_mark: false });

  // Outlines are grown from the cut line. In lines, corners survive that but for their tips; in pictures, the way back.
  const growth = 0.7;
  // Both sides are brought to the same size before they are compared: for pictures the placed
  // outlines shrink by the growth, for cut lines the found curves grow by it.
  const rings = (curves: readonly Curve[]) => curves.map((curve) => toRing(curve, 20));
  const [placed, found] =
    seen === 'picture'
      ? [
          outlinesIn(folder).flatMap((outline) => boxesOf([outline], -growth)),
          boxesOf(rings(readSilhouette(open(join(folder, 'nested.pdf')).page, 1200, 20_000_000))),
        ]
      : [
          outlinesIn(folder).flatMap((outline) => boxesOf([outline])),
          boxesOf(rings(readCutPdf(join(folder, 'nested_cut.pdf')).map(({ curve }) => curve)), growth),
        ];
  const distances = placed.map((box) => distance(box, found) / perMM);
  // Needed beside the limit: the maximum of an empty list is -Infinity, which would pass.
  expect(distances).toHaveLength(angles.length);
  expect(Math.max(...distances)).toBeLessThan(0.06);
});

/** A triangle with a cut line, on a page of 30 mm that is painted white. */
function queueTriangle(): void {
  const corners = '0 0 m 85 0 l 0 85 l h';
  // The white background lies outside the layer and covers the whole page, so a copy that is not
  // clipped would hide its neighbour. The triangle fills half the page, with its right angle at
  // the lower left.
  queuePart('triangle', `1 g 0 0 85.04 85.04 re f /OC /Art BDC 1 0 0 rg ${corners} f EMC`, corners);
}

/** On a page of 30 mm. */
function queuePart(name: string, artwork: string, cutLine: string): void {
  // The cut line comes last and in its own layer, so tests can tell by the operators whether it
  // was taken out.
  const content = `${artwork} /OC /Cut BDC 0 1 0 0 K 0.5 w ${cutLine} S EMC`;
  const pdf = new mupdf.PDFDocument();
  const layer = pdf.addObject({ Type: 'OCG', Name: pdf.newString('칼선') });
  const art = pdf.addObject({ Type: 'OCG', Name: pdf.newString('Front') });
  // Cut and Art in the content are only resource names; Properties ties them to the layers, and
  // the catalog has to list the same objects.
  pdf.insertPage(-1, pdf.addPage([0, 0, 85.04, 85.04], 0, { Properties: { Cut: layer, Art: art } }, content));
  pdf
    .getTrailer()
    .get('Root')
    .put('OCProperties', { OCGs: [layer, art], D: {} });
  const path = join(work, `${name}.pdf`);
  writeFileSync(path, pdf.saveToBuffer('').asUint8Array());
  queueParts(work, { [name]: path });
}

test('a page used often is stored once, and its background covers no neighbour', async () => {
  queueTriangle();
  // The turned copy is shifted by 2 mm to the right and 2 mm up, so the long sides of the two face
  // each other across a narrow gap while their pages overlap almost wholly.
  const pairs = Array.from({ length: 10 }, (_, at) => [
    { part: 'triangle', x: 10 + at * 34, y: 10 },
    { part: 'triangle', rotation: 180, x: 10 + at * 34 + 2, y: 10 - 2 },
  ]);
  const folder = await nest([360, 50], pairs.flat());
  const { pdf, page, operators } = open(join(folder, 'nested.pdf'));
  const [, , right, bottom] = page.getBounds();
  expect([right / perMM, bottom / perMM]).toEqual([expect.closeTo(360, 3), expect.closeTo(50, 3)]);

  const forms = Object.keys(page.getObject().get('Resources', 'XObject').asJS());
  expect(forms).toEqual(['Part0', 'RegisterMarks']);
  // Twenty copies draw the one stored form, and the register marks add one more.
  expect(operators.filter((operator) => operator === 'Do')).toHaveLength(20 + 1);

  // With y running down, the gap of the first pair lies roughly between y = x and y = x - 4. So
  // (24, 25.5) is in the upright copy and (28, 22) in the turned one; (62, 21.5) is in the turned
  // copy of the next pair, 34 mm on.
  const color = colorsOf(pdf);
  // On both sides of the gap that runs from corner to corner.
  expect([color(24, 25.5), color(28, 22), color(62, 21.5)]).toEqual(['red', 'red', 'red']);
  // Marks stand in the corners, and the middle of the upper edge stays empty.
  expect([color(5, 5), color(355, 45), color(180, 5)]).toEqual(['black', 'black', 'white']);
});

test('a finished cut has a print PDF without cut lines, and a cut PDF with nothing else', async () => {
  queueTriangle();
  const settings: FinishedCut = {
    ...finalize,
    cutWidthMode: 'original',
    cutRgb: { r: 0, g: 255, b: 0 },
    cutPdfMarkMode: 'outline',
    whiteUnderEnabled: true,
    whiteUnderSpotName: '흰색',
  };
  const copies = [0, 90].map((rotation, at) => ({ part: 'triangle', rotation, x: 15 + at * 40, y: 10 }));
  const folder = await nest([100, 50], copies, { finalize: settings });

  const print = open(join(folder, 'nested.pdf'));
  const catalog = print.pdf.getTrailer().get('Root');
  expect(catalog.get('OutputIntents', 0, 'Info').asString()).toBe('Press');
  expect(catalog.get('Metadata').readStream().asString()).toContain('>PDF/X-4<');
  const part = print.page.getObject().get('Resources', 'XObject', 'Part0');
  expect(part.get('Resources', 'ColorSpace', 'DefaultRGB', 0).asName()).toBe('ICCBased');
  // What is left is the background and the triangle in its layer. Of the cut line, the path, the
  // stroke and the layer marks are gone, while K and w stay behind, where they paint nothing.
  expect([...readOperations(readContent(part))].map(({ operator }) => operator).join(' ')).toBe(
    'g re f BDC rg m l l h f EMC K w',
  );

  const cut = open(join(folder, 'nested_cut.pdf'));
  // Compared as a set, so the number of lines does not matter. There is no Do in it, hence no
  // artwork or image placed as a form.
  expect(new Set(cut.operators)).toEqual(new Set(['BDC', 'RG', 'w', 'd', 'm', 'l', 'c', 'h', 'S', 'EMC', 'rg']));
  const about = JSON.parse(readFileSync(join(folder, 'nested.layers.json'), 'utf8'));
  // The cut layer is not among the layers of the print PDF. Both copies keep their line of 0.5
  // points, which is 0.5 / 72 * 25.4 = 0.1764 mm, and so are counted as too wide.
  expect(about).toEqual({
    layers: ['Front'],
    cut_pdf_warnings: [{ code: 'cut_width_over', count: 2, max_mm: 0.1764 }],
  });

  const preview = readFileSync(join(folder, 'nested_cut_preview.svg'), 'utf8');
  const [, width = 0, height = 0] = /viewBox="0 0 (\S+) (\S+)"/.exec(preview) ?? [];
  expect([Number(width) / perMM, Number(height) / perMM]).toEqual([expect.closeTo(100), expect.closeTo(50)]);
  // One subpath for each of the two copies, so the preview shows their cut lines and no others.
  const [, path = ''] = / d="([^"]+)"/.exec(preview) ?? [];
  expect(path.match(/M/g)).toHaveLength(2);
});

test('artwork leaves the marks, the margin and the neighbours free, and every part its bleed', async () => {
  // A square of 10 mm in the middle of each page, which is painted to its edges.
  for (const [name, color] of Object.entries({ red: '1 0 0', blue: '0 0 1' })) {
    // 28.35 points are 10 mm, so the square leaves 10 mm of painted page on all sides, far more
    // than the space between the copies.
    queuePart(name, `${color} rg 0 0 85.04 85.04 re f`, '28.35 28.35 28.35 28.35 re');
  }
  const copies = [
    { part: 'red', x: 8.5, y: 8.5 },
    { part: 'blue', x: 20, y: 8.5 },
  ];
  const folder = await nest([60, 60], copies, { border: 5 });
  const color = colorsOf(open(join(folder, 'nested.pdf')).pdf);
  // The red page begins left of and above the sheet's own corner, since its square lies 10 mm
  // inside it. White at 7.7 therefore shows that the artwork was cut away around the mark.
  const [markCentre, besideMark, corner] = [color(5, 5), color(7.7, 7.7), color(9, 9)];
  expect([markCentre, besideMark, corner]).toEqual(['black', 'white', 'red']);
  // At 4.5 the margin of 5 mm is kept free, while 7.9 lies outside the part at 8.5 and is red from
  // its bleed.
  const [margin, bleed] = [color(4.5, 15), color(7.9, 15)];
  expect([margin, bleed]).toEqual(['white', 'red']);
  // Both pages reach across the gap between the parts. The colour changes between 19.3 and 19.7,
  // so they share the gap and neither covers the other's bleed.
  expect([19.1, 19.3, 19.7, 19.9].map((x) => color(x, 14))).toEqual(['red', 'red', 'blue', 'blue']);
});

test('a sheet whose fonts are not all there says so, and does not call itself PDF/X', async () => {
  const path = makePdf(join(work, 'name.pdf'), {
    size: [90, 90],
    content: '0 0 90 90 re f 1 g BT /F1 20 Tf (Kim) Tj ET',
  });
  queueParts(work, { name: path });
  const folder = await nest([60, 60], [{ part: 'name', x: 10, y: 10 }], { finalize }, ['Helvetica']);
  const catalog = open(join(folder, 'nested.pdf')).pdf.getTrailer().get('Root');
  // The missing font takes away the claim to be PDF/X, but the output profile is still named.
  expect(catalog.get('OutputIntents').length).toBe(1);
  expect(catalog.get('Metadata').readStream().asString()).not.toContain('PDF/X');
});

test.each<[string, (pdf: string) => void, Partial<NestPdf>]>([
  ['a part that is gone', (pdf) => rmSync(pdf), {}],
  ['a part whose file lost its end', (pdf) => truncateSync(pdf, readFileSync(pdf).indexOf('endstream')), {}],
  ['a name that leads elsewhere', () => {}, { process_id: '../job' }],
])('nothing is written for %s', async (_, spoil, more) => {
  queueTriangle();
  const { folder, ...payload } = nestParts(work, { width: 50, height: 50, copies: [{ part: 'triangle', x: 9, y: 9 }] });
  // Spoiled after the job is laid out, so that it is the command which meets the damage and not
  // the preparation.
  spoil(join(work, 'queued/triangle/original.pdf'));
  await expect(run({ type: 'creating_nest_pdf', ...payload, ...more }, () => undefined)).rejects.toThrow();
  // The SVG was there before the run. Nothing beside it means that a failure leaves no
  // half-written sheet behind.
  expect(readdirSync(folder)).toEqual(['job_final.svg']);
});
