/*
 * Runs a real database file through two failures to open, one for want of a column and one for
 * want of room for its rows, and checks what the window hears meanwhile. The tests share
 * `refused`, which `createSchema` reads at each attempt, so that changing it between two attempts
 * fills or frees the disk. A mediator writes what it hears into `heard`, and fake timers bring on
 * the retries, which come 30 seconds apart.
 */
import { closeSync, openSync, readFileSync, rmSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Database } from '../../node/Database.ts';
import { runtime } from '../../node/runtime.ts';
import { Service } from '../base/Service.ts';
import { ServiceMediator } from '../base/ServiceMediator.ts';
import { ServiceDatabase } from './ServiceDatabase.ts';

const path = join(runtime().userDataDir, 'parts.db');
const silent = { log() {}, info() {}, warn() {}, error() {} };

let heard: unknown[];
/** What the disk has no room for. */
let refused: 'column' | 'rows' | null;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  heard = [];
  refused = null;
});
afterEach(() => {
  vi.useRealTimers();
  // SQLite may keep two companion files beside the database; `force` passes over those that aren't
  // there.
  for (const part of ['', '-wal', '-shm']) rmSync(path + part, { force: true });
});

function createSchema(db: Database): void {
  db.exec('CREATE TABLE IF NOT EXISTS parts (name TEXT PRIMARY KEY)');
  // Four pages hold the empty table but not 2000 rows. The limit belongs to the connection and not
  // to the file, so the next attempt is free of it.
  if (refused === 'rows') db.exec('PRAGMA max_page_count = 4');
  const columns = db.prepareColumn('SELECT name FROM pragma_table_info(?)').all('parts');
  // Without this column the INSERT can't be prepared, and the error names `copies`.
  if (refused !== 'column' && !columns.includes('copies')) db.exec('ALTER TABLE parts ADD COLUMN copies INTEGER');
}

function newDatabase() {
  const bus = new ServiceMediator();
  bus.follow((event, data) => {
    const { trouble } = data as { trouble?: { kind: string } };
    heard.push(event === 'TroubleChanged' ? (trouble?.kind ?? 'none') : event);
  });
  bus.addObserver('KeepUntilRead', null, ({ trouble }) => void heard.push(trouble.kind));
  return new ServiceDatabase(new Service({ serviceMediator: bus, logger: silent }), 'jobs', {
    fileName: 'parts.db',
    createSchema,
    prepare: (db) => ({
      add: db.prepare<[string]>('INSERT INTO parts (name, copies) VALUES (?, 1)'),
      names: db.prepareColumn<[], string>('SELECT name FROM parts WHERE copies > 0'),
    }),
  });
}

test('on a full disk it stays closed, the window is told, and it opens as soon as there is room', () => {
  refused = 'column';
  const database = newDatabase();
  expect(() => database.open()).toThrow('copies');
  // Two retries fall into this minute. Both fail, and neither tells the window again.
  vi.advanceTimersByTime(60_000);
  expect(heard).toEqual(['databaseClosed']);
  expect(() => database.statements).toThrow('not open');

  refused = null;
  vi.advanceTimersByTime(30_000);
  expect(heard).toEqual(['databaseClosed', 'none', 'DatabaseOpened']);
  database.statements.add.run('a');
  expect(database.statements.names.all()).toEqual(['a']);
  database.close();
});

test('no row of a damaged one is lost because the disk has no room for its successor', () => {
  const names = Array.from({ length: 2000 }, (_, index) => `part ${1000 + index}`);
  const before = newDatabase();
  before.open();
  before.transaction(() => {
    for (const name of names) before.statements.add.run(name);
  });
  before.close();
  const file = openSync(path, 'r+');
  // Overwrites the whole 4096-byte block in which the name is found: an index of 10000 gives block
  // 2, which starts at 8192.
  writeSync(file, Buffer.alloc(4096, 'x'), 0, 4096, Math.floor(readFileSync(path).indexOf('part 2000') / 4096) * 4096);
  closeSync(file);

  refused = 'rows';
  const database = newDatabase();
  expect(() => database.open()).toThrow('full');
  refused = null;
  vi.advanceTimersByTime(30_000);
  // The replacement is reported while the file is being opened, thus before the trouble is taken
  // back.
  expect(heard).toEqual(['databaseClosed', 'databaseReplaced', 'none', 'DatabaseOpened']);
  expect(database.statements.names.all()).toEqual(expect.arrayContaining(['part 1000', 'part 2999']));
  database.close();
});
