import { stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { moveIfFree } from '../../../node/deliverFile.ts';
import { removeWhenFree, renameWhenFree } from '../../../node/files.ts';
import { getCurrentLanguage } from '../../../shared/i18n/i18n.ts';
import { SIDECAR_SUFFIX } from '../../../shared/impose/autoLink.ts';
import { localDay } from '../../../shared/impose/autoRules.ts';
import type { ImposeAutoBlock, ImposeJob } from '../../../shared/impose/imposeJobs.ts';
import { moveIntoFolder } from '../../intake/downloads/moveIntoFolder.ts';
import { numberedName, uniqueFileName } from '../../intake/folders/freeNames.ts';
import { readInputFile } from './inputFile.ts';
import { kindDirs } from './kindFolders.ts';

/**
 * Moves the file that came in, and the record beside it, to what was done today. To be called for one at a time. False:
 * another file lies in its place, and stays there. Whoever writes it may hold it until the very moment it is moved.
 */
export async function archiveInput(
  job: ImposeJob,
  auto: ImposeAutoBlock,
  isReplaced: () => Promise<boolean>,
): Promise<boolean> {
  const { inputPath } = auto;
  const [doneFolder] = await kindDirs(dirname(inputPath), 'done', { lang: getCurrentLanguage(), create: true });
  const folder = join(doneFolder!, localDay(new Date()));
  const name = await moveIntoFolder({ withMoveLock: (task) => task() }, inputPath, folder, async (file) => {
    const free = await uniqueFileName(folder, basename(inputPath), SIDECAR_SUFFIX);
    const { ino } = await stat(file);
    if (await isReplaced()) return '';
    const target = join(folder, free);
    await renameWhenFree(file, target);
    if (await isSame(target, ino, auto)) return free;
    await putBack(target, inputPath);
    return '';
  });
  if (!name) return false;
  const path = join(folder, name);
  Object.assign(auto, { inputPath: path, moved: true });
  job.srcPath = path;
  if (auto.copy && job.result?.output) job.result.output = path;
  const sidecarPath = path + SIDECAR_SUFFIX;
  const isMoved = await renameWhenFree(inputPath + SIDECAR_SUFFIX, sidecarPath).then(
    () => true,
    () => false, // There is none, or it stays: without its PDF nobody reads it.
  );
  if (isMoved) auto.sidecarPath = sidecarPath;
  return true;
}

async function isSame(path: string, ino: number, { file }: ImposeAutoBlock): Promise<boolean> {
  if (!file) return true;
  const now = await stat(path);
  if (now.ino === ino && now.size === file.size && now.mtimeMs === file.mtimeMs) return true;
  return (await readInputFile(path))?.hash === file.hash;
}

async function putBack(file: string, inputPath: string): Promise<void> {
  const [folder, name] = [dirname(inputPath), basename(inputPath)];
  for (let number = 0; !(await moveIfFree(file, join(folder, numberedName(name, number)))); number += 1) {}
  await removeWhenFree(file);
}
