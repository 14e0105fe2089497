import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Image } from 'mupdf';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { drawThumbnail } from '../engine/pdf/thumbnail.ts';
import { makePdf } from '../engine/testing/makePdf.ts';
import type { ChromiumHost } from './host/chromium/ChromiumHost.ts';
import { TestHost } from './host/chromium/testHost.ts';
import { runtime } from './node/runtime.ts';
import { PdfThumbUtil } from './shell/PdfThumbUtil.ts';

const home = new TestHost({});
let host: ChromiumHost;
beforeAll(async () => {
  host = await home.start({ appDir: runtime().appDir });
});
afterAll(() => home.remove());

it('draws first pages in a page that nobody sees, and says why a file gives none', async () => {
  const thumbs = new PdfThumbUtil(host);
  const pdf = makePdf(join(home.dir, 'A4 quer.pdf'), { size: [841.89, 595.28] }, { size: [10, 10] });
  const png = join(home.dir, 'derived/thumbs/1.png');
  const sizeOf = (file: Buffer) => [file.readUInt32BE(16), file.readUInt32BE(20)];
  const [first, missing] = await Promise.all([
    thumbs.generatePdfThumb(pdf, png),
    thumbs.generatePdfThumb(join(home.dir, 'missing.pdf'), `${png}.png`),
  ]);
  expect([first, missing]).toEqual([{ ok: true }, { ok: false, error: expect.any(String) }]);
  expect(sizeOf(readFileSync(png))).toEqual([200, 141]);
  expect(await thumbs.generatePdfThumb(pdf, png, 400)).toEqual({ ok: true });
  expect(sizeOf(readFileSync(png))).toEqual([400, 282]);
});

it('shows artwork under white ink that overprints, as the engine does', async () => {
  const pdf = join(home.dir, 'white.pdf');
  const white = '[/Separation/White/DeviceCMYK<</FunctionType 2/Domain[0 1]/C1[0 0 0 0]/N 1>>]';
  const content = '0 1 1 0 k 0 0 200 200 re f /Over gs /White cs 1 scn 0 0 200 200 re f';
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]>>',
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Contents 4 0 R/Resources<</ExtGState<</Over<</op true>>>>/ColorSpace<</White ${white}>>>>>>`,
    `<</Length ${content.length}>>stream\n${content}\nendstream`,
  ];
  const body = objects.map((object, at) => `${at + 1} 0 obj\n${object}\nendobj\n`).join('');
  writeFileSync(pdf, `%PDF-1.7\n${body}trailer\n<</Root 1 0 R>>\n%%EOF`);
  const pictures = ['page.png', 'engine.png'].map((name) => join(home.dir, name)) as [string, string];
  await new PdfThumbUtil(host).generatePdfThumb(pdf, pictures[0]);
  drawThumbnail({ pdfPath: pdf, outputPath: pictures[1], width: 200 });
  for (const picture of pictures) {
    const [red = 0, green = 0] = new Image(readFileSync(picture)).toPixmap().getPixels();
    expect(red - green).toBeGreaterThan(100);
  }
});
