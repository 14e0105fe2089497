import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { type FolderEntry, readFolder } from '../../../node/files.ts';
import { getCurrentLanguage } from '../../../shared/i18n/i18n.ts';
import { isSubfolder, type SubfolderKind, subdirNameFor } from '../../../shared/intake/originals.ts';

export interface CustomerSubdir {
  dir: string;
  name: string;
}

/** Those of a customer's folder into which received files are put aside. */
export function subdirsAside(entries: readonly FolderEntry[]): FolderEntry[] {
  return entries.filter(
    (entry) => entry.isDirectory() && (isSubfolder('originals', entry.name) || isSubfolder('problem', entry.name)),
  );
}

/** The subfolder of a customer's folder, in whichever language it was named; null when there is none. */
export async function findCustomerSubdir(targetDir: string, kind: SubfolderKind): Promise<CustomerSubdir | null> {
  const entries = await readFolder(targetDir).catch(() => []);
  const found = entries.find((entry) => entry.isDirectory() && isSubfolder(kind, entry.name));
  return found ? { dir: join(targetDir, found.name), name: found.name } : null;
}

/** The same, made when it is missing. */
export async function takeCustomerSubdir(
  targetDir: string,
  kind: SubfolderKind,
): Promise<CustomerSubdir & { created: boolean }> {
  const found = await findCustomerSubdir(targetDir, kind);
  if (found) return { ...found, created: false };
  const name = subdirNameFor(kind, getCurrentLanguage());
  const dir = join(targetDir, name);
  await mkdir(dir);
  return { dir, name, created: true };
}
