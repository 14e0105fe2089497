import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { runtime } from '../../node/runtime.ts';
import type { EnginePayload } from '../../shared/engineCommands.ts';
import type { JobRow, JobTicket } from '../../shared/jobs.ts';
import { ServiceMediator } from '../base/ServiceMediator.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import { EngineEnded } from '../engine/EngineEnded.ts';
import type { SpawnOptions } from '../engine/spawnPython.ts';
import { jobFiles } from '../hotfolder/jobFolders.ts';
import { SettingsService } from '../settings/SettingsService.ts';
import { StickerService } from './StickerService.ts';

/** What the engine does with each picture; the last word of a request is how it ends. */
type Picture = (tell: (reply: object) => void, jobId: string) => unknown;
let engine: Picture;
const requests: EnginePayload[] = [];

vi.mock('../engine/spawnPython.ts', () => ({
  spawnPython: ({ payload, onMessage }: SpawnOptions) => ({
    promise: (async () => {
      requests.push(payload);
      for (const { job_id } of (payload as EnginePayload<'sticker_full_pipeline'>).jobs) {
        await engine((reply) => onMessage?.({ job_id, ...reply }), job_id);
      }
      return 0;
    })(),
  }),
}));

const logger = { log: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };
const settings = new SettingsService({ serviceMediator: new ServiceMediator(), logger });
let workPath: string;
let output: string;
let service: StickerService;
let rows: Record<string, Partial<JobRow>>;
let raised: string[];

beforeAll(async () => {
  serviceRegistry.register('settings', settings);
});

beforeEach(async () => {
  requests.length = 0;
  engine = good;
  rows = {};
  raised = [];
  workPath = mkdtempSync(join(runtime().userDataDir, 'work-'));
  output = join(workPath, 'finished');
  await settings.saveSettings('sticker_nesting_options', { outputPath: output });
  service = startService();
});

function startService(): StickerService {
  const bus = new ServiceMediator();
  const change = ({ job_id, ...fields }: { job_id: string }) => void Object.assign(rows[job_id] ?? {}, fields);
  bus.addObserver('GetJobData', null, ({ job_id }) => (rows[job_id] as JobRow) ?? null);
  bus.addObserver('UpdateJobVerifyStatus', null, change);
  bus.addObserver('UpdateJobOutputPath', null, change);
  bus.addObserver('CompleteImageRembg', null, ({ job_id }) => change({ job_id, is_rembg: 1 } as { job_id: string }));
  bus.addObserver('GeneratePdfThumb', null, ({ job_id }) => raised.push(`thumbnail of ${job_id}`));
  bus.addObserver('BackgroundModelFailed', null, ({ model }) => raised.push(`${model} failed`));
  bus.addObserver('StickerProcessingProgress', null, (progress) => {
    if (progress.status !== 'progress') raised.push(progress.status);
    else raised.push(`${progress.phase} ${progress.rembgDone} ${progress.cutlineDone}/${progress.total}`);
  });
  return new StickerService({ serviceMediator: bus, logger });
}

function drop(jobId: string, ticket: Partial<JobTicket> = {}, row: Partial<JobRow> = {}): void {
  const { folder, ticket: path } = jobFiles(workPath, jobId);
  mkdirSync(folder, { recursive: true });
  writeFileSync(path, JSON.stringify({ original_name: `${jobId}.png`, source_type: 'image', ...ticket }));
  rows[jobId] = { verify_status: '', options_json: '', is_rembg: 0, output_path: null, ...row };
}

const makePdf = (jobId: string) => writeFileSync(jobFiles(workPath, jobId).original, `PDF of ${jobId}`);
const ticketOf = (jobId: string) => JSON.parse(readFileSync(jobFiles(workPath, jobId).ticket, 'utf8'));
const markOf = (jobId: string) => `${rows[jobId]?.verify_status} ${rows[jobId]?.options_json}`.trim();
const sentJobs = () => requests.map((payload) => ('jobs' in payload ? payload.jobs.map(({ job_id }) => job_id) : []));
const prepare = () => service.respondToRemoveBackgroundImage({ workPath, productType: 'sticker' });

const good: Picture = (tell, jobId) => {
  tell({ phase: 'rembg', ok: true });
  makePdf(jobId);
  tell({ phase: 'cutline', ok: true, pdf_size_mm: [106, 54.2] });
};

it('makes a sticker of each picture and delivers it, or says why not', async () => {
  for (const name of ['cat', 'coarse', 'cut short', 'model 1', 'model 2', 'spiky']) drop(name);
  drop('second cat', { original_name: 'cat.PNG' });
  drop('pdf', { source_type: 'pdf' });
  engine = (tell, jobId) => {
    const failed = { phase: 'rembg', ok: false };
    if (jobId === 'cut short') return tell({ ...failed, error: 'premature end', error_type: 'image_error' });
    if (jobId.startsWith('model')) return tell({ ...failed, error: '', error_type: 'model_failed', model: 'u2net' });
    if (jobId !== 'spiky' && jobId !== 'coarse') return good(tell, jobId);
    tell({ phase: 'rembg', ok: true });
    if (jobId === 'spiky') return tell({ phase: 'cutline', ok: false, error: '' });
    makePdf(jobId);
    tell({ phase: 'cutline', ok: true, dpi_warning: '해상도 281dpi (권장 350dpi)', pdf_size_mm: [50, 50] });
  };
  await prepare();

  expect(Object.keys(rows).map((jobId) => [jobId, markOf(jobId)])).toEqual([
    ['cat', ''],
    ['coarse', 'dpi_warning 해상도 281dpi (권장 350dpi)'],
    ['cut short', 'fail ERR_PICTURE_DAMAGED'],
    ['model 1', 'fail ERR_BACKGROUND_MODEL|u2net'],
    ['model 2', 'fail ERR_BACKGROUND_MODEL|u2net'],
    ['spiky', 'fail ERR_CUTLINE_NOT_DRAWN'],
    ['second cat', ''],
    ['pdf', ''],
  ]);
  expect(ticketOf('cat')).toEqual({
    original_name: 'cat.png',
    source_type: 'image',
    cutlineOffset: 3,
    kissCutOffset: null,
    pdf_size: { widthMm: 106, heightMm: 54.2 },
  });
  expect(raised.filter((event) => event === 'u2net failed')).toHaveLength(1);
  expect(raised).toEqual(expect.arrayContaining(['start', 'thumbnail of cat', 'thumbnail of coarse', 'complete']));

  await vi.waitFor(() => expect(Object.values(rows).filter((row) => row.output_path)).toHaveLength(3));
  const now = new Date();
  const day = [now.getFullYear(), now.getMonth() + 1, now.getDate()].map((part) => String(part).padStart(2, '0'));
  expect(readdirSync(join(output, ...day)).sort()).toEqual(['cat.pdf', 'cat_1.pdf', 'coarse.pdf']);
  for (const jobId of ['cat', 'second cat', 'coarse']) {
    expect(readFileSync(rows[jobId]?.output_path ?? '', 'utf8')).toBe(`PDF of ${jobId}`);
  }

  // A background gets another try with the next pictures, a cut line does not, and what is done stays as it is.
  engine = good;
  requests.length = 0;
  await prepare();
  expect(sentJobs()).toEqual([['cut short', 'model 1', 'model 2']]);
  expect(markOf('model 1')).toBe('');
});

it('asks for as many pictures at once as the model can take, in one run after another', async () => {
  for (let number = 10; number < 32; number += 1) drop(`${number}`);
  await settings.saveSettings('sticker_nesting_options', { rembgModel: 'u2net' });
  await Promise.all([prepare(), prepare()]);
  expect(sentJobs().map(({ length }) => length)).toEqual([10, 10, 2]);
  expect(raised.filter((event) => !event.includes(' '))).toEqual(['start', 'complete', 'complete']);
});

it('hands the rest to another engine when one ends in the middle', async () => {
  for (const name of ['1', '2', '3']) drop(name);
  engine = (tell, jobId) => {
    engine = good;
    good(tell, jobId);
    throw new EngineEnded('killed', false);
  };
  await prepare();
  expect(sentJobs()).toEqual([
    ['1', '2', '3'],
    ['2', '3'],
  ]);
  // The thumbnails of 2 and 3 are made side by side.
  expect(raised).toEqual(expect.arrayContaining(['thumbnail of 2', 'thumbnail of 3', 'complete']));
});

it('names the pictures that no engine gets done, and tries them again', async () => {
  for (const name of ['1', '2', '3']) drop(name);
  engine = (tell, jobId) => {
    if (jobId === '1') return good(tell, jobId);
    tell({ phase: 'rembg', ok: true });
    throw new EngineEnded('killed', false);
  };
  await prepare();
  expect(Object.keys(rows).map(markOf)).toEqual(['', 'fail ERR_BROKEN_OFF', 'fail ERR_BROKEN_OFF']);
  engine = (tell, jobId) => {
    expect(markOf('3')).toBe(''); // The list says that it is being prepared.
    good(tell, jobId);
  };
  await prepare();
  expect(sentJobs().at(-1)).toEqual(['2', '3']);
  expect(Object.keys(rows).map(markOf)).toEqual(['', '', '']);
});

it.each(['sticker', 'keyring'] as const)(
  'asks again for what a request for a %s had no time for',
  async (productType) => {
    for (const name of ['1', '2', '3', '4', '5']) drop(name);
    let pictures = 0;
    engine = (tell, jobId) => {
      if (++pictures % 3 === 0 || jobId === '5') throw new Error('Process timeout (600000ms)');
      good(tell, jobId);
    };
    await service.respondToRemoveBackgroundImage({ workPath, productType });
    const backgrounds = sentJobs().filter((_, at) => requests[at]?.type !== 'creating_cutting_line');
    expect(backgrounds).toEqual([['1', '2', '3', '4', '5'], ['3', '4', '5'], ['5']]);
  },
);

it('delivers no picture for a keyring whose cut line could not be drawn', async () => {
  for (const name of ['cat', 'spiky']) drop(name);
  engine = (tell, jobId) => tell({ ok: requests.at(-1)?.type !== 'creating_cutting_line' || jobId === 'cat' });
  await service.respondToRemoveBackgroundImage({ workPath, productType: 'keyring' });
  expect(raised).toEqual(['thumbnail of cat']);
  expect([ticketOf('cat').kissCutOffset, ticketOf('spiky').kissCutOffset]).toEqual([null, undefined]);
});

it('leaves what is unfinished to the next start when the application closes', async () => {
  for (const name of ['1', '2', '3']) drop(name);
  engine = (tell, jobId) => {
    if (jobId === '1') return good(tell, jobId);
    tell({ phase: 'rembg', ok: true }); // It is on record, and its cut line never comes.
    throw new EngineEnded('killed', true);
  };
  await Promise.all([prepare(), prepare()]);
  expect(requests).toHaveLength(1);

  makePdf('2'); // The engine had just put it there.
  engine = good;
  service = startService();
  await prepare();
  expect(sentJobs()[1]).toEqual(['2', '3']);
  await vi.waitFor(() => expect(Object.values(rows).every((row) => row.output_path)).toBe(true));
});

it('copies a sticker later when the output folder is not there', async () => {
  drop('cat');
  writeFileSync(output, 'A file has its name.');
  await prepare();
  await vi.waitFor(() => expect(logger.warn).toHaveBeenCalledWith(expect.stringContaining('cat was not copied')));
  expect(rows['cat']?.output_path).toBe('');
  rmSync(output);
  await prepare();
  await vi.waitFor(() => expect(readdirSync(dirname(rows['cat']?.output_path || 'none'))).toEqual(['cat.pdf']));
  expect(requests).toHaveLength(1);
});

it.each([
  ['GIF89a', { isImage: true, mime: 'image/gif', ext: 'gif' }],
  ['%PDF-1.4', { isImage: false, mime: 'application/pdf', ext: 'pdf' }],
  ['', { isImage: false, mime: null, ext: null }],
])('knows a file by its first bytes: %s', async (content, answer) => {
  const filePath = join(workPath, 'letter.txt');
  writeFileSync(filePath, content);
  expect(await service.respondToCheckImageFile({ filePath })).toEqual(answer);
});
