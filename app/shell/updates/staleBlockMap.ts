import { rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { mappedBytes, readBlockMap } from './blockMap.ts';
import { INSTALLER_BLOCK_MAP } from './InstallerDownload.ts';

/** The sizes that did not fit together. */
export interface StaleBlockMap {
  readonly mapped: number;
  readonly installer: number;
}

/**
 * Removes the list of blocks when it describes another installer than the one beside it: with it the next
 * download would be put together from wrong blocks and then be fetched a second time. Answers what it removed.
 */
export async function removeStaleBlockMap(cacheFolder: string): Promise<StaleBlockMap | null> {
  const path = join(cacheFolder, INSTALLER_BLOCK_MAP);
  const mapped = mappedBytes(await readBlockMap(path));
  const installer = await stat(join(cacheFolder, 'installer.exe')).then(
    ({ size }) => size,
    () => -1,
  );
  if (mapped === installer) return null;
  await rm(path);
  return { mapped, installer };
}
