import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { runtime } from '../base/runtime.ts';

export type { Database } from 'better-sqlite3';

/** Opens a database of the user data folder, new when it is not there yet. */
export function openDatabase(fileName: string): Database.Database {
  const { userDataDir } = runtime();
  mkdirSync(userDataDir, { recursive: true });
  return new Database(join(userDataDir, fileName));
}
