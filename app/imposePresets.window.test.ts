import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { makePdf } from '../engine/testing/makePdf.ts';
import { perMM } from './shared/units.ts';
import { TestApplication } from './testApplication.ts';
import { pageOf } from './testPage.ts';

const application = new TestApplication();
const { run, text, click, shows } = pageOf(application);

const field = (path: string) => `document.getElementById('preset.${path}')`;
const type = (path: string, value: string | number) =>
  run(`${field(path)}.value = ${JSON.stringify(value)};
    ${field(path)}.dispatchEvent(new Event('input', { bubbles: true }))`);
const edited = () => text('.imp-presets .sel');
const names = () =>
  run(`[...document.querySelectorAll('.imp-presets .imp-job .cut:first-child')].map((item) => item.textContent)`);
/** The sheets of the sample that have their picture. */
const drawnFaces = () =>
  run(`[...document.querySelectorAll('.imp-samples .imp-face:has(canvas)')].map((face) => face.textContent.trim())`);

beforeAll(async () => {
  application.saveSettings({ language: { lang: 'en' } });
  await application.startForTools();
  await vi.waitFor(async () => {
    await click('[data-menu=impose]');
    await click('[data-tab=presets]');
    expect(await edited()).toBe('A4 perfect · Indigo A3 Default Perfect binding (2-up) · 430×305 · numbers off');
  });
});
afterAll(() => application.remove());

it('shows what a new preset does before it is saved, and imposes books with it', async () => {
  await click('#presetNew');
  expect(await edited()).toBe('New preset Not saved');
  await type('name', 'Notebooks');
  await click('[data-method=saddle]');
  await type('sheet.w', '');
  await click('#presetSave');
  expect(await text('.imp-presetfoot .err-text')).toBe('Sheet size must be 50–3000 mm');
  await shows('.imp-samplebody', 'Fix the sheet/trim values to see the preview.');

  for (const [path, value] of Object.entries({ 'sheet.w': 320, 'sheet.h': 230, 'trim.w': 148, 'trim.h': 210 }))
    await type(path, value);
  const faces = ['Sheet 1 front', 'Sheet 1 back', 'Sheet 2 front', 'Sheet 2 back'];
  await vi.waitFor(async () => expect(await drawnFaces()).toEqual(faces));
  await click('#presetSave');
  await shows('.notice:last-child', 'Preset saved.');
  expect(await edited()).toBe('Notebooks Saddle stitch · 320×230 · numbers off');

  await click('[data-tab=jobs]');
  const book = makePdf(
    join(application.userDataDir, 'book.pdf'),
    ...Array(8).fill({ size: [148 * perMM, 210 * perMM] }),
  );
  await application.drop([book], '.imp-stage');
  await vi.waitFor(async () => expect(await text('#imposeJobPreset')).toContain('Notebooks'));
  await run(`imposeJobPreset.selectedIndex = 4; imposeJobPreset.dispatchEvent(new Event('change', { bubbles: true }))`);
  await shows('.imp-toolbar', expect.stringContaining('320 × 230 mm · Duplex'));
  await click('[data-tab=presets]');
});

it('keeps what is being edited until the user gives it up, and never loses the last preset', async () => {
  await type('numbers.format', 'Page {page}');
  await click('[data-tab=jobs]');
  await click('[data-tab=presets]');
  expect(await run(`${field('numbers.format')}.value`)).toBe('Page {page}');

  await click('[data-preset=builtin-saddle-a4]');
  await application.press('Escape');
  expect(await edited()).toMatch(/^Notebooks/);
  await click('[data-preset=builtin-saddle-a4]');
  await click('#presetUnsavedYes');
  await vi.waitFor(async () => expect(await edited()).toMatch(/^A4 saddle stitch/));

  await click('#presetDuplicate');
  await vi.waitFor(async () => expect(await edited()).toMatch(/^A4 saddle stitch · A3 \(2\)/));
  await click('.imp-presets .imp-job:nth-child(5)');
  await vi.waitFor(async () => expect(await edited()).toMatch(/^Notebooks/));
  for (let left = 5; left > 0; left -= 1) {
    await click('#presetDelete');
    await click('#presetRemovalYes');
    await vi.waitFor(async () => expect(await names()).toHaveLength(left));
  }
  expect(await run('presetDelete.disabled')).toBe(true);

  // The book still knows by which name it was imposed, and can go on to the preset that is left.
  await click('[data-tab=jobs]');
  await shows('#imposeJobPreset :checked', 'Notebooks');
  await run(`imposeJobPreset.selectedIndex = 1; imposeJobPreset.dispatchEvent(new Event('change', { bubbles: true }))`);
  await shows('.imp-job.sel .sub', 'A4 saddle stitch · A3 (2) · Added manually');
});
