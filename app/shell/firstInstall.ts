import { closeSync, existsSync, mkdirSync, openSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Files that every earlier start has left behind. */
export const INSTALL_MARKER_FILES = ['qk_identity.json', 'moxtrel_qk.db'] as const;

/** Settings whose defaults for new installations differ from what a missing record means to existing ones. */
export const FRESH_INSTALL_SETTINGS = Object.freeze({
  customer_intake: Object.freeze({ type: 'customer_intake', outlineCopy: true, outlineSeparate: false }),
});

export interface FreshInstallResult {
  fresh: boolean;
  written: string[];
  skipped: string[];
  failed: string[];
}

export function isFreshInstall(userDataDir: string): boolean {
  if (!userDataDir) return false;
  if (INSTALL_MARKER_FILES.some((name) => existsSync(join(userDataDir, name)))) return false;
  try {
    return !readdirSync(join(userDataDir, 'settings')).some((name) => name.toLowerCase().endsWith('.json'));
  } catch (error) {
    // A settings folder that is there but cannot be read belongs to an existing installation.
    return (error as NodeJS.ErrnoException).code === 'ENOENT';
  }
}

/** Writes the settings of a new installation; an existing one, or a record that is there already, stays as it is. */
export function applyFreshInstallDefaults(
  userDataDir: string,
  { version = '', now }: { version?: string; now?: Date } = {},
): FreshInstallResult {
  const result: FreshInstallResult = { fresh: isFreshInstall(userDataDir), written: [], skipped: [], failed: [] };
  if (!result.fresh) return result;

  const at = (now instanceof Date && !Number.isNaN(now.getTime()) ? now : new Date()).toISOString();
  const folder = join(userDataDir, 'settings');
  for (const [key, defaults] of Object.entries(FRESH_INSTALL_SETTINGS)) {
    const record = { ...defaults, installDefaults: { version, at } };
    try {
      mkdirSync(folder, { recursive: true });
      writeNewFile(join(folder, `${key}.json`), JSON.stringify(record, null, 2));
      result.written.push(key);
    } catch (error) {
      const exists = (error as NodeJS.ErrnoException).code === 'EEXIST';
      result[exists ? 'skipped' : 'failed'].push(key);
    }
  }
  return result;
}

/** Fails when the file exists. On a full disk no part of it stays: it would count as a damaged record. */
function writeNewFile(path: string, text: string): void {
  const file = openSync(path, 'wx');
  try {
    writeFileSync(file, text);
  } catch (error) {
    rmSync(path);
    throw error;
  } finally {
    closeSync(file);
  }
}

/** One line for the log of the start, without file names or paths. */
export function formatFreshInstallLog({ fresh, written, skipped, failed }: FreshInstallResult): string {
  const parts = [`[install] fresh=${fresh}`, `written=${written.join(',') || '-'}`];
  if (skipped.length > 0) parts.push(`skipped=${skipped.join(',')}`);
  if (failed.length > 0) parts.push(`failed=${failed.join(',')}`);
  return parts.join(' ');
}
