import { accessSync, chmodSync, constants, type Dirent, existsSync, mkdirSync, statSync } from 'node:fs';
import { readdir, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { messageOf } from '../shared/errors.ts';

/** Customers' files and logins lie in the data folder. */
const OWNER_ONLY = 0o700;
/** Marks a folder such as /tmp, which stays everybody's, whatever is kept in it. */
const FOR_EVERYBODY = 0o1000;

/** What is in there is the browser's own business. */
const BROWSER_FOLDER = 'browser';
/** A file that this application or the engine writes has such a name until it is complete. */
const UNFINISHED = /\.([0-9a-f]{8}|\d{1,7})\.tmp$/;
const ABANDONED_MS = 60 * 60_000;

/** Makes the user data folder ready and closes it to other users, or fails with the reason why it can't be used. */
export function openDataFolder(folder: string): void {
  try {
    let existing = folder;
    while (!existsSync(existing) && existing !== dirname(existing)) existing = dirname(existing);
    // Some versions of Node.js say "no such file" when they may not make a folder.
    accessSync(existing, constants.W_OK | constants.X_OK);
    mkdirSync(folder, { recursive: true });
  } catch (error) {
    throw new Error(`The data folder ${folder} can't be written (${messageOf(error)})`);
  }
  if (statSync(folder).mode & FOR_EVERYBODY) return;
  try {
    chmodSync(folder, OWNER_ONLY);
  } catch {
    // It belongs to somebody who lets us write there, or lies on a disk that knows no owners.
  }
}

/** Removes what interrupted runs have left half written. Only for the one application that uses the folder. */
export async function clearUnfinishedFiles(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    // What goes meanwhile, as jobs do, or is in use keeps nothing else from being cleared. The next start looks again.
    await clearIfUnfinished(join(folder, entry.name), entry).catch(() => undefined);
  }
}

async function clearIfUnfinished(path: string, entry: Dirent): Promise<void> {
  if (entry.isDirectory() && entry.name !== BROWSER_FOLDER) {
    await clearUnfinishedFiles(path);
  } else if (entry.isFile() && UNFINISHED.test(entry.name)) {
    const { mtimeMs } = await stat(path);
    if (Date.now() - mtimeMs > ABANDONED_MS) await rm(path, { force: true });
  }
}
