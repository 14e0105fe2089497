import { copyFile, mkdir, open, rename, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { IntakeCore } from '../IntakeCore.ts';

/**
 * Takes a file that has been fetched into a folder where others look. `choose` names it there, when nobody else can take
 * the name. From another drive it is copied first: nobody waits for that.
 */
export async function moveIntoFolder(
  core: Pick<IntakeCore, 'withMoveLock'>,
  file: string,
  folder: string,
  choose: () => Promise<string>,
): Promise<{ path: string; name: string }> {
  const move = (from: string) =>
    core.withMoveLock(async () => {
      const name = await choose();
      const path = join(folder, name);
      await rename(from, path);
      return { path, name };
    });

  await mkdir(folder, { recursive: true });
  try {
    return await move(file);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
  }
  const near = join(folder, `.${basename(file)}.tmp`);
  try {
    await copyFile(file, near);
    await flush(near);
    const moved = await move(near);
    await rm(file, { force: true }).catch(() => undefined); // It is deleted with other old downloads.
    return moved;
  } catch (error) {
    await rm(near, { force: true }).catch(() => undefined);
    throw error;
  }
}

async function flush(path: string): Promise<void> {
  const file = await open(path, 'r+');
  await file.sync().finally(() => file.close());
}
