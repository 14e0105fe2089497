import { randomUUID } from 'node:crypto';
import { access, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { setTimeout as wait } from 'node:timers/promises';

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

/** Null when there is no such file. Virus scanners and backups hold one for a moment: it is read when they are done. */
export async function readText(path: string): Promise<string | null> {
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

/** Replaces a file whole: a reader sees the old content or the new, never a part, and a failure leaves the old. */
export async function replaceFile(
  path: string,
  content: string | Uint8Array | Iterable<string>,
  options: { mode?: number } = {},
): Promise<void> {
  const temporary = `${path}.${randomUUID().slice(0, 8)}.tmp`;
  try {
    await writeFile(temporary, content, { flush: true, ...options });
    await moveOver(path, temporary);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}

/** Windows refuses to replace a file that somebody reads at that moment: a load of ours, or a virus scanner. */
export async function moveOver(path: string, temporary: string): Promise<void> {
  for (let pause = 10; ; pause *= 2) {
    try {
      return await rename(temporary, path);
    } catch (error) {
      const refused = ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '');
      if (!refused || pause > 1000) throw error;
      await wait(pause);
    }
  }
}
