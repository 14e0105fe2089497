import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { Database } from '../../node/Database.ts';
import { runtime } from '../../node/runtime.ts';
import type { NestingConfirmation } from '../../shared/nest/nestingResult.ts';
import { ServiceMediator } from '../base/ServiceMediator.ts';
import { DBService } from '../database/DBService.ts';
import { workFolderPath } from '../settings/workFolders.ts';
import { removeLeftoverRuns } from '../startInit/leftoverRuns.ts';
import { diesWithin, hasAllAnswers, life } from './lifeSpan.ts';
import { NestingComplete } from './NestingComplete.ts';
import { resolveOutputTarget } from './outputNames.ts';

/** The disk of the user's data; the output folder lies on another. */
const disk = vi.hoisted(() => ({ isFull: false }));
vi.mock('node:fs/promises', async (original) => {
  const files = (await import('./lifeSpan.ts')).filesWhileAlive(await original<typeof import('node:fs/promises')>());
  const writeFile: typeof files.writeFile = async (...given) => {
    if (disk.isFull) throw Object.assign(new Error('no space left on device'), { code: 'ENOSPC' });
    return files.writeFile(...given);
  };
  return { ...files, writeFile };
});
/** What happens while the application waits. */
const meanwhile = vi.hoisted(() => ({ passes: () => {} }));
vi.mock('node:timers/promises', () => ({ setTimeout: async () => meanwhile.passes() }));

const workFolder = workFolderPath('hotfolder');
const output = join(workFolder, 'output');
const quiet = { log() {}, info() {}, warn() {}, error() {} };
const bus = new ServiceMediator();
const events: [name: string, data: Record<string, unknown>][] = [];
const heard = (name: string) => events.filter(([event]) => event === name).map(([, data]) => data);

let service: NestingComplete;
beforeAll(async () => {
  const { respondToSaveNestingSheetInfo: saveSheet, respondToSaveNestingRecord: saveParts } = DBService.prototype;
  vi.spyOn(DBService.prototype, 'respondToSaveNestingSheetInfo').mockImplementation(function (this: DBService, sheet) {
    if (life.steps-- > 0) saveSheet.call(this, sheet);
  });
  vi.spyOn(DBService.prototype, 'respondToSaveNestingRecord').mockImplementation(function (this: DBService, parts) {
    if (life.steps-- > 0) saveParts.call(this, parts);
  });
  const db = new DBService({ serviceMediator: bus, logger: quiet });
  await db.start();
  service = new NestingComplete({ serviceMediator: bus, logger: quiet });
  bus.setServices({ db, nestingComplete: service });
  for (const name of ['NestingError', 'NestingConfirmed', 'NestingStickerConfirmed', 'NestingRecordSaved'] as const) {
    bus.addObserver(name, null, (data: object) => events.push([name, { ...data }]));
  }
});
beforeEach(() => {
  life.steps = Number.POSITIVE_INFINITY;
  events.length = 0;
  rmSync(output, { recursive: true, force: true });
});

function write(path: string, content: string) {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
}

let jobs = 0;
/** A finished job: two copies of a part that wanted two, one of a part that wanted three. */
function finishedJob(
  files: Record<string, string> = { 'nested.pdf': 'print' },
): NestingConfirmation & { processId: string } {
  const done = `done-${++jobs}`;
  const part = `part-${jobs}`;
  for (const uuid of [done, part]) {
    write(
      join(workFolder, 'queued', uuid, 'ticket.json'),
      JSON.stringify({ original_name: `${uuid}.pdf`, history: [{ ts: '2026-02-12T09:00:00Z' }] }),
    );
  }
  const run = join(workFolder, 'processing/nesting', done);
  const copies = [done, part, done].map((uuid) => `<polygon data-uuid="${uuid}"/>`);
  write(join(run, `${done}_final.svg`), `<svg>${copies.join('')}</svg>`);
  for (const [name, content] of Object.entries(files)) write(join(run, name), content);
  return {
    jobId: `nest_${jobs}`,
    processId: done,
    hotfolder: workFolder,
    productType: 'keyring',
    nestedPdfPath: join(run, 'nested.pdf'),
    requestedQuantities: { [done]: 2, [part]: 3 },
    totalParts: 3,
  };
}

/** What became of a job, seen from outside. */
async function traces({ processId }: { processId: string }) {
  const part = processId.replace('done', 'part');
  const database = new Database(join(runtime().userDataDir, 'moxtrel_qk.db'), { readOnly: true });
  const rows = (table: string) => database.prepare(`SELECT * FROM ${table} WHERE process_id = ?`).all(processId).length;
  const recorded = [rows('nesting_sheet_info'), rows('nesting_records')];
  database.close();
  const { dateDirPath } = await resolveOutputTarget(output);
  return {
    recorded,
    delivered: existsSync(dateDirPath)
      ? readdirSync(dateDirPath, { recursive: true })
          .map((name) => String(name).replaceAll('\\', '/'))
          .filter((name) => /pdf/.test(name))
      : [],
    queued: [processId, part].filter((uuid) => existsSync(join(workFolder, 'queued', uuid, 'ticket.json'))),
    run: existsSync(join(workFolder, 'processing/nesting', processId)),
  };
}

const today = async () => {
  const { yy, mm, dd } = await resolveOutputTarget(output);
  return yy + mm + dd;
};

it('delivers the sheet, records its parts, and leaves in the queue what still has copies to nest', async () => {
  const job = finishedJob({
    'nested.pdf': 'print',
    'nested_cut.pdf': 'cut',
    'nested.layers.json': '{"layers":[1,"Cut"]}',
  });
  const part = job.processId.replace('done', 'part');
  await service.respondToNestingCompleteConfirmed(job);
  await vi.waitFor(() => expect(heard('NestingConfirmed')).toHaveLength(1));

  const day = await today();
  const delivered = [`001/k_${day}_001_cut.pdf`, `001/k_${day}_001_print.pdf`];
  expect(await traces(job)).toEqual({ recorded: [1, 2], delivered, queued: [part], run: false });
  const { dateDirPath } = await resolveOutputTarget(output);
  expect(heard('NestingConfirmed')[0]).toMatchObject({
    jobId: job.jobId,
    nestedPdfPath: join(dateDirPath, delivered[1]!),
    cutPdfPath: join(dateDirPath, delivered[0]!),
    pdfLayers: ['1', 'Cut'],
  });
  const enqueuedAt = '2026-02-12T09:00:00Z';
  expect(heard('NestingRecordSaved')[0]).toEqual({
    processId: job.processId,
    sheetNumber: '001',
    fullyNested: [
      {
        uuid: job.processId,
        count: 2,
        requestedCount: 2,
        remaining: 0,
        originalName: `${job.processId}.pdf`,
        enqueuedAt,
      },
    ],
    partiallyNested: [
      { uuid: part, count: 1, requestedCount: 3, remaining: 2, originalName: `${part}.pdf`, enqueuedAt },
    ],
  });
});

it('delivers the production PDF of stickers', async () => {
  const job = {
    ...finishedJob({ 'nested.pdf': 'print', 'nested_production.pdf': 'production' }),
    productType: 'sticker',
  };
  await service.respondToNestingStickerCompleteConfirmed(job);
  await vi.waitFor(() => expect(heard('NestingStickerConfirmed')).toHaveLength(1));
  const { nestedPdfPath, cutPdfPath, pdfLayers } = heard('NestingStickerConfirmed')[0]!;
  expect(nestedPdfPath).toContain(`s_${await today()}_001.pdf`);
  expect(readFileSync(String(nestedPdfPath), 'utf8')).toBe('production');
  expect([cutPdfPath, pdfLayers]).toEqual([null, null]);
});

it('gives sheets that are accepted at the same moment numbers of their own', async () => {
  const confirmed = [finishedJob(), finishedJob(), finishedJob()];
  await Promise.all(confirmed.map((job) => service.respondToNestingCompleteConfirmed(job)));
  const day = await today();
  expect((await traces(confirmed[0]!)).delivered.sort()).toEqual(
    ['001', '002', '003'].map((number) => `${number}/k_${day}_${number}.pdf`),
  );
});

it('delivers a sheet once that is accepted twice', async () => {
  const job = finishedJob();
  await Promise.all([job, job].map((accepted) => service.respondToNestingCompleteConfirmed(accepted)));
  await vi.waitFor(() => expect(heard('NestingConfirmed')).toHaveLength(1));
  expect((await traces(job)).delivered).toHaveLength(1);
  expect(heard('NestingError')).toEqual([]);
});

describe('without a delivered PDF nothing is recorded and nothing deleted', () => {
  it.each<[string, Record<string, string>, (job: NestingConfirmation) => void]>([
    ['the PDF was never made', {}, () => {}],
    [
      'the PDF came after its time',
      { 'nested.pdf': 'unfinished', 'nested.failed': 'cat.pdf: broken' },
      (job) => Object.assign(job, { pdfResult: null }),
    ],
    ['the output folder cannot be made', { 'nested.pdf': 'print' }, () => write(output, 'a file')],
    [
      'a copy fails',
      { 'nested.pdf': 'print' },
      ({ nestedPdfPath }) => {
        rmSync(nestedPdfPath!);
        mkdirSync(nestedPdfPath!);
      },
    ],
  ])('%s', async (_case, files, spoil) => {
    const job = finishedJob(files);
    spoil(job);
    await service.respondToNestingCompleteConfirmed(job);
    await vi.waitFor(() => expect(heard('NestingError')).toHaveLength(1));
    expect(heard('NestingError')[0]).toMatchObject({ jobId: job.jobId, userMessage: expect.any(String) });
    const queued = [job.processId, job.processId.replace('done', 'part')];
    expect(await traces(job)).toEqual({ recorded: [0, 0], delivered: [], queued, run: true });
    expect(heard('NestingConfirmed')).toEqual([]);
  });
});

it('deletes nothing outside the work folders', async () => {
  const victim = join(runtime().userDataDir, 'precious/nested.pdf');
  write(victim, 'print');
  const job = finishedJob();
  for (const unsafe of [
    { hotfolder: runtime().userDataDir },
    { processId: '../../../precious' },
    { processId: '..' },
  ]) {
    await service.respondToNestingCompleteConfirmed({ ...job, ...unsafe, nestedPdfPath: victim });
  }
  const drawing = join(workFolder, 'processing/nesting', job.processId, `${job.processId}_final.svg`);
  write(drawing, '<svg><polygon data-uuid="../../precious"/></svg>');
  await service.respondToNestingCompleteConfirmed(job);
  expect(existsSync(victim)).toBe(true);
  await vi.waitFor(() => expect(heard('NestingError')).toHaveLength(3));
});

/** Confirms a sheet in an application that dies after so many steps; answers whether it lived to the end. */
async function confirmUntilKilled(job: NestingConfirmation, steps: number): Promise<boolean> {
  return !(await diesWithin(steps, () => service.respondToNestingCompleteConfirmed(job)));
}

async function restart() {
  await new NestingComplete({ serviceMediator: bus, logger: quiet }).start();
  await removeLeftoverRuns('hotfolder', Date.now() + 1000);
}

it('loses no part and records none twice, whenever the application is killed', async () => {
  const outcomes = new Set<string>();
  for (let steps = 0, survived = false; !survived; steps++) {
    rmSync(output, { recursive: true, force: true });
    const job = finishedJob({ 'nested.pdf': 'print', 'nested_cut.pdf': 'cut' });
    const queued = [job.processId, job.processId.replace('done', 'part')];
    survived = await confirmUntilKilled(job, steps);
    await restart();
    const { delivered, ...rest } = await traces(job);
    const isFinished = delivered.length === 2;
    expect([delivered.length, rest], `${steps} steps`).toEqual(
      isFinished
        ? [2, { recorded: [1, 2], queued: queued.slice(1), run: false }]
        : [0, { recorded: [0, 0], queued, run: false }],
    );
    outcomes.add(isFinished ? 'finished' : 'not begun');
  }
  expect([...outcomes]).toEqual(['not begun', 'finished']);
});

it.each([
  ['has no number yet', 2],
  ['has its number', 7],
])('starts without a sheet whose share does not answer, says so, and keeps its files: it %s', async (_case, steps) => {
  const job = finishedJob();
  await confirmUntilKilled(job, steps);
  const troubles: (string | undefined)[] = [];
  const end = bus.addObserver('TroubleChanged', null, ({ trouble }) => troubles.push(trouble?.kind));
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  life.steps = 0;
  const started = new NestingComplete({ serviceMediator: bus, logger: quiet }).start();
  await vi.waitFor(() => expect([life.steps < 0, hasAllAnswers()]).toEqual([true, true])); // Now it only waits.
  await vi.advanceTimersByTimeAsync(10_000);
  await started;
  vi.useRealTimers();
  life.steps = Number.POSITIVE_INFINITY;
  await removeLeftoverRuns('hotfolder', Date.now() + 1000);
  expect([(await traces(job)).run, troubles]).toEqual([true, ['outputSilent']]);
  end();
  await restart();
  expect(await traces(job)).toMatchObject({ recorded: [1, 2], run: false });
});

it.each([
  ['after some tries', 3, ['not begun', 'finished']],
  ['too late', 50, ['not begun', 'given up', 'finished']],
])(
  'prints no copy twice and forgets no sheet when the drive comes back %s after a restart',
  async (_when, pauses, all) => {
    const told: unknown[] = [];
    const end = bus.addObserver('KeepUntilRead', null, ({ spot, trouble }) => void told.push([spot, trouble.files]));
    const away = `${output} (away)`;
    const outcomes = new Set<string>();
    for (let steps = 0, survived = false; !survived; steps++) {
      for (const folder of [output, away]) rmSync(folder, { recursive: true, force: true });
      mkdirSync(output);
      told.length = 0;
      const job = finishedJob({ 'nested.pdf': 'print', 'nested_cut.pdf': 'cut' });
      const queued = [job.processId, job.processId.replace('done', 'part')];
      survived = await confirmUntilKilled(job, steps);
      const wasBegun = existsSync(join(workFolder, 'processing/nesting', job.processId, 'confirmation.json'));

      renameSync(output, away);
      write(output, 'no drive');
      let waited = 0;
      const comeBack = () => {
        rmSync(output);
        renameSync(away, output);
      };
      meanwhile.passes = () => void (++waited === pauses && comeBack());
      await restart();
      meanwhile.passes = () => {};
      if (waited < pauses) comeBack();

      const { delivered, ...rest } = await traces(job);
      const files = delivered.filter((name) => name.endsWith('.pdf')).length;
      const outcome = files > 0 ? 'finished' : wasBegun ? 'given up' : 'not begun';
      outcomes.add(outcome);
      expect([files, rest, told], `${steps} steps`).toEqual(
        outcome === 'finished'
          ? [2, { recorded: [1, 2], queued: queued.slice(1), run: false }, []]
          : [
              0,
              { recorded: [0, 0], queued, run: false },
              outcome === 'given up' ? [['hotfolder-unsaved', queued.map((uuid) => `${uuid}.pdf`)]] : [],
            ],
      );
    }
    expect([...outcomes]).toEqual(all);
    end();
  },
);

it('does not print a sheet again that has been fetched from the output folder when the application was killed', async () => {
  const outcomes = new Set<string>();
  for (let steps = 0, survived = false; !survived; steps++) {
    rmSync(output, { recursive: true, force: true });
    const job = finishedJob();
    survived = await confirmUntilKilled(job, steps);
    const fetched = (await traces(job)).delivered.filter((name) => name.endsWith('.pdf'));
    const { dateDirPath } = await resolveOutputTarget(output);
    for (const name of fetched) rmSync(join(dateDirPath, name));
    await restart();
    const { delivered, recorded } = await traces(job);
    expect(fetched.length + delivered.length, `${steps} steps`).toBe(recorded[0]);
    outcomes.add(`${fetched.length} fetched, ${recorded[0]} recorded`);
  }
  expect([...outcomes]).toEqual(['0 fetched, 0 recorded', '0 fetched, 1 recorded', '1 fetched, 1 recorded']);
});

it('leaves no empty folder for each try when the user’s disk is full after a restart', async () => {
  const job = finishedJob();
  await confirmUntilKilled(job, 2);
  disk.isFull = true;
  await restart();
  disk.isFull = false;
  const { dateDirPath } = await resolveOutputTarget(output);
  expect([readdirSync(dateDirPath), (await traces(job)).run]).toEqual([[], false]);
});

it('finishes what was left as soon as the job database can be opened', async () => {
  const job = finishedJob();
  await confirmUntilKilled(job, 7);
  const closed = new ServiceMediator();
  const restarted = new NestingComplete({ serviceMediator: closed, logger: quiet });
  await restarted.start();
  expect(await traces(job)).toMatchObject({ recorded: [0, 0], run: true });
  closed.parent = bus;
  await restarted.respondToDatabaseOpened({ spot: 'jobs' });
  expect(await traces(job)).toMatchObject({ recorded: [1, 2], run: false });
});
