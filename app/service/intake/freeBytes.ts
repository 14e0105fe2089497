import { statfs } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { fileExists } from '../../node/files.ts';

const MOST_PARENTS = 63;

/** What the user can still store on the drive of a folder; null when nobody can tell. */
export async function freeBytes(folder: string): Promise<number | null> {
  try {
    const { bavail, bsize } = await statfs(folder);
    return bavail * bsize;
  } catch {
    return null;
  }
}

/** The same for a folder that may not be there yet. */
export async function freeBytesNear(path: string): Promise<number | null> {
  let folder = resolve(path);
  for (let parents = 0; !(await fileExists(folder)); parents += 1) {
    if (parents === MOST_PARENTS) return null;
    folder = dirname(folder);
  }
  return freeBytes(folder);
}
