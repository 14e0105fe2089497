import { existsSync, mkdirSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../shared/errors.ts';
import type { TroubleSpot } from '../../shared/troubles.ts';
import { Database, isDamage } from '../base/Database.ts';
import { runtime } from '../base/runtime.ts';
import type { Service } from '../base/Service.ts';
import { rescueRows } from './rescueRows.ts';

export interface DatabaseFile {
  fileName: string;
  /** Where the window tells that something is wrong with it. */
  spot: TroubleSpot;
  createSchema(db: Database): void;
}

/**
 * Opens a database of the user data folder, new when it is not there yet. A damaged one is set aside, and the new one
 * begins with all rows that can still be read.
 */
export function openDatabase(file: DatabaseFile, { mediator, logger }: Service): Database {
  const { fileName, spot, createSchema } = file;
  const path = join(runtime().userDataDir, fileName);
  try {
    mkdirSync(runtime().userDataDir, { recursive: true });
    const intact = openIntact(path, createSchema);
    if (intact) return intact;

    const damaged = setAside(path);
    const db = new Database(path);
    prepareFile(db, createSchema);
    const rescued = rescueRows(damaged, db);
    logger.error(`[Database] ${fileName} was damaged and is set aside; ${rescued} of its rows are in the new one`);
    mediator.notification('TroubleChanged', { spot, trouble: { kind: 'databaseReplaced' } });
    return db;
  } catch (error) {
    logger.error(`[Database] ${fileName} could not be opened: ${messageOf(error)}`);
    mediator.notification('TroubleChanged', { spot, trouble: { kind: 'databaseClosed' } });
    throw error;
  }
}

/** Null when the file is damaged. Other failures, such as a locked file, say nothing about what is in it. */
function openIntact(path: string, createSchema: DatabaseFile['createSchema']): Database | null {
  const db = new Database(path);
  try {
    prepareFile(db, createSchema);
    if (db.prepareColumn('PRAGMA quick_check(1)').get() === 'ok') return db;
  } catch (error) {
    if (!isDamage(error)) {
      db.close();
      throw error;
    }
  }
  db.close();
  return null;
}

function prepareFile(db: Database, createSchema: DatabaseFile['createSchema']): void {
  // Changes go to a log first. When the power fails its last ones can be lost, and the database stays whole.
  db.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL');
  createSchema(db);
}

/** With the log of its last changes, which would spoil a new database of the same name. */
function setAside(path: string): string {
  const aside = `${path}.unreadable-${Date.now()}`;
  for (const part of ['-wal', '-shm', '']) if (existsSync(path + part)) renameSync(path + part, aside + part);
  return aside;
}
