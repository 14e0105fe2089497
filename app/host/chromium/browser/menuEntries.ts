import { chmod, mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';

/**
 * To the browser the shell page is an installed app, and it would enter it in the system's menu, from where it
 * would start without the application.
 */

/** The browser's environment, in which the programs that make menu entries on Linux do nothing. */
export async function environmentWithoutMenuEntries(profileDir: string): Promise<NodeJS.ProcessEnv> {
  if (process.platform !== 'linux') return process.env;
  const folder = join(profileDir, 'no-menu-entries');
  await mkdir(folder, { recursive: true });
  // The last one opens what a page links to. Only the application decides on that.
  for (const name of ['xdg-desktop-menu', 'xdg-icon-resource', 'update-desktop-database', 'xdg-open']) {
    await writeFile(join(folder, name), '#!/bin/sh\n');
    await chmod(join(folder, name), 0o755);
  }
  return { ...process.env, PATH: `${folder}${delimiter}${process.env['PATH'] ?? ''}` };
}

/** On Windows the entry can only be removed afterwards; those of other profiles belong to somebody else. */
export async function removeMenuEntries(profileDir: string): Promise<void> {
  if (process.platform !== 'win32') return;
  const programs = join(process.env['APPDATA'] ?? '', 'Microsoft\\Windows\\Start Menu\\Programs');
  for (const folder of ['.', 'Chrome Apps', 'Chromium Apps'].map((name) => join(programs, name))) {
    const names = await readdir(folder).catch(() => []);
    for (const entry of names.filter((name) => name.endsWith('.lnk')).map((name) => join(folder, name))) {
      const content = await readFile(entry);
      if (content.includes(profileDir, 0, 'utf16le')) await rm(entry, { force: true });
    }
  }
}
