import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFile } from '../../../node/files.ts';

/**
 * To the browser the shell page is an installed app, and the window's own menu offers to uninstall it. At its next
 * start the browser would clean up after that first, which never ends while it has no window, and ours would never
 * open. Without the cleaning the shell page is just installed again.
 */
export async function skipCleaningAfterUninstall(profileDir: string): Promise<void> {
  const file = join(profileDir, 'Default', 'Preferences');
  const preferences = await readFile(file, 'utf8').catch(() => ''); // There are none before the first start.
  const mended = preferences.replace('"should_garbage_collect":true', '"should_garbage_collect":false');
  if (mended !== preferences) await replaceFile(file, mended);
}
