import { rmdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { comparable, isInsideDir } from '../../../node/paths.ts';

/** From a folder up to the root, which stays. The system refuses to remove what is not empty, and links. */
export async function removeEmptyFolders(folder: string, root: string): Promise<void> {
  for (let each = folder; isInsideDir(each, root) && comparable(each) !== comparable(root); each = dirname(each)) {
    try {
      await rmdir(each);
    } catch {
      return;
    }
  }
}
