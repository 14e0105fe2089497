import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import type { CutLineSearch } from '../../app/shared/engineCommands.ts';
import { signedArea } from '../../app/shared/geometry/path.ts';
import { spotColor } from '../pdf/color.ts';
import { toRing } from '../pdf/curves.ts';
import { PdfWriter } from '../pdf/PdfWriter.ts';
import { type PdfDictionary, textString } from '../pdf/values.ts';
import { boundsOf } from '../sticker/cutAround.ts';
import { makeCutLine } from './makeCutLine.ts';
import { readCutLine } from './svg.ts';

const folder = mkdtempSync(join(tmpdir(), 'cut-lines-'));
afterAll(() => rmSync(folder, { recursive: true }));
const parts = join(import.meta.dirname, '../testing/parts');
const output = join(folder, 'cut.svg');

function convert(pdfPath: string, options: Partial<CutLineSearch> & { fallback?: boolean } = {}) {
  rmSync(output, { force: true });
  const { layer = '칼선, CutContour ,Die Cut', fallback = true, ...names } = options;
  const search = { ratio: 0.1, layer, fallback_image_area: fallback, ...names };
  return makeCutLine({ pdfPath, outputPath: output, search });
}

/** A page of 200 × 100 points whose content may use the inks Cut and Plain, the layers L and M, and the form Inner. */
function draw(content: string, page: PdfDictionary = {}): string {
  const path = join(folder, 'part.pdf');
  const writer = new PdfWriter(path);
  const layer = writer.add({ Type: '/OCG', Name: textString('칼선'.normalize('NFD')) });
  const inks = { Cut: spotColor('cutcontour', [0, 1, 0, 0]), Plain: spotColor('Gold', [0, 0, 1, 0]) };
  const form = { Type: '/XObject', Subtype: '/Form', BBox: [0, 0, 100, 100], Resources: { ColorSpace: inks } };
  const innermost = writer.addStream(
    { ...form, Matrix: [0, 1, -1, 0, 100, 0] },
    '/Cut CS 1 SCN 0 0 m 10 0 20 10 20 40 c s',
  );
  const inner = writer.addStream(
    { ...form, Resources: { XObject: { Deep: innermost } } },
    'q 2 0 0 2 0 0 cm /Deep Do Q',
  );
  const pages = writer.reserve();
  const resources = {
    ColorSpace: inks,
    Properties: { L: layer, M: { Type: '/OCMD', OCGs: [layer] } },
    XObject: { Inner: inner },
  };
  const entries = { Type: '/Page', Parent: pages, MediaBox: [0, 0, 200, 100], Resources: resources, ...page };
  const kid = writer.add({ ...entries, Contents: writer.addStream({}, content) });
  writer.add({ Type: '/Pages', Kids: [kid], Count: 1 }, pages);
  writer.finish(writer.add({ Type: '/Catalog', Pages: pages, OCProperties: { OCGs: [layer], D: { OFF: [layer] } } }));
  return path;
}

const pathData = () => / d="([^"]*)"/.exec(readFileSync(output, 'utf8'))?.[1];

test('curves of nested forms arrive where the page shows them', () => {
  expect(convert(draw('1 0 0 1 5 -3 cm /Inner Do'))).toBe('layer');
  // Turned by the inner form, doubled by the outer one, moved by the page; y points down.
  expect(pathData()).toBe('M205 103C205 83 185 63 125 63Z');
  expect(convert(draw('1 0 0 1 5 -3 cm /Inner Do', { Rotate: 90, CropBox: [10, 20, 200, 100] }))).toBe('layer');
  expect(pathData()).toBe('M-23 195C-3 195 17 175 17 115Z');
});

test('a page that shows one part of a sheet has the cut line of that part alone', () => {
  expect(convert(draw('/Cut CS 1 SCN 10 10 40 40 re S 110 10 40 40 re S', { CropBox: [100, 0, 200, 100] }))).toBe(
    'layer',
  );
  expect(pathData()).toBe('M10 90L50 90L50 50L10 50Z');
});

test.each([
  [
    'a layer that is switched off',
    '/OC /L BDC 10 10 50 50 re S EMC 1 0 0 rg 0 0 9 9 re f',
    'M10 90L60 90L60 40L10 40Z',
  ],
  [
    'a rule that names layers',
    '/OC /M BDC /Span BMC 10 10 50 50 re f EMC EMC 0 0 9 9 re f',
    'M10 90L60 90L60 40L10 40Z',
  ],
  ['a filled area in the ink', '/Cut cs 1 scn 10 10 m 60 10 l 60 60 l f 0 g 0 0 9 9 re f', 'M10 90L60 90L60 40Z'],
  [
    'sides drawn one by one, in any order and direction',
    '/Cut CS 1 SCN 10 10 m 60 10 l S 60 60 m 10 10 l S 60 60 m 60 40 60.1 20 60 10.1 c S',
    'M60 40C60 60 60.1 80 60 89.9L60 90L10 90L60 40Z',
  ],
])('finds the cut line: %s', (_, content, expected) => {
  expect(convert(draw(content))).toBe('layer');
  expect(pathData()).toBe(expected);
});

test.each<[string, Partial<CutLineSearch>, string | object]>([
  [
    'the usual ones, in which it will be cut',
    { layer: 'Schnitt' },
    'M10 90L60 90L60 40L10 40Z M0 100L90 100L90 10L0 10Z',
  ],
  [
    'the ink of the sheet',
    { layer: 'Schnitt', spot_name: 'Gold' },
    'M10 90L60 90L60 40L10 40Z M0 100L90 100L90 10L0 10Z M5 95L10 95L10 90L5 90Z',
  ],
  ['none that stands for another cut', { layer: '칼선', kiss_name: 'CutContour' }, 'M10 90L60 90L60 40L10 40Z'],
])('a part is measured by all names of cut lines: %s', (_, names, expected) => {
  const content = '/OC /L BDC 10 10 50 50 re S EMC /Cut CS 1 SCN 0 0 90 90 re S /Plain CS 1 SCN 5 5 5 5 re S';
  expect(convert(draw(content), { ...names, fallback: false })).toBe('layer');
  expect(pathData()).toBe(expected);
});

test.each([
  ['only a picture in the layer', '/OC /L BDC BI /W 1 /H 1 /BPC 8 /CS /G ID x EI EMC', 'ERR_NO_PATH_IN_LAYER|칼선'],
  ['a line that is open', '/Cut CS 1 SCN 10 10 m 60 10 l 60 60 l S', 'ERR_NO_CLOSED_CURVE'],
  ['a line there and back', '/Cut CS 1 SCN 10 10 m 60 10 l s', 'ERR_NO_VALID_PATHS'],
  ['another ink', '/Plain CS 1 SCN 10 10 50 50 re S', 'ERR_CUTLINE_NOT_FOUND'],
])('says what is wrong: %s', (_, content, fault) => {
  expect(
    convert(draw(content), { layer: '칼선,CutContour'.slice(0, fault.includes('|') ? 2 : 99), fallback: false }),
  ).toEqual({
    fault,
  });
  expect(existsSync(output)).toBe(false);
});

test('an empty page has no outline either', () => {
  expect(convert(draw('1 1 m'))).toEqual({ fault: 'ERR_NO_PATHS' });
});

test('what fills its page is as large as that, and a part like the sheet fits it', () => {
  expect(convert(draw('0 0 200 100 re f'))).toBe('image_area');
  const [outline] = readCutLine(readFileSync(output, 'utf8')).curves;
  expect(boundsOf(outline!)).toEqual({ minX: 0, minY: 0, maxX: 200, maxY: 100, width: 200, height: 100 });
});

test('letters get one outline together, which leaves the end of short lines free', () => {
  const line = (y: number, letters: number) =>
    Array.from({ length: letters }, (_, at) => `${10 + 4 * at} ${y} 2 3 re f`).join('\n');
  expect(convert(draw([80, 74, 68, 62].map((y) => line(y, 45)).join('\n') + [50, 44].map((y) => line(y, 10))))).toBe(
    'image_area',
  );
  const { curves } = readCutLine(readFileSync(output, 'utf8'));
  expect(curves).toHaveLength(1);
  const area = signedArea(toRing(curves[0]!, 1));
  const lines = 178 * 21 + 38 * 18;
  expect(Math.abs(area - lines)).toBeLessThan(150);
});

/** What the drawings were made of, in points from the upper left corner. */
test.each([
  { file: 'ghostscript-layer', source: 'layer', box: [33.5, 5, 150.2, 216.6] },
  { file: 'reportlab-ink', source: 'layer', box: [23.8, 14.4, 176.2, 144.8] },
  { file: 'cairo-plain', source: 'image_area', box: [20.9, 13, 193, 125.6] },
  { file: 'inkscape-plain', source: 'image_area', box: [23.3, 30.5, 149.8, 114.2] },
  { file: 'libreoffice-plain', source: 'image_area', box: [0, 0, 170.8, 128.3] }, // It paints the page white.
])('reads parts drawn with $file', ({ file, source, box }) => {
  expect(convert(join(parts, `${file}.pdf`))).toBe(source);
  const rings = readCutLine(readFileSync(output, 'utf8')).curves.map((curve) => toRing(curve, 20));
  const along = (axis: number) => rings.flatMap((ring) => [...ring.filter((_, at) => at % 2 === axis)]);
  const [xs, ys] = [along(0), along(1)];
  const found = [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
  const allowed = source === 'layer' ? 0.06 : 72 / 300; // A silhouette is as exact as a pixel.
  found.forEach((value, at) => void expect(Math.abs(value - box[at]!)).toBeLessThan(allowed));
});

test('half a file is not cut along half a line', () => {
  const half = join(folder, 'half.pdf');
  const whole = readFileSync(join(parts, 'reportlab-ink.pdf'));
  writeFileSync(half, whole.subarray(0, whole.length * 0.8));
  expect(() => convert(half)).toThrow('ERR_PDF_INCOMPLETE');
});
