import { copyFile, rename, rm, rmdir, stat, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { renameWhenFree } from '../../../node/files.ts';
import type { SubfolderKind } from '../../../shared/intake/originals.ts';
import { uniqueFileName } from '../folders/freeNames.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { takeCustomerSubdir } from './customerSubdir.ts';

/** A file is busy while a viewer or a virus scanner has it open. */
const BUSY_PAUSES_MS = [500, 1000, 2000, 4000];

/** What an unfinished copy has behind its name. */
const PART = '.part';

interface Refused {
  ok: false;
  code: 'busy' | 'missing' | 'error';
  folderName?: string;
}

/** Moves a received file into a subfolder of the customer's folder. A failure leaves it where it is. */
export async function moveIntoCustomerSubdir(
  core: IntakeCore,
  filePath: string,
  targetDir: string,
  kind: SubfolderKind,
): Promise<{ ok: true; path: string; folderName: string } | Refused> {
  let folderName: string | undefined;
  try {
    // The pauses lie between two turns of the locks, so that nobody else waits for this file.
    const path = await unlessBusy(() =>
      inFolder(core, targetDir, async () => {
        const subdir = await takeCustomerSubdir(targetDir, kind);
        folderName = subdir.name;
        try {
          const target = join(subdir.dir, await uniqueFileName(subdir.dir, basename(filePath)));
          await rename(filePath, target);
          return target;
        } catch (error) {
          if (subdir.created) await removeIfEmpty(subdir.dir);
          throw error;
        }
      }),
    );
    return { ok: true, path, folderName: folderName! };
  } catch (error) {
    core.logger.warn('[R2Service] 원본 보관 방식: 옮기지 못함 — 그대로 둠:', { file: filePath, kind, error });
    return { ok: false, code: failureCode(error), ...(folderName && { folderName }) };
  }
}

/** Puts a copy among the originals. It gets its name when it is complete. */
export async function copyIntoOriginals(
  core: IntakeCore,
  filePath: string,
  targetDir: string,
): Promise<{ ok: true; copyPath: string; folderName: string } | Refused> {
  let subdir: Awaited<ReturnType<typeof takeCustomerSubdir>> | undefined;
  let part: string | undefined;
  try {
    const name = await inFolder(core, targetDir, async () => {
      subdir = await takeCustomerSubdir(targetDir, 'originals');
      const free = await uniqueFileName(subdir.dir, basename(filePath), PART);
      const path = join(subdir.dir, free + PART);
      await writeFile(path, '', { flag: 'wx' });
      part = path;
      return free;
    });
    const { dir, name: folderName } = subdir!;
    const unfinished = part!;

    // A large copy takes long: the locks are free meanwhile.
    await unlessBusy(() => copyFile(filePath, unfinished));
    if ((await stat(unfinished)).size !== (await stat(filePath)).size) throw new Error('size_mismatch');
    const copyPath = await core.withMoveLock(async () => {
      const target = join(dir, await uniqueFileName(dir, name));
      await renameWhenFree(unfinished, target);
      return target;
    });
    return { ok: true, copyPath, folderName };
  } catch (error) {
    core.logger.warn('[R2Service] 원본 보관 방식: 원본 폴더에 복사하지 못함:', { file: filePath, error });
    if (part) await rm(part, { force: true });
    const made = subdir?.created ? subdir.dir : null;
    if (made) await inFolder(core, targetDir, () => removeIfEmpty(made));
    return { ok: false, code: failureCode(error), ...(subdir && { folderName: subdir.name }) };
  }
}

/** Whoever needs both locks takes that of the folder first. */
function inFolder<T>(core: IntakeCore, folder: string, task: () => Promise<T>): Promise<T> {
  return core.withFolderLock(folder, () => core.withMoveLock(task));
}

/** Tries again for some seconds while somebody has the file open. */
export async function unlessBusy<T>(task: () => Promise<T>): Promise<T> {
  for (const pause of BUSY_PAUSES_MS) {
    try {
      return await task();
    } catch (error) {
      if (failureCode(error) !== 'busy') throw error;
    }
    await wait(pause);
  }
  return task();
}

export function failureCode(error: unknown): 'busy' | 'missing' | 'error' {
  const code = (error as NodeJS.ErrnoException).code ?? '';
  if (['EBUSY', 'EPERM', 'EACCES'].includes(code)) return 'busy';
  return code === 'ENOENT' ? 'missing' : 'error';
}

async function removeIfEmpty(folder: string): Promise<void> {
  await rmdir(folder).catch(() => undefined); // Something came into it meanwhile.
}
