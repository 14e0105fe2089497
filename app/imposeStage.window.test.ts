import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { makePdf, type TestPage } from '../engine/testing/makePdf.ts';
import type { JobPatch } from './shared/channels/impose.ts';
import { perMM } from './shared/units.ts';
import { TestApplication } from './testApplication.ts';
import { pageOf } from './testPage.ts';

const application = new TestApplication();
const { run, text, click, shows } = pageOf(application);

/** Each page is as bright as its number says, so that its picture can be told from all others. */
function greyPage(page: number, width = 148, height = 210): TestPage {
  const [w, h] = [width * perMM, height * perMM];
  return { size: [w, h], content: `${page / 40} g 0 0 ${w} ${h} re f` };
}

/** Pages that are seen on the stage, by the grey right of the middle of each picture. */
const pagesSeen = (pictures = '.imp-pictures canvas:first-child') =>
  run(`[...document.querySelectorAll('${pictures}')].map((canvas) => {
    const [grey] = canvas.getContext('2d').getImageData(canvas.width * 0.6, canvas.height / 2, 1, 1).data;
    return Math.round(grey / 255 * 40);
  })`);

const imposed = async (name: string, pages: TestPage[]) => {
  const path = makePdf(join(application.userDataDir, name), ...pages);
  const added = (await run(`qk.invoke('impose:jobs:add', { paths: [${JSON.stringify(path)}] })`)) as { ids: string[] };
  const [id = ''] = added.ids;
  await vi.waitFor(async () => expect(await text(`[data-id="${id}"] .imp-badge`)).toMatch(/Imposed|Stopped/));
  await click(`[data-id="${id}"]`);
  return id;
};

beforeAll(async () => {
  application.saveSettings({ language: { lang: 'en' } });
  await application.startForTools();
  await vi.waitFor(async () => {
    await click('[data-menu=impose]');
    expect(await text('.imp-tab.on')).toBe('Jobs');
  });
});
afterAll(() => application.remove());

it('shows each sheet of a book, flipped to by wheel and keys, and looks at one spot of all of them', async () => {
  const id = await imposed(
    'book.pdf',
    Array.from({ length: 30 }, (_, at) => greyPage(at + 1)),
  );
  await vi.waitFor(async () => expect(await pagesSeen()).toEqual([1, 2]));
  await application.turnWheel('.imp-stage', 2);
  await shows('.imp-nav b', 'Sheet 3');
  await vi.waitFor(async () => expect(await pagesSeen()).toEqual([5, 6]));

  await application.turnWheel('.imp-facevp', -6, { withControl: true });
  await shows('#imposeZoom', '299%');
  await vi.waitFor(async () => expect(await pagesSeen('.imp-tile')).toEqual([5, 6]));
  await application.press('PageDown', 'ArrowRight');
  await vi.waitFor(async () => expect(await pagesSeen('.imp-tile')).toEqual([9, 10]));
  expect(await text('#imposeZoom')).toBe('299%');

  await click('[data-sides=back]');
  await vi.waitFor(async () => expect(await pagesSeen()).toEqual([10]));
  expect(await text('#imposeZoom')).toBe('100%');
  await click('[data-sides=both]');

  // Imposed again, the book can be looked at until the new sheets are there.
  const patch: JobPatch = { presetId: 'builtin-saddle-a4' };
  await run(`void qk.invoke('impose:jobs:update', '${id}', ${JSON.stringify(patch)})`);
  await vi.waitFor(async () =>
    expect(await run(`document.querySelector('.imp-stage.rerunning .imp-sheet') !== null`)).toBe(true),
  );
  await shows('.imp-legend', expect.stringMatching(/^The centre of each spread is the fold/));
  await vi.waitFor(async () => expect(await pagesSeen()).toEqual([9, 23]));
});

it('shows what has become of a book while another screen was open', async () => {
  const id = await imposed('away.pdf', Array(4).fill(greyPage(1)));
  await shows('.imp-legend', expect.stringMatching(/^Two books placed spine to spine/));
  await click('[data-menu=preprocess]');
  await run(`qk.invoke('impose:jobs:update', '${id}', { presetId: 'builtin-saddle-a4' })`);
  const status = () =>
    run(`qk.invoke('impose:state').then(({ jobs }) => jobs.find((job) => job.id === '${id}').status)`);
  await vi.waitFor(async () => expect(await status()).toBe('ready'));
  await click('[data-menu=impose]');
  await shows('.imp-legend', expect.stringMatching(/^The centre of each spread is the fold/));
});

it('shows where pages of a book that stopped would stand out of their cells', async () => {
  const pages = Array.from({ length: 8 }, (_, at) => (at === 4 ? greyPage(5, 210, 148) : greyPage(at + 1)));
  await imposed('mixed.pdf', pages);
  await shows('.imp-strip', '4 sheet(s) · problem sheets: 3 1234');
  await vi.waitFor(async () => expect(await pagesSeen('.imp-prob canvas')).toEqual([5, 5]));
  expect(await text('.imp-prob')).toBe('Overflows the cell');
});
