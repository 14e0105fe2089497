import { chmod, mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { systemFolder } from '../../desktop/systemFolders.ts';

/**
 * To the browser the shell page is an installed app, and it would put it into the system's menu and onto the desktop,
 * from where it would start without the application.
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

/** Others can only be removed afterwards; those of other profiles belong to somebody else. */
export async function removeShortcuts(profileDir: string): Promise<void> {
  const isOurs = process.platform === 'win32' ? isLinkOf(profileDir) : isEntryOf(profileDir);
  for (const folder of await shortcutFolders()) {
    const names = await readdir(folder).catch(() => []);
    for (const path of names.filter((name) => /\.(lnk|desktop)$/.test(name)).map((name) => join(folder, name))) {
      const content = await readFile(path).catch(() => Buffer.of()); // A link that leads nowhere.
      if (isOurs(content)) await rm(path, { force: true });
    }
  }
}

/** Compares bytes: texts of two-byte letters are looked for at even places only, and links have them anywhere. */
function isLinkOf(profileDir: string): (link: Buffer) => boolean {
  const ours = Buffer.from(profileDir, 'utf16le');
  return (link) => link.includes(ours);
}

/** In the command of such an entry `%` stands twice, and other signs may have backslashes before them. */
function isEntryOf(profileDir: string): (entry: Buffer) => boolean {
  const withoutBackslashes = (text: string) => text.replaceAll('\\', '');
  const ours = withoutBackslashes(profileDir);
  return (entry) => withoutBackslashes(entry.toString()).replaceAll('%%', '%').includes(ours);
}

async function shortcutFolders(): Promise<string[]> {
  if (process.platform === 'darwin') return [];
  if (process.platform !== 'win32') return [systemFolder('desktop')];
  const programs = join(process.env['APPDATA'] ?? '', 'Microsoft/Windows/Start Menu/Programs');
  // Browsers have a folder there for apps, whose name depends on their language.
  const entries = await readdir(programs, { withFileTypes: true }).catch(() => []);
  const folders = entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(programs, name));
  return [systemFolder('desktop'), programs, ...folders];
}
