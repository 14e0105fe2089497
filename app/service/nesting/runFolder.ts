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

/** Work on one run folder goes on one after another: a new job waits until the sheet before it is delivered. */
export function withRunFolder<T>(folder: string, work: () => Promise<T>): Promise<T> {
  return queue.run(folder, work);
}
