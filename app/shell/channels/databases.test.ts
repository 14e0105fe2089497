import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { runtime } from '../../node/runtime.ts';
import { DBService } from '../../service/database/DBService.ts';
import { SheetDBService } from '../../service/database/SheetDBService.ts';
import { createMemoryShell } from '../memoryShell.ts';
import { databaseAnswers } from './databases.ts';

const { ask, services, shell } = await createMemoryShell();
shell.desk.answer(databaseAnswers(shell));
const context = { serviceMediator: shell.bus, logger: { ...console, log() {}, info() {} } };

it('answers its failure form before the databases are there', async () => {
  await expect(ask('jobs:pickQueued')).rejects.toThrow('not available');
  await expect(ask('db:getNestingSheetInfo', {})).rejects.toThrow('not available');
  expect(await ask('db:getR2DownloadByFileName', { fileName: 'a.pdf' })).toBeNull();
  expect(await ask('db:saveNestingSheetInfo', {})).toEqual({ ok: false, error: expect.any(String) });
  expect(await ask('sheetdb:deleteJobs', ['1'])).toEqual({ ok: false, error: expect.any(String) });
  expect(await ask('sheetdb:getQueuedJobs')).toEqual([]);
});

it('lists the newest sheet of each output that still has its folder, with what is there of it', async () => {
  services.db = new DBService(context);
  await services.db.start();
  const output = mkdtempSync(join(runtime().userDataDir, 'output-'));
  mkdirSync(join(output, 'day'));
  const print = join(output, 'day', 'set_print.pdf');
  const plain = join(output, 'plain.pdf');
  for (const file of [print, join(output, 'day', 'set_cut.pdf'), join(output, 'plain.AI'), join(output, 'plain.ai')]) {
    writeFileSync(file, '');
  }

  const outputs = [
    print,
    print.toUpperCase().replace(output.toUpperCase(), output),
    plain,
    join(output, 'gone/1.pdf'),
    '',
  ];
  for (const [index, outputPath] of outputs.entries()) {
    const sheet = { processId: `p${index}`, sheetNumber: '001', outputPath };
    expect(await ask('db:saveNestingSheetInfo', sheet)).toEqual({ ok: true });
  }

  const sheets = await ask('db:getNestingSheetInfo', { startDate: '2000-01-01', endDate: '2999-01-01' });
  // Where case doesn't matter, the second is the same output again.
  const newest = process.platform === 'win32' ? 1 : 0;
  const cutPath = outputs[newest]!.replace(/print\.pdf$/i, 'cut.pdf');
  expect(sheets).toMatchObject([
    { process_id: 'p2', pdfExists: false, aiExists: true, cutPath: '', cutExists: false },
    { process_id: `p${newest}`, pdfExists: true, aiExists: false, cutPath, cutExists: true },
  ]);
});

it('keeps the sheet list', async () => {
  services.sheetdb = new SheetDBService(context);
  await services.sheetdb.start();
  const job = {
    folder_path: '',
    width_mm: 0,
    height_mm: 0,
    page_count: 1,
    quantity: 1,
    ticket_path: '',
    state: 'queued',
  };
  for (const job_id of ['a', 'b', 'c']) services.sheetdb.addJob({ ...job, job_id, file_name: `${job_id}.pdf` });

  expect(await ask('sheetdb:updateDims', 'a', 90, 50, 0)).toEqual({ ok: true });
  expect(await ask('sheetdb:updateQuantity', 'a', 7)).toEqual({ ok: true });
  expect(await ask('sheetdb:deleteJobs', ['b'])).toEqual({ ok: true, deleted: 1 });
  expect(await ask('sheetdb:completeJobs', ['c'])).toEqual({ ok: true, completed: 1 });
  expect(await ask('sheetdb:getQueuedJobs')).toMatchObject([
    { job_id: 'a', width_mm: 90, height_mm: 50, page_count: 1, quantity: 7 },
  ]);
});
