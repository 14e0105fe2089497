/*
 * Drives the waiting list of sheets through its public methods and checks it on a real database
 * file and real job folders. The tests share one file in the user data folder, so rows that one
 * leaves behind are there for the next. A second connection to that file sets up rows that the
 * service itself would not write.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { Database } from '../../node/Database.ts';
import { runtime } from '../../node/runtime.ts';
import { MOST_COPIES } from '../../shared/nest/mostCopies.ts';
import { ServiceMediator } from '../base/ServiceMediator.ts';
import { workFolderPath } from '../settings/workFolders.ts';
import { SheetDBService } from './SheetDBService.ts';

it('asks for no more copies than make sense, in rows of earlier versions too', async () => {
  const open = async () => {
    const sheets = new SheetDBService({ serviceMediator: new ServiceMediator() });
    await sheets.start();
    return sheets;
  };
  const before = await open();
  for (const job_id of ['stored', 'typed']) {
    before.respondToInsertSheetJob({ payload: { job_id, original_name: '', queued_dir: '/q', quantity: 1 } });
  }
  // Goes past the service, which would lower the number on its way in. The row is put right when
  // the file is opened again, whereas `typed` is limited by `updateQuantity`.
  const file = new Database(join(runtime().userDataDir, 'moxtrel_sheets.db'));
  file.exec("UPDATE sheet_jobs SET quantity = 1000000000 WHERE job_id = 'stored'");
  file.close();
  await before.stop();
  const after = await open();
  after.updateQuantity('typed', 1e9);
  expect(after.getQueuedJobs().map(({ quantity }) => quantity)).toEqual([MOST_COPIES, MOST_COPIES]);
  // The next test expects an empty list in the same file.
  after.deleteJobs(['stored', 'typed']);
  await after.stop();
});

it('keeps the sheets that wait, oldest first', async () => {
  const sheets = new SheetDBService({ serviceMediator: new ServiceMediator() });
  await sheets.start();
  expect(sheets.getQueuedJobs()).toEqual([]);
  const arrive = (job_id: string, quantity?: number) =>
    sheets.respondToInsertSheetJob({ payload: { job_id, original_name: `${job_id}.pdf`, queued_dir: '/q', quantity } });
  // A quantity of 0 is taken for a missing one and becomes 1.
  for (const id of ['a', 'b', 'c']) arrive(id, 0);

  const file = new Database(join(runtime().userDataDir, 'moxtrel_sheets.db'));
  // Makes `b` and `c` older than `a` and equal to each other, so that the order of insertion
  // decides between them.
  file.exec("UPDATE sheet_jobs SET created_at = '2026-01-01 00:00:00', updated_at = created_at WHERE job_id <> 'a'");
  const waiting = () =>
    sheets
      .getQueuedJobs()
      .map(({ job_id, quantity, width_mm, page_count }) => [job_id, quantity, width_mm, page_count]);
  sheets.updateDims('b', 210.5, 297);
  sheets.updateQuantity('c', 7);
  expect(waiting()).toEqual([
    ['b', 1, 210.5, 1],
    ['c', 7, 0, 1],
    ['a', 1, 0, 1],
  ]);

  // The answer counts the ids that were passed, so `gone` is included although it has no row.
  expect(sheets.completeJobs(['b', 'c', 'gone'])).toEqual({ ok: true, completed: 3 });
  expect(waiting()).toEqual([['a', 1, 0, 1]]);

  arrive('b', 5); // Reported again: it waits anew and is measured anew.
  expect(waiting()).toEqual([
    ['b', 5, 0, 1],
    ['a', 1, 0, 1],
  ]);
  expect(sheets.deleteJobs(['a', 'b'])).toEqual({ ok: true, deleted: 2 });
  // Completed jobs keep their rows; only deleted ones lose them.
  expect(file.prepareColumn('SELECT job_id FROM sheet_jobs').all()).toEqual(['c']);
  file.close();
});

it('removes the files of a job that is over, as soon as no accepted sheet is made of them', async () => {
  const sheets = new SheetDBService({ serviceMediator: new ServiceMediator() });
  await sheets.start();
  const queued = join(workFolderPath('hotfolderSheet'), 'queued');
  for (const job_id of ['menu', 'card', 'flyer', 'waits']) {
    mkdirSync(join(queued, job_id, 'derived', 'thumbs'), { recursive: true });
    writeFileSync(join(queued, job_id, 'original.pdf'), '');
    const queued_dir = join(queued, job_id);
    sheets.respondToInsertSheetJob({ payload: { job_id, original_name: '', queued_dir, quantity: 4 } });
  }
  const accept = (processId: string, copies: Record<string, number>) => {
    // One item for each copy: 3 of `menu` and 4 of `card` make seven items, which are counted by
    // job again when the sheet is accepted.
    const ids = Object.entries(copies).flatMap(([jobId, count]) => Array<string>(count).fill(`${jobId}_1`));
    const items = ids.map((id) => ({ id, file: '', folder: '', originalName: '', w: 1, h: 1, x: 0, y: 0 }));
    return sheets.acceptSheet(processId, { items, outputDir: '', sheetW: 1, sheetH: 1 });
  };
  const folders = () => readdirSync(queued).sort().join();
  const first = accept('first', { menu: 3, card: 4 });
  const second = accept('second', { menu: 1 });
  sheets.deleteJobs(['flyer', 'card']);
  // The folders are removed in the background, so the test has to wait. `card` is deleted as well,
  // but the first sheet still needs its file.
  await vi.waitFor(() => expect(folders()).toBe('card,menu,waits'));
  sheets.finishSheet(first);
  // None of the 4 copies of `menu` is waiting now, yet the second sheet holds one of them, so its
  // folder stays.
  await vi.waitFor(() => expect(folders()).toBe('menu,waits'));
  sheets.giveUpSheet(second); // Its copy is back on the list, with its file.
  // 4 copies less 3 and 1, and 1 given back, leave 1.
  expect(sheets.getQueuedJobs().map(({ job_id, quantity }) => `${quantity} ${job_id}`)).toEqual(['1 menu', '4 waits']);
  // Takes and finishes the last copy, which ends the job and frees its folder.
  sheets.finishSheet(accept('third', { menu: 1 }));
  await vi.waitFor(() => expect(folders()).toBe('waits'));
});
