import { mkdir, readFile, rename } from 'node:fs/promises';
import { dirname } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { replaceFile } from '../../base/files.ts';

/**
 * What stands in the file; null when there is none. One that holds no record any more is set aside, so that a new one can
 * take its place. A file that is there and can't be read fails: whoever took it for missing would write over it.
 */
export async function readRecord<T>(path: string, isRecord: (value: unknown) => value is T): Promise<T | null> {
  const text = await readText(path);
  if (text === null) return null;
  try {
    const value: unknown = JSON.parse(text);
    if (isRecord(value)) return value;
  } catch {
    // Cut off or overwritten: no record either.
  }
  await rename(path, `${path}.unreadable-${Date.now()}`);
  return null;
}

/** Gives the length of the text. */
export async function writeRecord(path: string, record: object): Promise<number> {
  await mkdir(dirname(path), { recursive: true });
  const text = JSON.stringify(record, null, 1);
  await replaceFile(path, text);
  return text.length;
}

/** Virus scanners and backups hold a file for a moment. */
async function readText(path: string): Promise<string | null> {
  for (let pause = 10; ; pause *= 2) {
    try {
      return await readFile(path, 'utf8');
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
      if (pause > 500) throw error;
      await wait(pause);
    }
  }
}
