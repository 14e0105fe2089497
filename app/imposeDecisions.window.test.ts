import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { makePdf } from '../engine/testing/makePdf.ts';
import { defaultPresets } from './shared/impose/preset.ts';
import { perMM } from './shared/units.ts';
import { TestApplication } from './testApplication.ts';
import { pageOf } from './testPage.ts';

const application = new TestApplication();
const { run, text, click, shows } = pageOf(application);
const inUserData = (...names: string[]) => join(application.userDataDir, ...names);

const writeBook = (name: string, ...pages: [w: number, h: number][]) =>
  makePdf(inUserData(name), ...pages.map(([w, h]) => ({ size: [w * perMM, h * perMM] as [number, number] })));

const status = () => text('.imp-job.sel .imp-badge');
const isImposed = () => vi.waitFor(async () => expect(await status()).toBe('Imposed'));
/** What the file has of its own, as the application knows it. */
const overrides = () => run(`window.qk.invoke('impose:state').then(({ jobs }) => jobs[0].overrides)`);
const type = (field: string, value: string) =>
  run(`${field}.value = ${JSON.stringify(value)}; ${field}.dispatchEvent(new Event('input', { bubbles: true }))`);
const choosePreset = (id: string) =>
  run(`imposeJobPreset.value = '${id}'; imposeJobPreset.dispatchEvent(new Event('change', { bubbles: true }))`);
const row = (name: string) => text(`.imp-row[aria-label="${name}"] button`);

beforeAll(async () => {
  const presets = defaultPresets('en').map((preset) => ({
    ...preset,
    output: { ...preset.output, folder: inUserData('sheets') },
  }));
  application.saveSettings({
    language: { lang: 'en' },
    impose_presets: { version: 1, presets, defaultId: presets[0]!.id },
  });
  await application.startForTools();
  await vi.waitFor(async () => {
    await click('[data-menu=impose]');
    expect(await text('.imp-side')).toBe('Select a job.');
  });
});
afterAll(() => application.remove());

it('asks once what becomes of pages of unknown size, and keeps the answer through changes taken back', async () => {
  const book = writeBook('odd.pdf', ...Array<[number, number]>(200).fill([151, 163]));
  await application.drop([book], '.imp-stage');
  await vi.waitFor(async () => expect(await status()).toBe('Warning 1'));
  await shows('.imp-size h4', 'Warning 1');
  expect(await text('[data-does=ack]')).toBeUndefined();
  await click('[data-does=export][data-value=folder]');
  await shows('.imp-size.attn h4', 'Warning 1');
  expect(await text('.notice:last-child')).toMatch(/^Not exported — the file size \(151×163\) differs/);

  await click('[data-does=size][data-value=fit]');
  await isImposed();
  await shows('.imp-size h4', 'Your choices');

  await click('[data-does=panel][data-value=trim]');
  await type('imposeOwnWidth', '5');
  await shows('.imp-panel-st.err', 'Trim size must be 10–2000 mm');
  await type('imposeOwnWidth', '151');
  await type('imposeOwnHeight', '163');
  await vi.waitFor(async () => expect(await overrides()).toEqual({ trim: { auto: false, w: 151, h: 163, bleed: 0 } }));
  await application.press('Escape');
  await vi.waitFor(async () => expect(await overrides()).toEqual({ sizeChoice: 'fit' }));
  await isImposed();
  await shows('.imp-size h4', 'Your choices');
});

it('imposes one file with other page numbers while they are typed, and sends it out like that', async () => {
  await click('#imposeNumbersSwitch');
  await vi.waitFor(async () =>
    expect(await overrides()).toMatchObject({ numbers: { enabled: true, format: '{page}' } }),
  );
  await click('[data-token="{total}"]');
  expect(await run('imposeOwnFormat.value')).toBe('{page}{total}');
  await run('imposeOwnFormat.focus(); imposeOwnFormat.setSelectionRange(0, 0)');
  await application.press('a', 'b');
  await vi.waitFor(async () => expect(await overrides()).toMatchObject({ numbers: { format: 'ab{page}{total}' } }));
  await shows('.imp-panel-st', 'Shown in the preview — confirm with [Apply and close]; [Cancel] reverts');
  expect(await run('[document.activeElement.id, imposeOwnFormat.selectionStart]')).toEqual(['imposeOwnFormat', 2]);

  await click('[data-token="{total}"]');
  await click('[data-does=keepPanel]');
  await vi.waitFor(async () =>
    expect(await row('Page numbers')).toBe(
      'Page numbersOn · Bottom outside · ab{total}{page}{total} · this file only ›',
    ),
  );
  await isImposed();
  await click('[data-does=export][data-value=folder]');
  await vi.waitFor(() => expect(readdirSync(inUserData('sheets'))).toEqual(['odd_imposed.pdf']));
  await shows('.imp-sent .cut', 'Sent: odd_imposed.pdf');

  await click('#imposeNumbersSwitch');
  await vi.waitFor(async () => expect(await row('Page numbers')).toBe('Page numbersOff · this file only ›'));
});

it('lets the user place each page that is unlike the others, and imposes the book when all are answered', async () => {
  const [a4, a5, a6]: [number, number][] = [
    [210, 297],
    [148, 210],
    [105, 148],
  ] as never;
  const pages = [a5, a5, [210, 148] as [number, number], a5, a6, a5, a5, a4];
  await application.drop([writeBook('mixed.pdf', ...(pages as [number, number][]))], '.imp-stage');
  await shows('.imp-stopcard > p', '3 page(s) have a different size. Choose how to place each one.');
  await click('[data-does=hold]');
  await shows('.imp-job.sel .imp-badge', 'On hold');
  await vi.waitFor(async () =>
    expect(await run(`document.querySelectorAll('.imp-prob canvas').length`)).toBeGreaterThan(0),
  );
  await click('[data-does=rerun]');
  await shows('.imp-job.sel .imp-badge', 'Stopped · mixed page sizes');
  await shows('.imp-stopcard h4', 'Stopped — this file was not imposed');
  const isReady = () => run(`!document.querySelector('[data-does=imposeChosen]').disabled`);
  const answers = { 3: 'rotate90', 5: 'scale_up', 8: 'skip' };
  for (const [page, answer] of Object.entries(answers)) {
    expect(await isReady()).toBe(false);
    await click(`[data-does=page][data-page="${page}"][data-value=${answer}]`);
  }
  expect(await isReady()).toBe(true);
  await click('[data-does=imposeChosen]');
  await isImposed();
  await shows(
    '.imp-review',
    'Your choices p. 3: rotated 90°p. 5: enlarged (ratio kept)p. 8: left out (still counted in numbering)',
  );
});

it('lets a book pass whose bleed has no room, once somebody has seen it', async () => {
  await application.drop([writeBook('tight.pdf', ...Array<[number, number]>(8).fill([216, 303]))], '.imp-stage');
  await shows('.imp-job.sel .cut', 'tight.pdf');
  await isImposed();
  await choosePreset('builtin-saddle-a4');
  await shows('.imp-review h4', 'Warning 2');
  await click('[data-does=ack]');
  await isImposed();
  await shows('.imp-review.acked h4', 'Reviewed 2');
});

it('works out how far the inner sheets of a stitched book move, until the user knows better', async () => {
  await application.drop([writeBook('stitched.pdf', ...Array<[number, number]>(64).fill([148, 210]))], '.imp-stage');
  await shows('.imp-job.sel .cut', 'stitched.pdf');
  await isImposed();
  await choosePreset('builtin-saddle-a5-dup');
  await vi.waitFor(async () => expect(await row('Creep compensation')).toBe('Creep compensationOff ›'));
  await click('#imposeCreepSwitch');
  await shows('.imp-creep-calc', '16 sheets (64 pp) · 0.125 mm per sheet · outer sheet 0');

  const line = () =>
    run(`[...document.querySelectorAll('.imp-creep-line :is(select, input)')].map(({ value }) => value).join(' ') +
      (document.querySelector('.imp-creep-manual').hidden ? '' : ' manual')`);
  const choose = (paper: string) =>
    run(`(() => { const paper = document.querySelector('[data-creep=paper]');
      paper.value = '${paper}'; paper.dispatchEvent(new Event('change', { bubbles: true })); })()`);
  const innermost = `document.querySelector('[data-creep=innermost]')`;
  expect(await line()).toBe('uncoated 100 1.88');
  await choose('thickness');
  expect(await line()).toBe('thickness 0.125 1.88');
  await type(innermost, '2');
  expect(await line()).toBe('thickness 0.125 2 manual');
  await type(innermost, '');
  await shows('.imp-panel-st.err', 'Innermost shift must be 0.01–20 mm');
  await click('[data-creep=toAuto]');
  await choose('uncoated');
  expect(await line()).toBe('uncoated 100 1.88');
  await click('[data-does=keepPanel]');
  await vi.waitFor(async () =>
    expect(await row('Creep compensation')).toBe('Creep compensationOn · innermost 1.88 mm · this file only ›'),
  );
});
