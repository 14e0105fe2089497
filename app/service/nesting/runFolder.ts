import { existsSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { KeyedQueue } from '../../shared/serial.ts';
import { workFolderPath } from '../settings/workFolders.ts';
import { isSticker } from './jobSettings.ts';

/** The folder of a nesting job's files, `processing/nesting/<uuid of its first part>` in the product's work folder. */

export function workFolderOf(productType: string): string {
  return workFolderPath(isSticker(productType) ? 'hotfolderSticker' : 'hotfolder');
}

/**
 * What pages name here is emptied and deleted with all that is in it. So only folders of known work folders are
 * answered, and only direct ones.
 */
export function runFolderPath(workFolder: string, processId: string): string {
  return folderIn(workFolder, join('processing', 'nesting'), processId);
}

export function queuedFolderPath(workFolder: string, uuid: string): string {
  return folderIn(workFolder, 'queued', uuid);
}

function folderIn(workFolder: string, place: string, name: string): string {
  const known = [workFolderPath('hotfolder'), workFolderPath('hotfolderSticker')].map((path) => resolve(path));
  if (typeof workFolder !== 'string' || !known.includes(resolve(workFolder))) throw new Error('Not a work folder');
  const parent = resolve(workFolder, place);
  const path = resolve(parent, String(name));
  const isPlain = typeof name === 'string' && /^[^\\/:*?"<>|\0]+$/.test(name) && dirname(path) === parent;
  if (!isPlain) throw new Error('The name of a part is not a plain one');
  return path;
}

const queue = new KeyedQueue();

/**
 * Where a new job has its files. An accepted sheet can take long to reach a share that doesn't answer, and needs its own
 * files until then: the job gets another folder.
 */
export function newRun(workFolder: string, uuid: string): { folder: string; uuid: string } {
  for (let number = 1; ; number += 1) {
    const name = number === 1 ? uuid : `${uuid}_${number}`;
    const folder = runFolderPath(workFolder, name);
    if (!queue.isBusy(folder) && !holdsAcceptedSheet(folder)) return { folder, uuid: name };
  }
}

/** Lies in the folder of an accepted sheet for as long as that folder exists. */
export const CONFIRMATION = 'confirmation.json';

export function holdsAcceptedSheet(folder: string): boolean {
  return existsSync(join(folder, CONFIRMATION));
}

/** Work on one run folder goes on one after another. */
export function withRunFolder<T>(folder: string, work: () => Promise<T>): Promise<T> {
  return queue.run(folder, work);
}
