import { constants } from 'node:fs';
import { chmod, copyFile, mkdir, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { renameWhenFree } from '../../../node/files.ts';
import { uniqueIntakeName } from '../folders/freeNames.ts';
import type { IntakeCore } from '../IntakeCore.ts';

const TEMPORARY_END = '.qkcopy';

/** Copies a file of the user into the folder of its batch. The file itself is only read. Answers the name that it got. */
export async function copyIntoBatch(core: IntakeCore, source: string, folder: string, wanted: string): Promise<string> {
  await mkdir(folder, { recursive: true });
  const before = await stat(source);
  if (!before.isFile()) throw new CopyFailed('not_file');
  const temporary = join(folder, `.${wanted}${TEMPORARY_END}`);
  await rm(temporary, { force: true });
  try {
    await copyFile(source, temporary, constants.COPYFILE_EXCL);
    // A copy of a read-only file is read-only too, and could never be put away.
    await chmod(temporary, 0o666).catch(() => undefined);
    const [copy, after] = await Promise.all([stat(temporary), stat(source)]);
    const isSame = copy.size === before.size && after.size === before.size && after.mtimeMs === before.mtimeMs;
    if (!isSame) throw new CopyFailed('size_mismatch');
    return await core.withFolderLock(folder, () =>
      core.withMoveLock(async () => {
        const name = await uniqueIntakeName(folder, wanted);
        await renameWhenFree(temporary, join(folder, name));
        return name;
      }),
    );
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => undefined);
    throw error;
  }
}

/** Removes the copies that an application had begun when it ended. Answers how many there were. */
export async function removeTemporaryCopies(folder: string): Promise<number> {
  const names = await readdir(folder).catch(() => []);
  const copies = names.filter((name) => name.startsWith('.') && name.endsWith(TEMPORARY_END));
  for (const name of copies) await rm(join(folder, name), { force: true }).catch(() => undefined);
  return copies.length;
}

/** The user changed the file in the meantime. */
class CopyFailed extends Error {
  constructor(readonly code: 'not_file' | 'size_mismatch') {
    super(code);
  }
}
