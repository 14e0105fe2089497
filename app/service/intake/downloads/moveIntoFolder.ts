import { copyFile, open, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { makeFolder } from '../../../node/files.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { unlessBusy } from '../originals/putAside.ts';

/**
 * Takes a file that has been fetched into a folder where others look. `place` gives it a name there that is free, by one
 * rename; nobody else places files meanwhile. From another drive it is copied first, and nobody waits for that.
 */
export async function moveIntoFolder(
  core: Pick<IntakeCore, 'withMoveLock'>,
  file: string,
  folder: string,
  place: (file: string) => Promise<string>,
): Promise<string> {
  const move = (from: string) => unlessBusy(() => core.withMoveLock(() => place(from)));
  await makeFolder(folder);
  try {
    return await move(file);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
  }
  const near = join(folder, `.${basename(file)}.tmp`);
  try {
    await copyFile(file, near);
    await flush(near);
    const name = await move(near);
    await rm(file, { force: true }).catch(() => undefined); // It is deleted with other old downloads.
    return name;
  } catch (error) {
    await rm(near, { force: true }).catch(() => undefined);
    throw error;
  }
}

async function flush(path: string): Promise<void> {
  const file = await open(path, 'r+');
  await file.sync().finally(() => file.close());
}
