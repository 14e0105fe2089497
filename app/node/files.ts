import { randomUUID } from 'node:crypto';
import type { Dirent } from 'node:fs';
import { access, lstat, mkdir, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { isHeld, isMissing } from './fileFaults.ts';

export function fileExists(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  );
}

export function isFolder(path: string): Promise<boolean> {
  return stat(path).then(
    (status) => status.isDirectory(),
    () => false,
  );
}

/** Makes a folder that the user has chosen, with its parents. Windows refuses that for a whole drive, which is there already. */
export async function makeFolder(path: string): Promise<void> {
  try {
    await mkdir(path, { recursive: true });
  } catch (error) {
    if (!(await isFolder(path))) throw error;
  }
}

/** Something in a folder; links are neither files nor folders. */
export type FolderEntry = Pick<Dirent, 'name' | 'isFile' | 'isDirectory'>;

/**
 * What lies in a folder that the user has chosen. On Windows, what a cloud drive or a server has stored away looks like a
 * link to `readdir`, and yet is a file or a folder like any other.
 */
export async function readFolder(folder: string): Promise<FolderEntry[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  return Promise.all(
    entries.map(async (entry) => {
      if (!entry.isSymbolicLink()) return entry;
      const itself = await lstat(join(folder, entry.name)).catch(() => entry);
      return { name: entry.name, isFile: () => itself.isFile(), isDirectory: () => itself.isDirectory() };
    }),
  );
}

/** Virus scanners and backups hold a file for a moment: it is read when they are done. */
export async function readWhenFree(path: string): Promise<Buffer> {
  for (let pause = 10; ; pause *= 2) {
    try {
      return await readFile(path);
    } catch (error) {
      if (isMissing(error) || pause > 500) throw error;
      await wait(pause);
    }
  }
}

/** Null when there is no such file. */
export async function readText(path: string): Promise<string | null> {
  try {
    return (await readWhenFree(path)).toString();
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

/** Replaces a file whole: a reader sees the old content or the new, never a part, and a failure leaves the old. */
export async function replaceFile(
  path: string,
  content: string | Uint8Array | Iterable<string>,
  options: { mode?: number } = {},
): Promise<void> {
  const temporary = `${path}.${randomUUID().slice(0, 8)}.tmp`;
  try {
    await writeFile(temporary, content, { flush: true, ...options });
    await renameWhenFree(temporary, path);
  } catch (error) {
    await removeWhenFree(temporary);
    throw error;
  }
}

/** Moves or replaces a file as soon as nobody has it open any more. */
export async function renameWhenFree(path: string, target: string): Promise<void> {
  for (let pause = 10; ; pause *= 2) {
    try {
      return await rename(path, target);
    } catch (error) {
      if (!isHeld(error) || pause > 1000) throw error;
      await wait(pause);
    }
  }
}

/** For a file that nobody needs any more. What is still open then stays: that makes no success a failure. */
export async function removeWhenFree(path: string): Promise<void> {
  // Node.js tries again only where it may remove folders, too.
  await rm(path, { force: true, recursive: true, maxRetries: 5 }).catch(() => undefined);
}
