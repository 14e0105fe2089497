import { basename, dirname, join } from 'node:path';
import { getCurrentLanguage } from '../../../shared/i18n/i18n.ts';
import { SIDECAR_SUFFIX } from '../../../shared/impose/autoLink.ts';
import { localDay } from '../../../shared/impose/autoRules.ts';
import type { ImposeAutoBlock, ImposeJob } from '../../../shared/impose/imposeJobs.ts';
import { renameWhenFree } from '../../base/files.ts';
import { moveIntoFolder } from '../../intake/downloads/moveIntoFolder.ts';
import { uniqueFileName } from '../../intake/folders/freeNames.ts';
import { kindDirs } from './kindFolders.ts';

/** Moves the file that came in, and the record beside it, to what was done today. To be called for one at a time. */
export async function archiveInput(job: ImposeJob, auto: ImposeAutoBlock): Promise<void> {
  const { inputPath } = auto;
  const [doneFolder] = await kindDirs(dirname(inputPath), 'done', { lang: getCurrentLanguage(), create: true });
  const folder = join(doneFolder!, localDay(new Date()));
  const name = await moveIntoFolder({ withMoveLock: (task) => task() }, inputPath, folder, async (file) => {
    const free = await uniqueFileName(folder, basename(inputPath), SIDECAR_SUFFIX);
    await renameWhenFree(file, join(folder, free));
    return free;
  });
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
}
