import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { perMM } from '../../app/shared/units.ts';
import { fitPage } from '../copies/fitPage.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { withPdf } from '../pdf/openPdf.ts';
import { SmallPdf } from '../testing/SmallPdf.ts';
import { run } from './print_normalize.ts';

let folder: string;
let input: string;
let output: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'sizes-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  input = join(folder, 'input.pdf');
  output = join(folder, 'output.pdf');
});

const normalize = (deadline_s = 60) => run({ type: 'print_normalize', input, output, deadline_s }, () => undefined);

const points = (...millimetres: number[]) => millimetres.map((each) => each * perMM);
const box = (...millimetres: number[]) => `[${points(...millimetres).join(' ')}]`;

test.each<[width: number, height: number, size: string | undefined, change: string | undefined]>([
  [210, 297, 'A4', undefined],
  [297.2, 209.9, 'A4', undefined],
  [216, 303, 'A4', 'trimmed'],
  [212, 299, 'A4', 'trimmed'],
  [208, 297, 'A4', 'fitted'],
  [184, 256, 'B5', 'fitted'],
  [270, 390, '8JEOL', undefined],
  [158, 231, undefined, undefined], // A book's bleed is cut after binding.
  [216, 279, undefined, undefined],
  [92, 52, undefined, undefined],
])('a page of %i × %i mm becomes %s, %s', (width, height, size, change) => {
  const visible = points(10, 20, 10 + width, 20 + height) as mupdf.Rect;
  const fit = fitPage({ visible, unit: 1, isInOrder: true });
  expect([fit.size, fit.change]).toEqual([size, change]);
});

/** The part of a page that `area` names, in millimetres from its lower left corner. */
function drawn(path: string, page: number, [left, bottom, right, top]: number[] = []): Buffer {
  return withPdf(path, (pdf) => {
    const object = pdf.findPage(page);
    if (left !== undefined)
      for (const name of ['MediaBox', 'CropBox']) object.put(name, points(left, bottom!, right!, top!));
    const picture = pdf.loadPage(page).toPixmap([1, 0, 0, 1, 0, 0], mupdf.ColorSpace.DeviceGray, false);
    const [x0, y0, x1, y1] = pdf.loadPage(page).getBounds();
    expect([x1 - x0, y1 - y0].sort().map((side) => Math.round((side / perMM) * 10) / 10)).toEqual([210, 297]);
    return Buffer.from(picture.getPixels());
  });
}

/** How far the pictures lie apart on average. */
function difference(one: Buffer, other: Buffer): number {
  return one.reduce((sum, value, at) => sum + Math.abs(value - other[at]!), 0) / one.length;
}

test('pages are cut to a standard size, scaled to it or described in order, turned ones and their notes too', async () => {
  const pdf = new SmallPdf();
  const stamp = pdf.stream('/Subtype/Form/BBox[0 0 10 10]', '1 0 0 rg 0 0 10 10 re f');
  const note = (...place: number[]) => `/Annots[<</Subtype/Stamp/F 4/Rect${box(...place)}/AP<</N ${stamp}>>>>]`;
  const stripes = pdf.stream(
    '/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 40 40]/XStep 40/YStep 40/Resources<<>>',
    '0 0 1 rg 0 0 20 40 re f',
  );
  const content = `/Pattern cs /P scn 100 150 300 400 re f 0 g ${points(-5, 10, 40, 20).join(' ')} re f`;
  const resources = `/Pattern<</P ${stripes}>>`;
  const add = (more: string) => pdf.page({ content, resources, more });
  add(`/MediaBox${box(-3, -3, 213, 300)}/Rotate 90${note(20, 200, 60, 230)}`);
  add(`/MediaBox${box(0, 0, 207.9, 294.03)}${note(20, 200, 60, 230)}`);
  add(`/MediaBox${box(-20, 0, 300, 400)}/CropBox${box(0, 0, 210, 297)}`);
  add(`/MediaBox${box(0, 0, 92, 52)}`);
  writeFileSync(input, pdf.bytes());
  const before = readFileSync(input);

  expect(await normalize()).toMatchObject({
    status: 'applied',
    pages: 4,
    sizes: { A4: { pages: '1-3', count: 3 } },
    changed: { trimmed: 1, fitted: 1, normalized: 1 },
    changed_pages: { trimmed: '1', fitted: '2', normalized: '3' },
    nonstandard: { pages: '4', count: 1, sizes: { '92x52': 1 } },
    fit_scale: { min: 1.0101, max: 1.0101 },
    annots: { kept: 2 },
  });
  for (const page of [0, 2]) {
    expect(difference(drawn(output, page), drawn(input, page, [0, 0, 210, 297]))).toBeLessThan(0.5);
  }
  const scaled = drawn(output, 1);
  const expected = withPdf(input, (pdf) => {
    const page = pdf.loadPage(1);
    const picture = page.toPixmap(mupdf.Matrix.scale(210 / 207.9, 210 / 207.9), mupdf.ColorSpace.DeviceGray, false);
    return Buffer.from(picture.getPixels());
  });
  expect(difference(scaled, expected)).toBeLessThan(0.5);
  expect(readFileSync(input).equals(before)).toBe(true);
  expect(readdirSync(folder).sort()).toEqual(['input.pdf', 'output.pdf']);
});

test('no copy is made where none is needed, where the time is over, or of what is no PDF', async () => {
  writeFileSync(input, new SmallPdf().page().bytes());
  expect(await normalize()).toMatchObject({ status: 'not_needed', sizes: { A5: { pages: '1', count: 1 } } });
  expect(await normalize(0)).toMatchObject({ status: 'failed', code: 'timeout' });
  writeFileSync(input, 'no PDF');
  expect(await normalize()).toMatchObject({ status: 'failed', code: 'open_failed' });
  expect(existsSync(output)).toBe(false);
});
