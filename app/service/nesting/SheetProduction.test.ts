import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { runtime } from '../../node/runtime.ts';
import type { EngineMessage } from '../../shared/engineCommands.ts';
import { copyId, type PackedSheet, SHEET_OUTDATED } from '../../shared/nest/sheetNesting.ts';
import { ServiceMediator } from '../base/ServiceMediator.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import { DBService } from '../database/DBService.ts';
import { SheetDBService } from '../database/SheetDBService.ts';
import { EngineEnded } from '../engine/EngineEnded.ts';
import type { EngineStep } from '../engine/runEngine.ts';
import { workFolderPath } from '../settings/workFolders.ts';
import { diesWithin, life, whileAlive } from './lifeSpan.ts';
import { SheetProduction } from './SheetProduction.ts';

vi.mock('node:fs/promises', async (original) => {
  return (await import('./lifeSpan.ts')).filesWhileAlive(await original());
});

/** What happens while the application waits. */
const meanwhile = vi.hoisted(() => ({ passes: () => {} }));
vi.mock('node:timers/promises', () => ({ setTimeout: async () => meanwhile.passes() }));

/** What the engine answers in place of a PDF. */
let failure: Error | null = null;
vi.mock('../engine/runEngine.ts', () => ({
  runEngine: (step: EngineStep) =>
    whileAlive(async () => {
      if (failure) throw failure;
      const { output_path } = step.payload as EngineMessage & { output_path: string };
      mkdirSync(dirname(output_path), { recursive: true });
      writeFileSync(output_path, randomUUID());
    })(),
}));

const bus = new ServiceMediator();
const context = { serviceMediator: bus, logger: { log() {}, info() {}, warn() {}, error() {} } };
const sheets = new SheetDBService(context);
const jobs = new DBService(context);
const outputDir = join(runtime().userDataDir, 'sheets');

beforeAll(async () => {
  // The dead change no database.
  const ifAlive = (change: () => void) => (life.steps-- > 0 ? change() : undefined);
  const { finishSheet, giveUpSheet } = SheetDBService.prototype;
  const { respondToSaveNestingSheetInfo: save } = DBService.prototype;
  vi.spyOn(sheets, 'finishSheet').mockImplementation((sheet) => ifAlive(() => finishSheet.call(sheets, sheet)));
  vi.spyOn(sheets, 'giveUpSheet').mockImplementation((sheet) => ifAlive(() => giveUpSheet.call(sheets, sheet)));
  vi.spyOn(jobs, 'respondToSaveNestingSheetInfo').mockImplementation((info) => ifAlive(() => save.call(jobs, info)));
  for (const service of [sheets, jobs]) await service.start();
  serviceRegistry.register('sheetdb', sheets);
  serviceRegistry.register('db', jobs);
});
beforeEach(() => {
  failure = null;
  rmSync(outputDir, { recursive: true, force: true });
  queueJobs();
});

function queueJobs() {
  const job = { folder_path: '', width_mm: 90, height_mm: 50, page_count: 1, ticket_path: '', state: 'queued' };
  for (const [job_id, quantity] of [['menu', 60] as const, ['card', 2] as const]) {
    sheets.addJob({ ...job, job_id, file_name: `${job_id}.pdf`, quantity });
  }
}

/** Of 60 menus 44 are on it, and both cards. */
function packedSheet(): PackedSheet {
  const copies = (jobId: string, count: number, quantity: number) =>
    Array.from({ length: count }, (_, index) => {
      const id = copyId(jobId, index + 1, quantity);
      return { id, file: 'original.pdf', folder: `/${jobId}`, originalName: `${jobId}.pdf`, w: 90, h: 50, x: 0, y: 0 };
    });
  return { items: [...copies('menu', 44, 60), ...copies('card', 2, 2)], outputDir, sheetW: 1250, sheetH: 2400 };
}

const waiting = () => sheets.getQueuedJobs().map(({ job_id, quantity }) => `${quantity} ${job_id}`);
const produced = () => (existsSync(outputDir) ? readdirSync(outputDir) : []);
const recorded = () =>
  jobs
    .respondToGetNestingSheetInfoByDate({ startDate: '2000-01-01', endDate: '2999-01-01' })
    .filter(({ output_path }) => output_path.startsWith(outputDir)).length;

it('produces a sheet once, and takes its copies off the list once, whenever the application is killed', async () => {
  const outcomes = new Set<string>();
  const before = recorded();
  let sheetsMade = 0;
  for (let steps = 0, died = true; died; steps++) {
    rmSync(outputDir, { recursive: true, force: true });
    queueJobs();
    died = await diesWithin(steps, () => new SheetProduction(context).produce(packedSheet()));
    await new SheetProduction(context).start();
    await vi.waitFor(() => expect(sheets.acceptedSheets()).toEqual([]));
    sheetsMade += 1;
    expect([produced(), recorded() - before, waiting()], `${steps} steps`).toEqual([
      ['0001.pdf'],
      sheetsMade,
      ['16 menu'],
    ]);
    outcomes.add(String(died));
  }
  expect([...outcomes]).toEqual(['true', 'false']);
  expect(existsSync(join(workFolderPath('hotfolderSheet'), 'processing', 'sheets'))).toBe(false);
});

it.each([
  ['after some tries', 3, ['produced']],
  ['too late', 50, ['given up', 'produced']],
])(
  'prints no copy twice and forgets no sheet when the drive comes back %s after a restart',
  async (_when, pauses, all) => {
    const told: unknown[] = [];
    const end = bus.addObserver('KeepUntilRead', null, ({ spot, trouble }) => void told.push([spot, trouble.files]));
    const away = `${outputDir} (away)`;
    const outcomes = new Set<string>();
    for (let steps = 0, died = true; died; steps++) {
      for (const folder of [outputDir, away]) rmSync(folder, { recursive: true, force: true });
      mkdirSync(outputDir);
      told.length = 0;
      queueJobs();
      died = await diesWithin(steps, () => new SheetProduction(context).produce(packedSheet()));
      renameSync(outputDir, away);
      writeFileSync(outputDir, 'no drive');
      let waited = 0;
      const comeBack = () => {
        rmSync(outputDir);
        renameSync(away, outputDir);
      };
      meanwhile.passes = () => void (++waited === pauses && comeBack());
      await new SheetProduction(context).start();
      await vi.waitFor(() => expect(sheets.acceptedSheets()).toEqual([]));
      meanwhile.passes = () => {};
      if (waited < pauses) comeBack();

      const isProduced = produced().includes('0001.pdf');
      outcomes.add(isProduced ? 'produced' : 'given up');
      expect([waiting(), told], `${steps} steps`).toEqual(
        isProduced
          ? [['16 menu'], []]
          : [['60 menu', '2 card'], [['hotfolder-sheet-unsaved', ['menu.pdf', 'card.pdf']]]],
      );
    }
    expect([...outcomes]).toEqual(all);
    end();
  },
);

it('gives up a sheet whose drive broke while it was copied there', async () => {
  expect(await diesWithin(2, () => new SheetProduction(context).produce(packedSheet()))).toBe(true);
  rmSync(outputDir, { recursive: true });
  writeFileSync(outputDir, 'no drive');
  await new SheetProduction(context).start();
  await vi.waitFor(() => expect(sheets.acceptedSheets()).toEqual([]));
  expect(waiting()).toEqual(['60 menu', '2 card']);
});

it('gives no copies back of a sheet that is out, also when its end can’t be noted', async () => {
  vi.mocked(sheets.finishSheet).mockImplementationOnce(() => {
    throw new Error('database is locked');
  });
  expect(await new SheetProduction(context).produce(packedSheet())).toBe(join(outputDir, '0001.pdf'));
  expect(waiting()).toEqual(['16 menu']);
  await new SheetProduction(context).start();
  await vi.waitFor(() => expect(sheets.acceptedSheets()).toEqual([]));
  expect([produced(), waiting()]).toEqual([['0001.pdf'], ['16 menu']]);
});

it('refuses a sheet whose copies no longer all wait', () => {
  const production = new SheetProduction(context);
  const isRefused = () => expect(() => production.produce(packedSheet())).toThrow(SHEET_OUTDATED);
  sheets.updateQuantity('menu', 43);
  isRefused();
  sheets.updateQuantity('menu', 44);
  sheets.updateJobState('card', 'completed');
  isRefused();
  sheets.deleteJob('card');
  isRefused();
  expect([produced(), waiting()]).toEqual([[], ['44 menu']]);
});

it('gives the copies back when the sheet cannot be produced, but not when the application only quits', async () => {
  failure = new Error(`${join('/card', 'original.pdf')}: ERR_PDF_DAMAGED`);
  await expect(new SheetProduction(context).produce(packedSheet())).rejects.toThrow(/^card\.pdf: ERR_PDF_DAMAGED$/);
  expect([produced(), waiting()]).toEqual([[], ['60 menu', '2 card']]);

  failure = new EngineEnded('ended', true);
  await expect(new SheetProduction(context).produce(packedSheet())).rejects.toThrow('ended');
  expect([produced(), waiting()]).toEqual([[], ['16 menu']]);
  failure = null;
  await new SheetProduction(context).start();
  await vi.waitFor(() => expect(produced()).toEqual(['0001.pdf']));
});
