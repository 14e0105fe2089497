import type { HotFolderSetting } from './settingsRecords.ts';

/** The folder that a record names, or nothing. Some older records have it as `path`. */
export function hotFolderOf(record: HotFolderSetting | null | undefined): string {
  return String(record?.hotFolderPath || record?.path || '').trim();
}

/** Names of files that other programs are still writing or keep for themselves: they stay in a hot folder. */
const NOT_FOR_US = /^(\.|~\$|thumbs\.db$|desktop\.ini$)|\.(part|tmp|partial|crdownload|download)$/i;

export function isLeftAlone(name: string): boolean {
  return NOT_FOR_US.test(name);
}

/** What a part is called that we put into a hot folder ourselves: it has to be taken out again, whatever its name was. */
export function nameInHotFolder(name: string): string {
  return isLeftAlone(name) ? name.replace(/^./, '_') : name;
}
