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
}

interface MemberFile {
  temporary: string;
  /** The name that it is to get. */
  name: string;
  /** Where it lies as soon as its temporary name is gone. */
  path?: string;
}

export interface PlacedFile {
  name: string;
  path: string;
}

/** In folders whose share was away: their archives are unpacked again after that. */
const removals = new Map<string, Promise<void>>();

/**
 * The files of the archive that is being unpacked; there is one at a time. They lie in the customer's folder under
 * temporary names until every one is written, and then all of them get their names, or none.
 */
export class MemberFiles {
  private constructor(
    private readonly core: IntakeCore,
    private unpacking: Unpacking,
  ) {}

  static async begin(core: IntakeCore, folder: string, names: readonly string[]): Promise<MemberFiles> {
    await removals.get(folder);
    const token = `${process.pid}${Date.now().toString(36)}`;
    const files = names.map((name, index) => ({ temporary: join(folder, `.qk-unzip-${token}-${index}.part`), name }));
    const unpacking = { folder, files };
    await writeRecord(notePath(), unpacking);
    return new MemberFiles(core, unpacking);
  }

  /** Removes what an application that was killed has left: the archive is unpacked anew. */
  static async tidyUp(core: IntakeCore): Promise<void> {
    const unpacking = await readRecord(notePath(), isUnpacking);
    if (unpacking) await new MemberFiles(core, unpacking).remove();
  }

  /** Where the files are to be written. */
  get paths(): string[] {
    return this.unpacking.files.map(({ temporary }) => temporary);
  }

  /** Gives every file its name, or the first one like it that is free. */
  async place(): Promise<PlacedFile[]> {
    const { folder, files } = this.unpacking;
    const giveNames = async () => {
      const wanted = files.map(({ name }) => name);
      const names = await uniqueIntakeNames(folder, wanted);
      const placed = files.map(({ temporary }, index) => {
        return { temporary, name: names[index]!, path: join(folder, names[index]!) };
      });
      this.unpacking = { folder, files: placed };
      await writeRecord(notePath(), this.unpacking);
      for (const { temporary, path } of placed) await renameWhenFree(temporary, path);
      return placed;
    };
    const placed = await this.core.withFolderLock(folder, () => this.core.withMoveLock(giveNames));
    await rm(notePath(), { force: true });
    return placed.map(({ name, path }) => ({ name, path }));
  }

  async remove(): Promise<void> {
    const { folder, files } = this.unpacking;
    if (await isFolderWithinReach(folder)) await removeAll(files);
    else {
      const removal = whenWithinReach(folder).then(() => removeAll(files));
      removals.set(folder, removal);
    }
    await rm(notePath(), { force: true });
  }
}

/** One that cannot be removed must not keep the others. */
async function removeAll(files: readonly MemberFile[]): Promise<void> {
  for (const { temporary, path } of files) {
    const hasName = path !== undefined && !(await fileExists(temporary));
    await rm(hasName ? path : temporary, { force: true }).catch(() => undefined);
  }
}

function notePath(): string {
  return join(runtime().userDataDir, 'intake-unzip.json');
}

function isUnpacking(value: unknown): value is Unpacking {
  const { folder, files } = (value ?? {}) as Partial<Unpacking>;
  return typeof folder === 'string' && Array.isArray(files);
}
