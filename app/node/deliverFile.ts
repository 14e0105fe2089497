import { randomUUID } from 'node:crypto';
import { copyFile, link, lstat, open, readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { KeyedQueue } from '../shared/serial.ts';
import { fileSha256 } from './fileSha256.ts';
import { removeWhenFree, renameWhenFree } from './files.ts';

/** Copies a file whole over the target, or leaves the target as it was. */
export function copyOver(source: string, target: string): Promise<void> {
  return withPartFile(partOf(target), async (part) => {
    await copyFile(source, part);
    await renameWhenFree(part, target);
  });
}

/**
 * Copies a file into a folder that others watch, under the first of the names that is free there.
 * It shows up complete, and what lies there already is never replaced. Answers the name it got.
 * Until then it is called `part`; a copy that was broken off leaves that behind. `comesOut` is called right before it
 * gets its name.
 */
export function copyBeside(
  source: string,
  folder: string,
  names: Iterable<string>,
  part = partOf(join(folder, 'incoming')),
  comesOut = async () => {},
): Promise<string> {
  return withPartFile(part, async () => {
    await copyFile(source, part);
    await comesOut();
    for (const name of names) {
      if (await moveIfFree(part, join(folder, name))) return name;
    }
    throw new Error('No free name is left');
  });
}

/**
 * The name under which a file lies in a folder already: the application may have ended between a copy and its record.
 * Each PDF that we write has an id in it, so no two are the same.
 */
export async function findCopy(file: string, folder: string, names: Pick<RegExp, 'test'>): Promise<string | undefined> {
  const { size } = await stat(file);
  for (const name of (await readdir(folder)).filter((name) => names.test(name))) {
    const other = join(folder, name);
    if ((await stat(other)).size === size && (await fileSha256(other)).hash === (await fileSha256(file)).hash)
      return name;
  }
  return undefined;
}

/** Takes a file name for this process alone: false when something has it already. */
export async function reserveFile(path: string): Promise<boolean> {
  try {
    await (await open(path, 'wx')).close();
    return true;
  } catch (error) {
    if (isCode(error, 'EEXIST')) return false;
    throw error;
  }
}

const partOf = (target: string) => `${target}.${randomUUID().slice(0, 8)}.part`;

async function withPartFile<T>(part: string, work: (part: string) => Promise<T>): Promise<T> {
  try {
    return await work(part);
  } finally {
    await removeWhenFree(part);
  }
}

/** Files that are to get the same name where nothing but us keeps one from replacing the other. */
const moves = new KeyedQueue();

/** False: something has that name already, and stays. */
export async function moveIfFree(file: string, target: string): Promise<boolean> {
  try {
    await link(file, target);
    return true;
  } catch (error) {
    if (isCode(error, 'EEXIST')) return false;
  }
  // Memory sticks and some network folders know no second name for a file. An empty file that holds the name would be
  // printed, and one beside it would keep the name from every later file when the application ends at that moment.
  return moves.run(target.toLowerCase(), async () => {
    if (await isTaken(target)) return false;
    await renameWhenFree(file, target);
    return true;
  });
}

/** A name of which nobody knows whether it is free fails. */
async function isTaken(path: string): Promise<boolean> {
  try {
    await lstat(path);
    return true;
  } catch (error) {
    if (isCode(error, 'ENOENT')) return false;
    throw error;
  }
}

function isCode(error: unknown, code: string): boolean {
  return (error as NodeJS.ErrnoException | null)?.code === code;
}
