import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { readFolder } from '../../../node/files.ts';
import { readRecord, writeRecord } from '../../../node/recordFile.ts';
import { removeEmptyFolders } from './removeEmptyFolders.ts';

/** What lies in one day's folder of the keeping: only listed files are ever deleted. */
export interface RetentionManifest {
  schema: 1;
  root: string;
  /** The day's folder, 'YYYY-MM-DD'. */
  date: string;
  entries: RetentionManifestEntry[];
}

export interface RetentionManifestEntry {
  id: string;
  /** Where it lies in the day's folder, and where it came from. */
  file: string;
  original: string;
  size: number;
  /** ISO time. */
  at: string;
  /** The last day; null for a file that is to be deleted as soon as all records know where it is. */
  keepUntil: string | null;
  expiresAt: number;
  pendingDiscard?: true;
  /** The last day of such a file, should nobody delete it before. */
  holdUntil?: string;
}

const MANIFEST_NAME = '_qk_manifest.json';

export async function readManifest(root: string, date: string): Promise<RetentionManifest> {
  const manifest = await readRecord(join(root, date, MANIFEST_NAME), isManifest);
  return manifest ?? { schema: 1, root, date, entries: [] };
}

/** An empty one goes, and with it the folder of its day. */
export async function writeManifest(manifest: RetentionManifest): Promise<void> {
  const { root, date, entries } = manifest;
  const path = join(root, date, MANIFEST_NAME);
  if (entries.length > 0) return void (await writeRecord(path, manifest));
  await rm(path, { force: true });
  await removeEmptyFolders(join(root, date), root);
}

/** The days that have a folder, the oldest first. Links are none. */
export async function daysOf(root: string): Promise<string[]> {
  const entries = await readFolder(root).catch(() => []);
  return entries
    .filter((entry) => entry.isDirectory() && /^\d{4}-\d\d-\d\d$/.test(entry.name))
    .map(({ name }) => name)
    .sort();
}

function isManifest(value: unknown): value is RetentionManifest {
  return Array.isArray((value as Partial<RetentionManifest> | null)?.entries);
}
