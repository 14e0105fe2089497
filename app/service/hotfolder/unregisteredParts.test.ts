import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { Database } from '../../node/Database.ts';
import { runtime } from '../../node/runtime.ts';
import type { Service } from '../base/Service.ts';
import { ServiceMediator } from '../base/ServiceMediator.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import { DBService } from '../database/DBService.ts';
import { SheetDBService } from '../database/SheetDBService.ts';
import { HotFolderService } from './HotFolderService.ts';

// No thumbnail is ever drawn here.
vi.mock('../engine/spawnPython.ts', () => ({ spawnPython: () => ({ promise: new Promise(() => {}) }) }));

const { userDataDir } = runtime();
const logger = { log() {}, info() {}, warn: console.warn, error: console.error };

beforeEach(() => rmSync(userDataDir, { recursive: true, force: true }));
afterEach(stop);

function queue(workFolder: string, jobId: string, ...made: string[]): void {
  const folder = join(userDataDir, workFolder, 'queued', jobId);
  for (const each of ['', ...made]) mkdirSync(join(folder, each), { recursive: true });
  writeFileSync(join(folder, 'ticket.json'), `{"original_name":"${jobId}.pdf","source_type":"pdf"}`);
  writeFileSync(join(folder, 'original.pdf'), '');
}

/** The services with a database, which Windows neither deletes nor replaces while they run. */
let running: Service[] = [];

async function stop() {
  for (const service of running.splice(0)) await service.stop();
}

async function start() {
  await stop();
  const bus = new ServiceMediator();
  const context = { serviceMediator: bus, logger };
  const services = {
    db: new DBService(context),
    sheetdb: new SheetDBService(context),
    hotfolder: new HotFolderService(context),
  };
  running = [services.db, services.sheetdb];
  bus.setServices(services);
  serviceRegistry.register('sheetdb', services.sheetdb);
  await services.db.start();
  await services.sheetdb.start();
  await services.hotfolder.finishEarlierParts();
  const sheets = () => services.sheetdb.getQueuedJobs().map(({ job_id, quantity }) => `${job_id} ${quantity}`);
  return { ...services, bus, sheets };
}

function damageDatabases(): void {
  for (const name of ['moxtrel_qk.db', 'moxtrel_sheets.db']) {
    for (const ending of ['-wal', '-shm']) rmSync(join(userDataDir, name + ending), { force: true });
    writeFileSync(join(userDataDir, name), 'no database'.repeat(1000));
  }
}

it('registers parts that the database does not know, however far they are, and none a second time', async () => {
  for (const name of ['deleted', 'finished', 'menu_3장_A4']) queue('hotfolderSheet', name);
  queue('hotfolderSheet', 'drawn', 'derived');
  for (const folder of ['hotfolder', 'hotfolderSticker']) queue(folder, `${folder} drawn`, 'derived');
  const first = await start();
  expect(first.sheets().sort()).toEqual(['deleted 1', 'drawn 1', 'finished 1', 'menu_3장_A4 3']);
  first.sheetdb.deleteJobs(['deleted']);
  first.sheetdb.completeJobs(['finished']);
  first.sheetdb.updateQuantity('drawn', 60);

  const second = await start();
  expect(second.sheets().sort()).toEqual(['drawn 60', 'menu_3장_A4 3']);

  await stop();
  damageDatabases();
  const third = await start();
  expect(third.sheets().sort()).toEqual(['drawn 1', 'menu_3장_A4 3']);
  for (const job_id of ['hotfolder drawn', 'hotfolderSticker drawn']) {
    expect(third.db.respondToGetJobData({ job_id })).toMatchObject({ file_name: `${job_id}.pdf` });
  }
});

it('registers parts that came in while the database could not be opened', async () => {
  const { bus, sheets } = await start();
  queue('hotfolderSheet', 'came meanwhile');
  bus.notification('DatabaseOpened', { spot: 'sheets' });
  await vi.waitFor(() => expect(sheets()).toEqual(['came meanwhile 1']));
});

it('leaves sheets alone that an earlier version deleted without a note', async () => {
  for (const name of ['waiting', 'deleted']) queue('hotfolderSheet', name, 'derived');
  await start();
  const file = new Database(join(userDataDir, 'moxtrel_sheets.db'));
  file.exec("DELETE FROM sheet_jobs WHERE job_id = 'deleted'; PRAGMA user_version = 0");
  file.close();
  expect((await start()).sheets()).toEqual(['waiting 1']);
});
