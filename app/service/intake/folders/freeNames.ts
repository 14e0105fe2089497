import { extname, join } from 'node:path';
import { type FolderEntry, readFolder } from '../../../node/files.ts';
import { inTurns } from '../../../node/inTurns.ts';
import { finalFixName, isAiName, isIntakePdfName, outlineNamesOf } from '../../../shared/intake/madeNames.ts';
import { subdirsAside } from '../originals/customerSubdir.ts';

/**
 * The name, or the first numbered one that nothing in the folder has, with the given ending either. Only the move lock
 * keeps it free.
 */
export async function uniqueFileName(folder: string, name: string, ending = ''): Promise<string> {
  const taken = namesOf(await entriesOf(folder));
  return firstFree(
    name,
    (candidate) => taken.has(comparableName(candidate)) || taken.has(comparableName(candidate + ending)),
  );
}

/**
 * The same for a received file. A name that was used once stays used, also when the file itself was moved or deleted: its
 * copies must never be taken for those of another file. A file that gets another name can keep its `own`.
 */
export async function uniqueIntakeName(folder: string, name: string, own?: string): Promise<string> {
  const [free] = await uniqueIntakeNames(folder, [name], own);
  return free!;
}

/** For files that are received together: none gets the name of another one. */
export async function uniqueIntakeNames(folder: string, names: readonly string[], own?: string): Promise<string[]> {
  const entries = await entriesOf(folder);
  const here = namesOf(entries);
  const aside = subdirsAside(entries);
  const putAside = namesOf((await Promise.all(aside.map((entry) => entriesOf(join(folder, entry.name))))).flat());
  const isTaken = (name: string) =>
    name !== own &&
    ([name, ...relativesOf(name)].some((each) => here.has(comparableName(each))) || putAside.has(comparableName(name)));

  const free: string[] = [];
  const turn = inTurns();
  for (const name of names) {
    free.push(firstFree(name, isTaken));
    here.add(comparableName(free.at(-1)!));
    await turn();
  }
  return free;
}

/** What intake makes of a file of that name, and the file that would become the same. */
function relativesOf(name: string): string[] {
  if (!isIntakePdfName(name)) return [];
  const twin = name.slice(0, -extname(name).length) + (isAiName(name) ? '.pdf' : '.ai');
  return [finalFixName(name), twin, ...outlineNamesOf(name)];
}

function firstFree(name: string, isTaken: (candidate: string) => boolean): string {
  let free = name;
  for (let number = 1; isTaken(free); number += 1) free = numberedName(name, number);
  return free;
}

/** "name (2).pdf"; with 0 the name itself. */
export function numberedName(name: string, number: number): string {
  if (number === 0) return name;
  const ext = extname(name);
  return `${name.slice(0, name.length - ext.length)} (${number})${ext}`;
}

async function entriesOf(folder: string): Promise<FolderEntry[]> {
  try {
    return await readFolder(folder);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error; // Nobody knows what is there, so no name counts as free.
  }
}

const namesOf = (entries: readonly FolderEntry[]) => new Set(entries.map(({ name }) => comparableName(name)));

/** On Windows and macOS two names that differ in nothing else are one. */
export const comparableName = (name: string) => name.normalize('NFC').toLowerCase();
