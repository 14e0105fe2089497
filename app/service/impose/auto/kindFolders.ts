import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { type FolderEntry, readFolder } from '../../../node/files.ts';
import { type AutoFolder, autoFolderNameFor, isAutoFolder } from '../../../shared/impose/autoLink.ts';

/** The folders of a kind below the watched one, by their names in any language. */
export async function kindDirs(
  root: string,
  kind: AutoFolder,
  { lang = 'ko', create = false }: { lang?: string; create?: boolean } = {},
): Promise<string[]> {
  const folders = foldersOfKind(root, await readFolder(root).catch(() => []), kind);
  return folders.length > 0 || !create ? folders : [await makeKindFolder(root, kind, lang)];
}

export function foldersOfKind(root: string, entries: readonly FolderEntry[], kind: AutoFolder): string[] {
  return entries
    .filter((entry) => entry.isDirectory() && isAutoFolder(kind, entry.name))
    .map(({ name }) => join(root, name));
}

export async function makeKindFolder(root: string, kind: AutoFolder, lang: string): Promise<string> {
  const folder = join(root, autoFolderNameFor(kind, lang));
  await mkdir(folder, { recursive: true });
  return folder;
}
