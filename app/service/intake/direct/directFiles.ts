import { realpath, stat } from 'node:fs/promises';
import { basename, extname, resolve } from 'node:path';
import { comparable, isInsideDir } from '../../../node/paths.ts';
import { DIRECT_EXTS, DIRECT_MAX_FILE_BYTES } from '../../../shared/intake/directIntake.ts';

/** A file of the user's that may be put in by hand. */
export interface DirectFile {
  path: string;
  /** Where it is once all links are followed. */
  realPath: string;
  name: string;
  /** In lower case, with its dot. */
  ext: string;
  size: number;
  mtimeMs: number;
}

export type DirectFileRefusal =
  'invalid' | 'missing' | 'folder' | 'not_file' | 'format' | 'too_large' | 'managed_folder';

export interface DirectFileCheck {
  /** In the order given, each file once. */
  accepted: DirectFile[];
  rejected: Partial<Record<DirectFileRefusal, number>>;
  /** There was nothing else. */
  foldersOnly: boolean;
}

/**
 * Which files may be put in. None in a managed folder, however it is reached: there the application moves and deletes by
 * itself, and a file of the user's is only ever read.
 */
export async function checkDirectFiles(
  paths: unknown,
  managed: readonly string[] = [],
  maxBytes = DIRECT_MAX_FILE_BYTES,
): Promise<DirectFileCheck> {
  const given: readonly unknown[] = Array.isArray(paths) ? paths : [];
  const folders = await withRealPaths(managed);
  const accepted = new Map<string, DirectFile>();
  const rejected: DirectFileCheck['rejected'] = {};
  for (const path of given) {
    const file = await checkFile(path, folders, maxBytes);
    if (typeof file === 'string') rejected[file] = (rejected[file] ?? 0) + 1;
    else if (!accepted.has(comparable(file.realPath))) accepted.set(comparable(file.realPath), file);
  }
  return {
    accepted: [...accepted.values()],
    rejected,
    foldersOnly: given.length > 0 && rejected.folder === given.length,
  };
}

async function checkFile(
  given: unknown,
  managed: readonly string[],
  maxBytes: number,
): Promise<DirectFile | DirectFileRefusal> {
  if (typeof given !== 'string' || !given.trim() || given.includes('\0')) return 'invalid';
  const path = resolve(given);
  // A link counts as what it leads to; a broken one is there, and yet there is nothing.
  const status = await stat(path).catch(() => null);
  if (!status) return 'missing';
  if (status.isDirectory()) return 'folder';
  if (!status.isFile()) return 'not_file';
  const ext = extname(path).toLowerCase();
  if (!DIRECT_EXTS.includes(ext)) return 'format';
  if (status.size > maxBytes) return 'too_large';
  const realPath = await realPathOf(path);
  if (managed.some((folder) => isInsideDir(path, folder) || isInsideDir(realPath, folder))) return 'managed_folder';
  return { path, realPath, name: basename(path), ext, size: status.size, mtimeMs: status.mtimeMs };
}

async function withRealPaths(folders: readonly string[]): Promise<string[]> {
  const given = folders.map((folder) => folder.trim()).filter(Boolean);
  return [...given, ...(await Promise.all(given.map(realPathOf)))];
}

function realPathOf(path: string): Promise<string> {
  return realpath(path).catch(() => resolve(path));
}
