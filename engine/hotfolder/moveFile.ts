import { createReadStream, createWriteStream, existsSync, renameSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { readWhenFree, renameWhenFree, writeWhole } from '../../app/node/filesNow.ts';

/** Beside a file that came from another drive, as long as its source may still be there. */
const SOURCE_NOTE = 'source.json';

interface Source {
  path: string;
  size: number;
  mtimeMs: number;
}

/**
 * Moves a file into a folder of its own, also from another drive. `name` appears there when the file is whole;
 * `finishMove` must follow, also when the process was killed in between. After a failure the file is where it was.
 */
export async function moveFile(path: string, folder: string, name: string): Promise<void> {
  try {
    renameSync(path, join(folder, name));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    await copyFromOtherDrive(path, folder, name);
  }
}

async function copyFromOtherDrive(path: string, folder: string, name: string): Promise<void> {
  const copy = join(folder, 'copy.part');
  const { size, mtimeMs } = statSync(path);
  const source: Source = { path, size, mtimeMs };
  await pipeline(createReadStream(path), createWriteStream(copy, { flush: true }));
  if (!isStillThere(source) || statSync(copy).size !== size) throw new Error('The file changed while it was copied');
  writeWhole(join(folder, SOURCE_NOTE), Buffer.from(JSON.stringify(source)));
  renameWhenFree(copy, join(folder, name));
  try {
    rmSync(path);
  } catch (error) {
    if (existsSync(path)) throw error; // A file that cannot be taken away would come in again and again.
  }
}

/** Removes the source of a moved file if it outlived a killed process. */
export function finishMove(folder: string): void {
  const note = join(folder, SOURCE_NOTE);
  if (!existsSync(note)) return;
  const source = JSON.parse(readWhenFree(note).toString()) as Source;
  if (isStillThere(source)) rmSync(source.path);
  rmSync(note);
}

function isStillThere({ path, size, mtimeMs }: Source): boolean {
  const now = statSync(path, { throwIfNoEntry: false });
  return now?.size === size && now.mtimeMs === mtimeMs;
}
