import { readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import {
  isDoubiraName,
  isFinalFixName,
  isIntakePdfName,
  isQkOutputName,
  originalsOfFinalName,
} from '../../../shared/intake/madeNames.ts';
import { findCustomerSubdir } from '../originals/customerSubdir.ts';
import { readFolderLines } from '../records/folderLines.ts';

/**
 * The files whose pages say how large the cover sheet of a folder is, and whether it has one already. Files that customers
 * sent count, and in the place of one that was put away its fixed copy.
 */
export async function doubiraInputs(folder: string): Promise<{ hasSheet: boolean; inputs: string[] }> {
  const names = await namesIn(folder);
  const { substitutes = [] } = await readFolderLines(folder);
  const pdfs = names.filter(isIntakePdfName);
  const received = pdfs.filter((name) => !isQkOutputName(name));
  const isThere = (name: string) => received.some((each) => isSameName(each, name));
  const standIns = pdfs.filter(
    (name) =>
      isFinalFixName(name) &&
      substitutes.some((each) => isSameName(each, name)) &&
      !originalsOfFinalName(name).some(isThere),
  );
  const problem = await findCustomerSubdir(folder, 'problem');
  const dangerous = problem ? await namesIn(problem.dir) : [];
  return {
    hasSheet: names.some(isDoubiraName),
    inputs: [
      ...[...received, ...standIns].sort().map((name) => join(folder, name)),
      ...dangerous
        .filter((name) => isIntakePdfName(name) && !isQkOutputName(name))
        .sort()
        .map((name) => join(problem?.dir ?? folder, name)),
    ],
  };
}

/** Whether one of the vanished files is among the new inputs: moved aside, or with its fixed copy in its place. */
export function cameBack(vanished: readonly string[], inputs: readonly string[]): boolean {
  return vanished.some((gone) =>
    inputs.some(
      (path) =>
        path !== gone &&
        [basename(path), ...originalsOfFinalName(basename(path))].some((name) => isSameName(name, basename(gone))),
    ),
  );
}

const isSameName = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();

function namesIn(folder: string): Promise<string[]> {
  return readdir(folder).catch(() => []);
}
