import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { join } from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import { MemoryHost } from '../../host/memory/MemoryHost.ts';
import type { EnginePayload } from '../../shared/engineCommands.ts';
import { ServiceMediator } from '../base/ServiceMediator.ts';
import { type SpawnOptions, spawnPython } from '../engine/spawnPython.ts';
import { HotFolderService } from './HotFolderService.ts';

/** The watchers and thumbnail runs that the service started; the test speaks for them. */
const runs: { child: ChildProcess; options: SpawnOptions; print(...lines: unknown[]): void }[] = [];

vi.mock('../engine/spawnPython.ts', () => ({
  spawnPython: vi.fn((options: SpawnOptions) => {
    const child = Object.assign(new EventEmitter(), { pid: 1, exitCode: 0 }) as unknown as ChildProcess;
    const print = (...lines: unknown[]) => {
      for (const line of lines) options.onStdout?.(typeof line === 'string' ? line : JSON.stringify(line));
    };
    runs.push({ child, options, print });
    return { child, promise: new Promise(() => {}) };
  }),
}));

const logger = { log: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };
const window = await new MemoryHost().openMainWindow({ title: '', width: 1, height: 1, theme: 'dark' });
const pushed = vi.spyOn(window.page, 'send').mockImplementation(() => {});

let service: HotFolderService;
let raised: [event: string | undefined, data: unknown][];

beforeEach(() => {
  runs.length = 0;
  vi.clearAllMocks();
  const bus = new ServiceMediator();
  raised = [];
  bus.notification = (key: string, data?: unknown) => void raised.push([bus.resolveEventName(key), data]);
  service = new HotFolderService({ serviceMediator: bus, logger });
});

const names = () => raised.map(([name]) => name);

const summary = (inbox_files: number, files_enqueued: number) => ({
  event: 'summary',
  totals: { files_enqueued },
  payload: { summary: { inbox_files, files_seen: 0, files_enqueued: 0, moved_to_bins: 0, errors: 0 } },
});

function job(original_name: string, more: object = {}) {
  const job_id = original_name.replace(/\W.*/, '');
  const folder = `/data/queued/${job_id}`;
  const pdf = original_name.endsWith('.pdf') && { pdf: `${folder}/original.pdf` };
  const payload = { job_id, original_name, ticket: `${folder}/ticket.json`, queued_dir: folder, root_path: folder };
  return { event: 'queued', totals: {}, payload: { ...payload, ...pdf, ...more } };
}

it('registers keyring parts one by one and prepares them together', async () => {
  expect(await service.startHotFolderWatcher(window, '/drop')).toEqual({ success: true });
  const [watcher] = runs;
  expect(watcher?.options.payload).toMatchObject({ hotfolder_path: '/drop', allowed_exts: ['.pdf'] });

  const jobs = ['a.pdf', 'b.pdf', 'c.pdf'].map((name) => job(name, { source_type: 'pdf' }));
  watcher!.print(summary(0, 0), ...jobs);
  expect(raised).toEqual(
    jobs.flatMap((event) => [
      ['InsertAddJobToDB', event],
      ['GetQueued', event],
    ]),
  );
  expect(pushed.mock.calls).toEqual(jobs.map((event) => ['hotfolder:event', event]));
  const thumbnails = runs[1]?.options.payload as EnginePayload<'pdf_thumb'>;
  expect(thumbnails).toMatchObject({
    jobs: [{ pdf_path: '/data/queued/a/original.pdf', output_path: join('/data/queued/a/derived/thumbs/a.png.new') }],
  });

  raised.length = 0;
  watcher!.print(summary(0, 3), summary(0, 3));
  expect(names()).toEqual(['PdfToSvg', 'RemoveBackgroundImage']);
});

it('converts sticker PDFs only when some came in', async () => {
  await service.startStickerHotFolderWatcher(window, '/drop');
  const [watcher] = runs;
  const prepared = (...lines: object[]) => {
    raised.length = 0;
    watcher!.print(...lines, summary(0, 1));
    return names().filter((name) => name !== 'InsertAddJobToDB' && name !== 'GetQueued');
  };
  const withoutPdfs = ['RemoveBackgroundImage', 'GetStickerQueuedList'];
  expect(prepared(job('a.png', { source_type: 'image' }))).toEqual(withoutPdfs);
  expect(prepared(job('b.png', { source_type: 'image' }), job('c.pdf'))).toEqual(['PdfToSvg', ...withoutPdfs]);
  expect(prepared(job('d.png', { source_type: 'image' }))).toEqual(withoutPdfs);
  expect(runs).toHaveLength(2); // One thumbnail run: images get theirs elsewhere.
});

it('reads the copies of a sheet from its name', async () => {
  await service.startSheetHotFolderWatcher(window, '/drop');
  runs[0]!.print(...['menu_3장_A4.pdf', 'poster_장_B2.pdf', 'plain.pdf'].map((name) => job(name)), summary(0, 3));
  const copies = raised.flatMap(([, data]) => (data as { payload?: { quantity: number } }).payload?.quantity ?? []);
  expect(copies).toEqual([3, 1, 1]);
  expect(names().at(-1)).toBe('GetSheetQueuedList');
});

it('goes on after lines that say nothing, and tells of files that were lost', async () => {
  await service.startHotFolderWatcher(window, '/drop');
  await service.startSheetHotFolderWatcher(window, '/drop');
  const lost = { event: 'retry_exhausted', totals: {}, payload: { file: 'x.pdf' } };
  runs[0]!.print('[watcher] note', 'Traceback', 'null', { event: 'summary', totals: {} }, lost, job('a.pdf'));
  runs[1]!.print(lost);
  expect(logger.warn.mock.calls.flat()).toContain('[HotFolder] Non-JSON stdout: Traceback');
  expect(logger.error).toHaveBeenCalledTimes(2);
  expect(pushed.mock.calls.map(([channel]) => channel)).toEqual(['hotfolder:error', 'hotfolder:event']);
  expect(names()).toContain('InsertAddJobToDB');
});

it('runs one watcher at a time, always for the folder that was named last', async () => {
  expect(await service.startHotFolderWatcher(window, '')).toMatchObject({ success: false });
  await service.startHotFolderWatcher(window, '/drop');
  expect(await service.startHotFolderWatcher(window, '/drop')).toEqual({ success: false, error: 'Already running' });
  expect(await service.startHotFolderWatcher(window, '/mistyped')).toEqual({ success: true });
  expect(await service.startHotFolderWatcher(window, '/other')).toEqual({ success: true });
  expect(runs).toHaveLength(1);
  runs[0]!.child.emit('close', 143);
  expect(pushed).toHaveBeenCalledWith('hotfolder:stopped', { code: 143 });
  expect(runs[1]?.options.payload).toMatchObject({ hotfolder_path: '/other', left_path: '/drop' });

  expect(await service.stopHotFolderWatcher()).toEqual({ success: true });
  expect(await service.stopHotFolderWatcher()).toEqual({ success: false, error: 'Not running' });
  runs[1]!.child.emit('close', 143);
  expect(runs).toHaveLength(2);
});

it('starts a watcher again that keeps ending, ever more rarely, and says that nobody watches', async () => {
  vi.useFakeTimers();
  try {
    await service.startHotFolderWatcher(window, '/drop');
    for (let minutes = 0; minutes < 10; minutes += 1) {
      for (const { child } of runs) child.emit('close', 1);
      await vi.advanceTimersByTimeAsync(60_000);
    }
    expect(runs.length).toBeGreaterThan(8);
    expect(raised).toEqual([['TroubleChanged', { spot: 'hotfolder', trouble: { kind: 'watcherStopped' } }]]);
    runs.at(-1)!.print(summary(0, 0));
    expect(raised.at(-1)).toEqual(['TroubleChanged', { spot: 'hotfolder', trouble: null }]);
  } finally {
    await service.stopHotFolderWatcher();
    vi.useRealTimers();
  }
});

it('says why a watcher could not be started', async () => {
  const child = new EventEmitter() as ChildProcess;
  vi.mocked(spawnPython).mockReturnValueOnce({ child, promise: Promise.reject(new Error('spawn ENOENT')) });
  expect(await service.startHotFolderWatcher(window, '/drop')).toEqual({ success: false, error: 'spawn ENOENT' });
  expect(await service.startHotFolderWatcher(window, '/drop')).toEqual({ success: true });
});
