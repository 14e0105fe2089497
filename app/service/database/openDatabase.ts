import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { Database, isDamage } from '../../node/Database.ts';
import { runtime } from '../../node/runtime.ts';
import { rescueRows } from './rescueRows.ts';

/** How long a statement waits for another process that writes at this moment. */
const PATIENCE_MS = 5000;

export interface DatabaseFile<Statements> {
  fileName: string;
  createSchema(db: Database): void;
  prepare(db: Database): Statements;
}

export interface OpenDatabase<Statements> {
  db: Database;
  statements: Statements;
  /** How many rows of a damaged file are in this one, which takes its place; null when the file was sound. */
  rescued: number | null;
}

/**
 * Opens a database of the user data folder, new when it is not there yet. A damaged one is set aside, and the new one
 * begins with all rows that can still be read. When it fails, the file stays as it was.
 */
export function openDatabase<Statements>(
  file: DatabaseFile<Statements>,
  { patienceMs = PATIENCE_MS } = {},
): OpenDatabase<Statements> {
  const path = join(runtime().userDataDir, file.fileName);
  mkdirSync(runtime().userDataDir, { recursive: true });
  const intact = prepareFile(path, file, patienceMs);
  if (intact) return { ...intact, rescued: null };

  const damaged = `${path}.unreadable-${Date.now()}`;
  moveDatabase(path, damaged);
  try {
    return replaceDamaged(damaged, path, file);
  } catch (error) {
    removeDatabase(path); // Else the next start would take it for all there is.
    moveDatabase(damaged, path);
    throw error;
  }
}

/** Null when the file is damaged. Other failures, such as a locked file or a full disk, say nothing about what is in it. */
function prepareFile<Statements>(path: string, file: DatabaseFile<Statements>, patienceMs: number) {
  const db = new Database(path, { timeout: patienceMs });
  try {
    const statements = prepare(db, file);
    if (db.prepareColumn('PRAGMA quick_check(1)').get() === 'ok') return { db, statements };
  } catch (error) {
    if (!isDamage(error)) {
      db.close();
      throw error;
    }
  }
  db.close();
  return null;
}

function replaceDamaged<Statements>(
  damaged: string,
  path: string,
  file: DatabaseFile<Statements>,
): OpenDatabase<Statements> {
  const db = new Database(path);
  try {
    const statements = prepare(db, file);
    return { db, statements, rescued: rescueRows(damaged, db) };
  } catch (error) {
    db.close();
    throw error;
  }
}

function prepare<Statements>(db: Database, { createSchema, prepare }: DatabaseFile<Statements>): Statements {
  // Changes go to a log first. When the power fails its last ones can be lost, and the database stays whole.
  db.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL');
  createSchema(db);
  const statements = prepare(db); // It fails where a column could not be added.
  db.exec(`PRAGMA busy_timeout = ${PATIENCE_MS}`);
  return statements;
}

/** With the log of its last changes, which would spoil another database of the same name. */
const PARTS = ['-wal', '-shm', ''];

function moveDatabase(path: string, target: string): void {
  for (const part of PARTS) if (existsSync(path + part)) renameSync(path + part, target + part);
}

function removeDatabase(path: string): void {
  for (const part of PARTS) rmSync(path + part, { force: true });
}
