import { existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import { runtime } from '../../node/runtime.ts';
import type { EnginePayload } from '../../shared/engineCommands.ts';
import type { JobRow } from '../../shared/jobs.ts';
import { ServiceMediator } from '../base/ServiceMediator.ts';
import { EngineEnded } from '../engine/EngineEnded.ts';
import { type DaemonRequest, getDaemon, type PythonDaemon, RequestExpired } from '../engine/pythonDaemon.ts';
import { diesWithin } from '../nesting/lifeSpan.ts';
import { amendTicket, jobFiles, readTicket } from './jobFolders.ts';
import { missingThumbnails } from './missingThumbnails.ts';
import { ThumbnailQueue } from './ThumbnailQueue.ts';

/** One request to the engine; the test answers it. */
interface Run extends DaemonRequest {
  jobs: string[];
  succeed(): void;
  fail(error: Error): void;
}

type ThumbnailOrder = Extract<EnginePayload<'pdf_thumb'>, { jobs: object }>;

const runs: Run[] = [];

function take(request: DaemonRequest) {
  const jobs = (request.payload as ThumbnailOrder).jobs.map((job) => job.job_id);
  const promise = new Promise<0>((resolve, reject) => {
    runs.push({ ...request, jobs, succeed: () => resolve(0), fail: reject });
  });
  return { promise };
}

vi.mock(import('../engine/spawnPython.ts'), async (original) => ({
  ...(await original()),
  spawnPython: take as never,
}));
vi.mock(import('../engine/pythonDaemon.ts'), async (original) => ({ ...(await original()), getDaemon: vi.fn() }));
vi.mock('node:fs/promises', async (original) => {
  return (await import('../nesting/lifeSpan.ts')).filesWhileAlive(await original<typeof import('node:fs/promises')>());
});

let workPath: string;
let queue: ThumbnailQueue;
let bus: ServiceMediator;
let row: Partial<JobRow>;
const raised: string[] = [];

beforeEach(() => {
  runs.length = raised.length = 0;
  workPath = mkdtempSync(join(runtime().userDataDir, 'work-'));
  row = {};
  bus = new ServiceMediator();
  bus.addObserver('CompletePdfToPng', null, ({ job_id }) => raised.push(`${job_id} done`));
  bus.addObserver('UpdateJobVerifyStatus', null, (mark) => {
    raised.push(`${mark.job_id} ${mark.verify_status || 'cleared'}`);
    Object.assign(row, mark);
  });
  bus.addObserver('GetJobData', null, () => row as JobRow);
  queue = newQueue();
});

const newQueue = () => new ThumbnailQueue({ mediator: bus, logger: { ...console, log: vi.fn(), warn: vi.fn() } });

function add(...ids: string[]): boolean[] {
  return ids.map((jobId) => {
    const folder = join(workPath, 'queued', jobId);
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, 'original.pdf'), '');
    return queue.add({ jobId, pdfPath: join(folder, 'original.pdf'), outputPath: pngOf(jobId) });
  });
}

const pngOf = (jobId: string) => join(workPath, 'queued', jobId, 'derived/thumbs', `${jobId}.png`);
const markerOf = (jobId: string) => pngOf(jobId).replace('.png', '.failed');

function draw(path: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, '');
}

async function nextRun(number: number): Promise<Run> {
  await vi.waitFor(() => expect(runs).toHaveLength(number));
  return runs[number - 1]!;
}

const ended = (onPurpose = false) => new EngineEnded('process exited', onPurpose);

it('draws ten at a time, each job once', async () => {
  const ids = Array.from({ length: 23 }, (_, i) => `job${i}`);
  expect(add(...ids, 'job0', 'job22')).toEqual([...ids.map(() => true), false, false]);
  for (let number = 1; number <= 4; number += 1) (await nextRun(number)).succeed();
  await queue.idle();
  expect(runs.map(({ jobs, timeout }) => [jobs.length, timeout])).toEqual([
    [1, 120_000],
    [10, 300_000],
    [10, 300_000],
    [2, 120_000],
  ]);
  expect(runs.flatMap(({ jobs }) => jobs)).toEqual(ids);
});

it('notes the fonts that a PDF lacks, and undoes nothing that is typed in that moment', async () => {
  add('menu');
  const { ticket } = jobFiles(workPath, 'menu');
  writeFileSync(ticket, JSON.stringify({ original_name: 'menu.pdf', fonts_missing: ['Batang'] }));
  const typed = amendTicket(ticket, { typed_qty: 70 });
  runs[0]!.onMessage?.({ job_id: 'menu', ok: true, page_width_pt: 100, fonts_missing: ['Gulim'] });
  runs[0]!.succeed();
  await Promise.all([typed, queue.idle()]);
  expect(readTicket(ticket)).toEqual({ original_name: 'menu.pdf', fonts_missing: ['Gulim'], typed_qty: 70 });
  expect(raised).toEqual(['menu done']);

  add('menu');
  (await nextRun(2)).onMessage?.({ job_id: 'menu', ok: true });
  runs[1]!.succeed();
  await queue.idle();
  expect(readTicket(ticket)).toEqual({ original_name: 'menu.pdf', typed_qty: 70 });
});

it('keeps the warning of missing fonts wherever the application ends', async () => {
  const drawMissing = async () => {
    const afterStart = newQueue();
    for (const thumbnail of await missingThumbnails(workPath, () => false)) {
      afterStart.add(thumbnail);
      const { payload, onMessage, succeed } = runs.at(-1)!;
      draw((payload as ThumbnailOrder).jobs[0]!.output_path);
      onMessage?.({ job_id: 'menu', ok: true, fonts_missing: ['Gulim'] });
      succeed();
      await afterStart.idle();
    }
  };
  let died = true;
  for (let steps = 0; died; steps += 1) {
    const { folder, original, ticket } = jobFiles(workPath, 'menu');
    mkdirSync(folder, { recursive: true });
    for (const file of [original, ticket]) writeFileSync(file, '{}');
    died = await diesWithin(steps, drawMissing);
    // Elsewhere, since this process still keeps the place of what the dead one was writing.
    renameSync(workPath, (workPath += ' next'));
    await drawMissing();
    const found = jobFiles(workPath, 'menu');
    const { fonts_missing } = readTicket(found.ticket)!;
    expect([fonts_missing, existsSync(found.thumb)], `died after ${steps}`).toEqual([['Gulim'], true]);
    rmSync(found.folder, { recursive: true });
  }
});

it('shows no thumbnail whose warning can’t be put on record', async () => {
  add('menu');
  draw(`${pngOf('menu')}.new`);
  mkdirSync(jobFiles(workPath, 'menu').ticket); // Stands for a full disk.
  runs[0]!.onMessage?.({ job_id: 'menu', ok: true, fonts_missing: ['Gulim'] });
  runs[0]!.succeed();
  await queue.idle();
  expect([raised, existsSync(pngOf('menu'))]).toEqual([['menu fail'], false]);
});

it('tries what a crash left unreported again, one by one, after everything that waits', async () => {
  add('first', 'a', 'b', 'c', 'd');
  runs[0]!.succeed();
  const crashing = await nextRun(2);
  add('later');
  crashing.onMessage?.({ job_id: 'a', ok: true });
  crashing.onMessage?.({ job_id: 'b', ok: false, error: 'ERR_PDF_NO_PAGE' });
  draw(pngOf('c')); // It was reported late.
  crashing.fail(ended());

  (await nextRun(3)).succeed();
  (await nextRun(4)).fail(ended());
  await queue.idle();
  expect(runs.slice(2).map(({ jobs }) => jobs)).toEqual([['later'], ['d']]);
  await vi.waitFor(() => expect(raised.sort()).toEqual(['a done', 'b fail', 'c done', 'd fail']));
  await vi.waitFor(() => expect(existsSync(markerOf('b')) && existsSync(markerOf('d'))).toBe(true));
  expect([readFileSync(markerOf('b'), 'utf8'), readFileSync(markerOf('d'), 'utf8')]).toEqual([
    'ERR_PDF_NO_PAGE',
    'ERR_PDF_TOO_COMPLEX',
  ]);
  const missing = await missingThumbnails(workPath, (jobId) => jobId === 'later');
  expect(missing.map(({ jobId }) => jobId)).toEqual(['a', 'first']);
});

it('holds nothing against a file when the engine was ended once, could not be started, or ends with the application', async () => {
  add('drawn-later');
  runs[0]!.fail(ended());
  (await nextRun(2)).onMessage?.({ job_id: 'drawn-later', ok: true });
  runs[1]!.succeed();
  await queue.idle();

  add('never-seen');
  (await nextRun(3)).fail(ended());
  (await nextRun(4)).fail(new Error('spawn ENOENT'));
  await queue.idle();

  add('left', 'waiting');
  (await nextRun(5)).fail(ended(true));
  await queue.idle();
  expect(raised).toEqual(['drawn-later done']);
  expect(runs).toHaveLength(5);
  expect(['never-seen', 'left', 'waiting'].map(markerOf).some(existsSync)).toBe(false);
});

it.each([
  ['clears the failure of a thumbnail that comes late', '', ['x fail', 'x cleared', 'x done']],
  ['leaves the mark that another step has set meanwhile', 'ERR_NO_PATHS', ['x fail', 'x done']],
])('%s', async (_, otherReason, expected) => {
  vi.mocked(getDaemon).mockReturnValue({ isReady: true, send: take } as unknown as PythonDaemon);
  add('x', 'next');
  let finish = (_code: number | null) => {};
  runs[0]!.fail(new RequestExpired('request timeout', new Promise((resolve) => (finish = resolve))));
  await vi.waitFor(() => expect(existsSync(markerOf('x'))).toBe(true));
  if (otherReason) row.options_json = otherReason;
  expect(runs).toHaveLength(1); // The engine is still busy with it.

  draw(pngOf('x'));
  runs[0]!.onLateMessage?.({ job_id: 'x', ok: true });
  finish(0);
  (await nextRun(2)).succeed();
  await vi.waitFor(() => expect(raised).toEqual(expected));
  expect(existsSync(markerOf('x'))).toBe(false);
  vi.mocked(getDaemon).mockReset();
});
