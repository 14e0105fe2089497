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
    await renameWhenFree(temporary, path);
  } catch (error) {
    await removeWhenFree(temporary);
    throw error;
  }
}

/**
 * Windows moves no file that somebody has open at that moment, and replaces none that somebody reads: a load of ours, or a
 * virus scanner, which looks at each new file.
 */
export async function renameWhenFree(path: string, target: string): Promise<void> {
  for (let pause = 10; ; pause *= 2) {
    try {
      return await rename(path, target);
    } catch (error) {
      const refused = ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '');
      if (!refused || pause > 1000) throw error;
      await wait(pause);
    }
  }
}

/** For a file that nobody needs any more. What is still open then stays: that makes no success a failure. */
export async function removeWhenFree(path: string): Promise<void> {
  await rm(path, { force: true, recursive: true, maxRetries: 5 }).catch(() => undefined);
}
