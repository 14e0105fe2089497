import { readdir, readFile, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';

/**
 * Installing the shell page leaves entries in the system's menu that would start the browser without the
 * application. Removes those of this profile; another profile's belong to somebody else.
 */
export async function removeLauncherEntries(profileDir: string): Promise<void> {
  const { entries, icons } = launcherFolders();
  for (const path of await filesIn(entries)) {
    try {
      const entry = await readFile(path);
      if (!entry.includes(profileDir) && !entry.includes(profileDir, 0, 'utf16le')) continue;
      await rm(path);
      const icon = basename(path).replace(/\.desktop$/, '.png');
      for (const file of await filesIn(icons)) if (basename(file) === icon) await rm(file);
    } catch {
      // Another program has removed it meanwhile, or it belongs to another user.
    }
  }
}

function launcherFolders(): { entries: string[]; icons: string[] } {
  if (process.platform === 'win32') {
    const programs = join(process.env['APPDATA'] ?? '', 'Microsoft\\Windows\\Start Menu\\Programs');
    return { entries: ['Chrome Apps', 'Chromium Apps'].map((folder) => join(programs, folder)), icons: [] };
  }
  if (process.platform !== 'linux') return { entries: [], icons: [] };
  const data = process.env['XDG_DATA_HOME'] || join(homedir(), '.local/share');
  return {
    entries: [join(data, 'applications'), join(homedir(), '.gnome/apps')],
    icons: [16, 32, 48, 64, 128, 256, 512].map((size) => join(data, `icons/hicolor/${size}x${size}/apps`)),
  };
}

async function filesIn(folders: readonly string[]): Promise<string[]> {
  const found = await Promise.all(
    folders.map(async (folder) => (await readdir(folder).catch(() => [])).map((name) => join(folder, name))),
  );
  return found.flat().filter((path) => /[\\/]chrome-[^\\/]*\.(desktop|png)$|\.lnk$/.test(path));
}
