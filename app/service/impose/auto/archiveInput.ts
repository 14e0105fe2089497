import { existsSync } from 'node:fs';
import { rename, stat } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { getCurrentLanguage } from '../../../shared/i18n/i18n.ts';
import { SIDECAR_SUFFIX } from '../../../shared/impose/autoLink.ts';
import { localDay } from '../../../shared/impose/autoRules.ts';
import type { ImposeAutoBlock, ImposeJob } from '../../../shared/impose/imposeJobs.ts';
import type { SerialQueue } from '../../../shared/serial.ts';
import { isFolder } from '../../base/files.ts';
import { moveIntoFolder } from '../../intake/downloads/moveIntoFolder.ts';
import { uniqueFileName } from '../../intake/folders/freeNames.ts';
import { kindDirs } from './kindFolders.ts';

/**
 * Moves the file that came in, and the record beside it, to what was done today. Fails when the file stays where it is, and
 * when nobody can tell whether it does.
 */
export async function archiveInput(
  job: ImposeJob,
  auto: ImposeAutoBlock,
  watchedRoot: string,
  /** Between finding a free name and taking it nobody else takes one. */
  placing: SerialQueue,
): Promise<void> {
  const { inputPath } = auto;
  const kindFolder = dirname(inputPath);
  if (await isGone(inputPath, watchedRoot)) {
    auto.moved = true;
    return;
  }
  const [doneFolder] = await kindDirs(kindFolder, 'done', { lang: getCurrentLanguage(), create: true });
  const folder = join(doneFolder!, localDay(new Date()));
  const name = await moveIntoFolder({ withMoveLock: (task) => placing.run(task) }, inputPath, folder, async (file) => {
    const free = await uniqueFileName(folder, basename(inputPath), SIDECAR_SUFFIX);
    await rename(file, join(folder, free));
    return free;
  });
  const path = join(folder, name);
  const sidecar = [auto.sidecarPath, inputPath + SIDECAR_SUFFIX].find((each) => each && existsSync(each));
  Object.assign(auto, { inputPath: path, moved: true });
  job.srcPath = path;
  if (auto.copy && job.result?.output) job.result.output = path;
  if (!sidecar) return;
  // Without its PDF nobody reads it.
  await rename(sidecar, path + SIDECAR_SUFFIX).catch(() => undefined);
  auto.sidecarPath = path + SIDECAR_SUFFIX;
}

/** Somebody has moved or deleted it. As long as the watched folder is not there, nobody knows. */
async function isGone(path: string, watchedRoot: string): Promise<boolean> {
  try {
    await stat(path);
    return false;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    const root = dirname(dirname(path));
    if (root !== resolve(watchedRoot) || (await isFolder(root))) return true;
    throw error;
  }
}
