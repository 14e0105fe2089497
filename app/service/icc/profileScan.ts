import { mkdir, readdir, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { isMissing } from '../../node/fileFaults.ts';
import { readText, readWhenFree, replaceFile } from '../../node/files.ts';
import { runtime } from '../../node/runtime.ts';
import { messageOf } from '../../shared/errors.ts';
import { createLogger } from '../base/ServiceLogger.ts';
import { type IccProfile, isCmykOutput, parseIccProfile, sha256Hex } from './iccProfile.ts';

type Source = 'user' | 'adobe' | 'system';

export interface IccProfileEntry extends IccProfile {
  path: string;
  sha256: string;
  source: Source;
}

export interface IccCache {
  /** ISO time. */
  scannedAt: string;
  profiles: IccProfileEntry[];
}

/** Where the same profile or description is found twice, the earlier source counts. */
export const SOURCES: readonly Source[] = ['user', 'adobe', 'system'];

const DEEPEST_FOLDER = 8;
const LARGEST_FILE = 64 * 1024 * 1024;

const log = createLogger('IccProfiles');
let scanning: Promise<IccCache> | null = null;

export function userProfileDir(): string {
  return join(runtime().userDataDir, 'profiles');
}

export function cacheFilePath(): string {
  return join(runtime().userDataDir, 'icc_profiles.json');
}

/** Reads every profile of this computer. Who asks while a scan runs gets its result. */
export function scanIccProfiles(): Promise<IccCache> {
  scanning ??= scan().finally(() => {
    scanning = null;
  });
  return scanning;
}

/** The profiles of the last scan. */
export async function loadIccCache(): Promise<IccCache> {
  if (scanning) return scanning;
  try {
    const cache = JSON.parse((await readText(cacheFilePath())) ?? 'null') as IccCache | null;
    if (Array.isArray(cache?.profiles)) return cache;
  } catch (error) {
    log.warn(`The list of profiles could not be read: ${messageOf(error)}`);
  }
  return scanIccProfiles();
}

/** The first start finds the profiles; later ones keep the list until somebody asks for a new one. */
export async function initIccProfiles(): Promise<void> {
  // The scan says so when the folder cannot be made.
  await mkdir(userProfileDir(), { recursive: true }).catch(() => {});
  const isKnown = await stat(cacheFilePath()).catch(() => null);
  if (!isKnown) await scanIccProfiles();
}

async function scan(): Promise<IccCache> {
  await mkdir(userProfileDir(), { recursive: true }).catch((error) => log.warn(messageOf(error)));
  const found = new Map<string, IccProfileEntry>();
  for (const { source, folder } of scanRoots()) {
    const files = (await profileFiles(folder)).sort((a, b) => a.localeCompare(b));
    let skipped = 0;
    for (const path of files) {
      try {
        const profile = await readProfile(path);
        if (profile && !found.has(profile.sha256)) found.set(profile.sha256, { ...profile, path, source });
      } catch (error) {
        skipped += 1;
        log.warn(`Skipped ${path}: ${messageOf(error)}`);
      }
    }
    if (files.length > 0)
      log.log(`${source}: ${files.length} files, ${skipped} skipped, ${found.size} profiles so far`);
  }
  const profiles = [...found.values()].sort(
    (a, b) => a.description.localeCompare(b.description) || SOURCES.indexOf(a.source) - SOURCES.indexOf(b.source),
  );
  const cache = { scannedAt: new Date().toISOString(), profiles };
  await replaceFile(cacheFilePath(), JSON.stringify(cache, null, 2));
  return cache;
}

/** Null for a profile of another kind. */
async function readProfile(path: string): Promise<(IccProfile & { sha256: string }) | null> {
  if ((await stat(path)).size > LARGEST_FILE) throw new Error('too large');
  const content = await readWhenFree(path);
  const profile = parseIccProfile(content);
  if (!profile) throw new Error('no colour profile');
  if (!isCmykOutput(profile)) return null;
  if (!profile.description) throw new Error('no description');
  return { ...profile, sha256: sha256Hex(content) };
}

function scanRoots(): { source: Source; folder: string }[] {
  const roots: { source: Source; folder: string }[] = [{ source: 'user', folder: userProfileDir() }];
  if (process.platform !== 'win32') return roots;
  const { env } = process;
  const common = [
    env['CommonProgramFiles(x86)'] || 'C:\\Program Files (x86)\\Common Files',
    env['CommonProgramW6432'] || env['CommonProgramFiles'] || 'C:\\Program Files\\Common Files',
  ].map((folder) => resolve(folder, 'Adobe/Color/Profiles'));
  for (const folder of new Set(common)) roots.push({ source: 'adobe', folder });
  roots.push({ source: 'system', folder: join(env['SystemRoot'] || 'C:\\Windows', 'System32/spool/drivers/color') });
  return roots;
}

async function profileFiles(folder: string, depth = 0): Promise<string[]> {
  const files: string[] = [];
  for (const entry of await entriesOf(folder)) {
    const path = join(folder, entry.name);
    if (entry.isFile() && /\.ic[cm]$/i.test(entry.name)) files.push(path);
    else if (entry.isDirectory() && depth < DEEPEST_FOLDER) files.push(...(await profileFiles(path, depth + 1)));
  }
  return files;
}

async function entriesOf(folder: string) {
  try {
    return await readdir(folder, { withFileTypes: true });
  } catch (error) {
    if (!isMissing(error)) log.warn(`Folder of profiles: ${messageOf(error)}`);
    return [];
  }
}
