import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import { runtime } from '../../node/runtime.ts';
import type { JobRow } from '../../shared/jobs.ts';
import type { NestingStatus } from '../../shared/mediator/events.ts';
import { ServiceMediator } from '../base/ServiceMediator.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import type { SpawnOptions } from '../engine/spawnPython.ts';
import { jobFiles } from '../hotfolder/jobFolders.ts';
import { SettingsService } from '../settings/SettingsService.ts';
import { workFolderPath } from '../settings/workFolders.ts';
import { SvgService } from './SvgService.ts';

/** The engine's runs; the test speaks for them. */
const runs: (SpawnOptions & { end(error?: Error): void })[] = [];

vi.mock('../engine/spawnPython.ts', () => ({
  spawnPython: (options: SpawnOptions) => ({
    promise: new Promise((resolve, reject) => {
      runs.push({ ...options, end: (error) => (error ? reject(error) : resolve(0)) });
    }),
  }),
}));

const logger = { log: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };
let workPath: string;
let bus: ServiceMediator;
let service: SvgService;
let rows: Record<string, Partial<JobRow>>;
let raised: unknown[];

beforeEach(() => {
  runs.length = 0;
  workPath = mkdtempSync(join(runtime().userDataDir, 'work-'));
  rows = {};
  raised = [];
  bus = new ServiceMediator();
  service = new SvgService({ serviceMediator: bus, logger });
  bus.addObserver('GetJobData', null, ({ job_id }) => (rows[job_id] as JobRow) ?? null);
  bus.addObserver('UpdateJobVerifyStatus', null, ({ job_id, ...mark }) => void Object.assign(rows[job_id] ?? {}, mark));
  bus.addObserver('GetQueuedList', null, ({ svgConvertComplete }) => raised.push(['keyrings', svgConvertComplete]));
  bus.addObserver('GetStickerQueuedList', null, () => raised.push('stickers'));
  bus.addObserver('CheckMissingThumbs', null, () => raised.push('CheckMissingThumbs'));
  bus.addObserver('PdfToSvgError', null, ({ error }) => raised.push(error));
});

function part(jobId: string, row: Partial<JobRow> | null = {}, ticket?: object): void {
  const folder = join(workPath, 'queued', jobId);
  mkdirSync(join(folder, 'derived/svg'), { recursive: true });
  writeFileSync(join(folder, 'original.pdf'), '');
  if (ticket) writeFileSync(join(folder, 'ticket.json'), JSON.stringify(ticket));
  if (row) rows[jobId] = { verify_status: '', options_json: '', ...row };
}

const drawn = (jobId: string, drawing = '', ending = '') =>
  writeFileSync(join(workPath, 'queued', jobId, 'derived/svg', `${jobId}${ending}.svg`), drawing);
const nextRun = (number: number) => vi.waitFor(() => runs[number - 1] ?? Promise.reject(new Error('No such run')));
const marks = () =>
  Object.fromEntries(Object.entries(rows).map(([id, row]) => [id, `${row.verify_status} ${row.options_json}`.trim()]));

/** Ends a conversion, and the flattening that follows it. */
async function finish(number: number, withoutOutline?: string): Promise<void> {
  const run = await nextRun(number);
  run.onMessage?.({ job_id: 'complete', ok: true });
  run.end();
  const outlines = await nextRun(number + 1);
  if (withoutOutline) {
    outlines.onMessage?.({ filename: `${withoutOutline}.svg`, ok: false, error: 'ERR_PDF_TOO_COMPLEX' });
  }
  outlines.end();
}

it('marks the parts of its run, and leaves the marks of other steps', async () => {
  const thumbnailFailure = { verify_status: 'fail', options_json: 'PDF conversion failed: no page' } as const;
  part('good');
  part('mended', { verify_status: 'fail', options_json: 'ERR_PDF_NOT_FOUND' });
  part('traced', { verify_status: 'fail', options_json: '칼선불일치' });
  part('no-longer-traced', { verify_status: 'auto_cutline', options_json: 'CUTLINE_FROM_IMAGE_AREA' });
  part('no-thumbnail', thumbnailFailure);
  part('no-thumbnail-traced', thumbnailFailure);
  part('bad');
  part('known-bad', { verify_status: 'dpi_warning', options_json: '72 dpi' });
  part('forgotten');
  part('endless');

  const done = service.respondToPdfToSvg({ workPath, productType: 'keyring' });
  const run = await nextRun(1);
  for (const jobId of [
    'good',
    'endless',
    'mended',
    'traced',
    'no-longer-traced',
    'no-thumbnail',
    'no-thumbnail-traced',
  ]) {
    drawn(jobId);
    run.onMessage?.({ job_id: jobId, ok: true, cutline_source: jobId.endsWith('-traced') ? 'image_area' : 'layer' });
  }
  drawn('traced');
  run.onMessage?.({ job_id: 'traced', ok: true, cutline_source: 'image_area' });
  run.onMessage?.({ job_id: 'no-longer-traced', ok: true, cutline_source: 'layer' });
  run.onMessage?.({ job_id: 'bad', ok: false });
  run.onMessage?.({ job_id: 'known-bad', ok: false, error: 'ERR_NO_PATHS' });
  part('late');
  await finish(1, 'endless');
  await done;

  expect(marks()).toEqual({
    good: '',
    mended: '',
    traced: 'auto_cutline CUTLINE_FROM_IMAGE_AREA',
    'no-longer-traced': '',
    'no-thumbnail': 'fail PDF conversion failed: no page',
    'no-thumbnail-traced': 'fail PDF conversion failed: no page',
    bad: 'fail ERR_CUTLINE_MISMATCH',
    'known-bad': 'dpi_warning 72 dpi',
    forgotten: 'fail ERR_CUTLINE_MISMATCH',
    endless: 'fail ERR_PDF_TOO_COMPLEX',
    late: '',
  });
  expect(raised.slice(-2)).toEqual([['keyrings', true], 'CheckMissingThumbs']);
});

it('does not judge stickers that have no cut line in their PDF', async () => {
  part('image', {}, { source_type: 'image' });
  part('sheet', {}, { source_type: 'pdf', origin: 'web', order: { nest_unit: 'sheet' } });
  part('shape', {}, { source_type: 'pdf', origin: 'web', order: { nest_unit: 'shape' } });
  part('young');
  const done = service.respondToPdfToSvg({ workPath, productType: 'sticker' });
  (await nextRun(1)).onMessage?.({ job_id: 'image', ok: false, error: 'ERR_PDF_NOT_FOUND' });
  await finish(1);
  await done;
  const failed = 'fail ERR_CUTLINE_MISMATCH';
  expect(marks()).toEqual({ image: '', sheet: '', shape: failed, young: failed });
  expect(raised).toEqual(['stickers']);
});

it('turns all requests that come during a run into one run after it', async () => {
  const requests = [1, 2, 3, 4].map(() => service.respondToPdfToSvg({ workPath, productType: 'keyring' }));
  await finish(1);
  await Promise.all(requests);
  await finish(3);
  await vi.waitFor(() => expect(raised).toHaveLength(4));
  expect(runs.map(({ payload }) => payload.type)).toEqual([
    'pdf_to_svg',
    'simplify_path',
    'pdf_to_svg',
    'simplify_path',
  ]);
  expect(raised).toEqual([['keyrings', false], 'CheckMissingThumbs', ['keyrings', true], 'CheckMissingThumbs']);
});

it('tells why the engine gave up', async () => {
  const causes = ['OSError: [WinError 1455] paging file', 'RuntimeError: no', 'nothing to tell'];
  for (const [index, line] of causes.entries()) {
    const done = service.respondToPdfToSvg({ workPath });
    const run = await nextRun(index + 1);
    run.onStderr?.(line);
    run.end(new Error('exit code 1'));
    await done;
  }
  await vi.waitFor(() => expect(raised).toHaveLength(3));
  expect(raised).toEqual([
    expect.stringContaining('메모리'),
    'PDF→SVG 변환 실패: RuntimeError: no',
    'PDF→SVG 변환 중 오류가 발생했습니다.',
  ]);
});

it('looks for the cut-line layers that are saved for the product', async () => {
  const settings = new SettingsService({ serviceMediator: new ServiceMediator(), logger });
  serviceRegistry.register('settings', settings);
  await settings.saveSettings('nesting_options', { cutlineNames: [' cut ', '', 'Kiss'] });
  void service.respondToPdfToSvg({ workPath, productType: 'keyring' });
  expect((await nextRun(1)).payload).toMatchObject({ layer: 'cut,Kiss', fallback_image_area: true });
  void service.respondToPdfToSvg({ workPath: `${workPath}/stickers`, productType: 'sticker' });
  expect((await nextRun(2)).payload).toMatchObject({ layer: 'cut,Kiss,CutContour', fallback_image_area: false });
  await settings.saveSettings('sticker_nesting_options', { cutline2: 'Knife', dieCutSpotName: 'Through Cut' });
  void service.respondToPdfToSvg({ workPath: `${workPath}/more-stickers`, productType: 'sticker' });
  expect((await nextRun(3)).payload).toMatchObject({ layer: 'Knife,Through Cut' });
});

it('measures parts without a cut line again once cut lines have other names, but not while a sheet is nested', async () => {
  workPath = workFolderPath('hotfolder');
  const settings = new SettingsService({ serviceMediator: bus, logger });
  serviceRegistry.register('settings', settings);
  const names = { found: 'data-names="Old"', traced: 'data-names="" data-sought="Old"', earlier: 'data-names=""' };
  for (const [jobId, attributes] of Object.entries(names)) {
    part(jobId);
    for (const ending of ['', '_flattened']) drawn(jobId, `<svg ${attributes}>`, ending);
  }
  bus.addService('svg', service);
  let isNesting = true;
  bus.addObserver('GetNestingStatus', null, () => ({ isNesting }) as NestingStatus);
  const measured = () => Object.keys(names).filter((id) => existsSync(jobFiles(workPath, id).flattened));

  await settings.saveSettings('nesting_options', { cutlineNames: ['Old'] });
  await finish(1); // For the part of an earlier version, which does not say what it was looked through for.
  expect(measured()).toEqual(['found', 'traced', 'earlier']);
  isNesting = false;
  bus.notification('NestingError', { jobId: '', error: '' });
  await finish(3);
  expect(measured()).toEqual(['found', 'traced']);
  await settings.saveSettings('nesting_options', { cutlineNames: ['New'] });
  expect((await nextRun(5)).payload).toMatchObject({ layer: 'New' });
  expect(measured()).toEqual(['found']);
});

it('measures a sticker again when the name of its die cut is now one of a kiss cut', async () => {
  workPath = workFolderPath('hotfolderSticker');
  serviceRegistry.register('settings', new SettingsService({ serviceMediator: bus, logger }));
  bus.addService('svg', service);
  const names = {
    foreign: 'data-names="Old,CutContour" data-sought="Old"',
    earlier: 'data-names="CutContour"',
    otherWayRound: 'data-names="PerfCutContour" data-sought="PerfCutContour"',
    ours: 'data-names="CutContour" data-sought=""',
  };
  for (const [jobId, attributes] of Object.entries(names)) {
    part(jobId, {}, { source_type: jobId === 'ours' ? 'image' : 'pdf' });
    for (const ending of ['', '_flattened']) drawn(jobId, `<svg ${attributes}>`, ending);
  }
  const measuredAfter = async (dieCutSpotName: string) => {
    const stickers = { dieCutSpotName, kissCutSpotName: 'CutContour' };
    await serviceRegistry.get('settings')!.saveSettings('sticker_nesting_options', stickers);
    const run = { hotfolder_dir: workPath, layer: expect.stringContaining(dieCutSpotName), kiss_name: 'CutContour' };
    await vi.waitFor(() => expect(runs.map(({ payload }) => payload)).toContainEqual(expect.objectContaining(run)));
    for (const { end } of runs) end(); // That for the keyrings may be the last.
    return Object.keys(names).filter((id) => existsSync(jobFiles(workPath, id).flattened));
  };
  expect(await measuredAfter('PerfCutContour')).toEqual(['otherWayRound', 'ours']);
  expect(await measuredAfter('ThroughCut')).toEqual(['ours']);
});
