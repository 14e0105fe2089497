import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { makePdf } from '../engine/testing/makePdf.ts';
import type { ChromiumHost } from './host/chromium/ChromiumHost.ts';
import { TestHost } from './host/chromium/testHost.ts';
import { runtime } from './service/base/runtime.ts';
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
