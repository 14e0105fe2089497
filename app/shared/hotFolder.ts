import type { HotFolderSetting } from './settingsRecords.ts';

/** The folder that a record names, or nothing. Some older records have it as `path`. */
export function hotFolderOf(record: HotFolderSetting | null | undefined): string {
  return String(record?.hotFolderPath || record?.path || '').trim();
}
