import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isFolderWithinReach, whenWithinReach } from '../../../node/askFolder.ts';
import { fileExists, renameWhenFree } from '../../../node/files.ts';
import { readRecord, writeRecord } from '../../../node/recordFile.ts';
import { runtime } from '../../../node/runtime.ts';
import { uniqueIntakeNames } from '../folders/freeNames.ts';
import type { IntakeCore } from '../IntakeCore.ts';

/** What the next start has to know when the application is killed while it unpacks. */
interface Unpacking {
  folder: string;
  files: readonly MemberFile[];
  /** Every file is written whole. */
  complete: boolean;
}

interface MemberFile {
  temporary: string;
  /** The name that it is to get. */
  name: string;
}

export interface PlacedFile {
  name: string;
  path: string;
}

/**
 * The files of the archive that is being unpacked; there is one at a time. They lie in the customer's folder under
 * temporary names until every one is written, and then all of them get their names, or none.
 */
export class MemberFiles {
  private constructor(
    private readonly core: IntakeCore,
    private readonly unpacking: Unpacking,
  ) {}

  static async begin(core: IntakeCore, folder: string, names: readonly string[]): Promise<MemberFiles> {
    const token = `${process.pid}${Date.now().toString(36)}`;
    const files = names.map((name, index) => ({ temporary: join(folder, `.qk-unzip-${token}-${index}.part`), name }));
    const unpacking = { folder, files, complete: false };
    await writeRecord(notePath(), unpacking);
    return new MemberFiles(core, unpacking);
  }

  /** Puts in order what an application that was killed has left. */
  static async tidyUp(core: IntakeCore): Promise<void> {
    const unpacking = await readRecord(notePath(), isUnpacking);
    if (!unpacking) return;
    if (!unpacking.complete) return new MemberFiles(core, unpacking).remove();
    const isLeft = await Promise.all(unpacking.files.map(({ temporary }) => fileExists(temporary)));
    const files = unpacking.files.filter((_, index) => isLeft[index]);
    await new MemberFiles(core, { ...unpacking, files }).place();
  }

  /** Where the files are to be written. */
  get paths(): string[] {
    return this.unpacking.files.map(({ temporary }) => temporary);
  }

  /** Gives every file its name, or the first one like it that is free. */
  async place(): Promise<PlacedFile[]> {
    const { folder, files } = this.unpacking;
    await writeRecord(notePath(), { ...this.unpacking, complete: true });
    const placed = await this.core.withFolderLock(folder, () => this.core.withMoveLock(() => giveNames(folder, files)));
    await rm(notePath(), { force: true });
    return placed;
  }

  async remove(): Promise<void> {
    const { folder } = this.unpacking;
    if (await isFolderWithinReach(folder)) await removeAll(this.paths);
    else void whenWithinReach(folder).then(() => removeAll(this.paths));
    await rm(notePath(), { force: true });
  }
}

async function giveNames(folder: string, files: readonly MemberFile[]): Promise<PlacedFile[]> {
  const names = await uniqueIntakeNames(
    folder,
    files.map(({ name }) => name),
  );
  const placed: PlacedFile[] = [];
  try {
    for (const [index, { temporary }] of files.entries()) {
      const name = names[index]!;
      const path = join(folder, name);
      await renameWhenFree(temporary, path);
      placed.push({ name, path });
    }
    return placed;
  } catch (error) {
    await removeAll(placed.map(({ path }) => path));
    throw error;
  }
}

/** One that cannot be removed must not keep the others. */
async function removeAll(paths: readonly string[]): Promise<void> {
  for (const path of paths) await rm(path, { force: true }).catch(() => undefined);
}

function notePath(): string {
  return join(runtime().userDataDir, 'intake-unzip.json');
}

function isUnpacking(value: unknown): value is Unpacking {
  const { folder, files } = (value ?? {}) as Partial<Unpacking>;
  return typeof folder === 'string' && Array.isArray(files);
}
