import { join } from 'node:path';
import { expect, it } from 'vitest';
import { MOST_COPIES } from '../../shared/nest/mostCopies.ts';
import { Database } from '../base/Database.ts';
import { runtime } from '../base/runtime.ts';
import { ServiceMediator } from '../base/ServiceMediator.ts';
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
  const file = new Database(join(runtime().userDataDir, 'moxtrel_sheets.db'));
  file.exec("UPDATE sheet_jobs SET quantity = 1000000000 WHERE job_id = 'stored'");
  file.close();
  await before.stop();
  const after = await open();
  after.updateQuantity('typed', 1e9);
  expect(after.getQueuedJobs().map(({ quantity }) => quantity)).toEqual([MOST_COPIES, MOST_COPIES]);
  after.deleteJobs(['stored', 'typed']);
  await after.stop();
});

it('keeps the sheets that wait, oldest first', async () => {
  const sheets = new SheetDBService({ serviceMediator: new ServiceMediator() });
  await sheets.start();
  expect(sheets.getQueuedJobs()).toEqual([]);
  const arrive = (job_id: string, quantity?: number) =>
    sheets.respondToInsertSheetJob({ payload: { job_id, original_name: `${job_id}.pdf`, queued_dir: '/q', quantity } });
  for (const id of ['a', 'b', 'c']) arrive(id, 0);

  const file = new Database(join(runtime().userDataDir, 'moxtrel_sheets.db'));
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

  expect(sheets.completeJobs(['b', 'c', 'gone'])).toEqual({ ok: true, completed: 3 });
  expect(waiting()).toEqual([['a', 1, 0, 1]]);

  arrive('b', 5); // Reported again: it waits anew and is measured anew.
  expect(waiting()).toEqual([
    ['b', 5, 0, 1],
    ['a', 1, 0, 1],
  ]);
  expect(sheets.deleteJobs(['a', 'b'])).toEqual({ ok: true, deleted: 2 });
  expect(file.prepareColumn('SELECT job_id FROM sheet_jobs').all()).toEqual(['c']);
  file.close();
});
