import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { runtime } from '../../node/runtime.ts';

/** The settings key of each hot-folder kind, and the kind's folder in the user data folder. */
export const workFolders = {
  hotfolder: 'hotfolder',
  'hotfolder-sticker': 'hotfolderSticker',
  'hotfolder-sticker-sheet': 'hotfolderStickerSheet',
  'hotfolder-sheet': 'hotfolderSheet',
  'hotfolder-jig': 'hotfolderJig',
} as const;

export type HotFolderKey = keyof typeof workFolders;
export type WorkFolder = (typeof workFolders)[HotFolderKey];

export const workSubFolders = ['queued', 'processing', 'staging', 'output', 'bins', 'logs'] as const;

export function isHotFolderKey(key: string): key is HotFolderKey {
  return Object.hasOwn(workFolders, key);
}

export function workFolderPath(folder: WorkFolder): string {
  return join(runtime().userDataDir, folder);
}

/** Makes what is missing and leaves everything else as it is. */
export async function makeWorkFolder(folder: WorkFolder): Promise<void> {
  for (const subFolder of workSubFolders) await mkdir(join(workFolderPath(folder), subFolder), { recursive: true });
}

export interface HotFolderCheck {
  valid: boolean;
  missing: string[];
}

/** Which folders of a hot folder are gone: the user's own, named `inbox` in the answer, and those of the work folder. */
export function checkHotFolder(dropFolder: string, folder: WorkFolder, inbox: string): HotFolderCheck {
  const missing = workSubFolders.filter((name) => !existsSync(join(workFolderPath(folder), name)));
  const all = existsSync(dropFolder) ? missing : [inbox, ...missing];
  return { valid: all.length === 0, missing: all };
}
