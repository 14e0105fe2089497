import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { applicationDataDir } from '../../service/base/runtime.ts';

/** How a folder is called in the home folder, in the desktop's list and in the registry of Windows. */
const FOLDERS = {
  downloads: { usual: 'Downloads', xdg: 'XDG_DOWNLOAD_DIR', registry: '{374DE290-123F-4565-9164-39C4925E467B}' },
  documents: { usual: 'Documents', xdg: 'XDG_DOCUMENTS_DIR', registry: 'Personal' },
} as const;

type SystemFolder = keyof typeof FOLDERS;

const known = new Map<SystemFolder, string>();

/** Users move these folders to another drive, and desktops name them in their own language. */
export function systemFolder(name: SystemFolder): string {
  const folder = known.get(name) ?? chosenFolder(name) ?? join(homedir(), FOLDERS[name].usual);
  known.set(name, folder);
  return folder;
}

function chosenFolder(name: SystemFolder): string | undefined {
  try {
    const { platform } = process;
    const folder = platform === 'win32' ? chosenInRegistry(name) : platform === 'linux' ? chosenByXdg(name) : undefined;
    return folder && existsSync(folder) ? folder : undefined;
  } catch {
    // Never chosen: the usual place holds.
    return undefined;
  }
}

export function chosenByXdg(name: SystemFolder): string | undefined {
  const chosen = readFileSync(join(applicationDataDir(process.env), 'user-dirs.dirs'), 'utf8');
  return new RegExp(`^${FOLDERS[name].xdg}="(.+)"$`, 'm')
    .exec(chosen)?.[1]
    ?.replace(/^\$HOME/, homedir())
    .replaceAll(/\\(.)/g, '$1');
}

function chosenInRegistry(name: SystemFolder): string | undefined {
  const key = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders';
  const query = ['query', key, '/v', FOLDERS[name].registry];
  const answer = execFileSync('reg', query, { encoding: 'utf8', windowsHide: true });
  return /REG_(?:EXPAND_)?SZ\s+(.+)/
    .exec(answer)?.[1]
    ?.trim()
    .replace(/%(\w+)%/g, (whole, name: string) => process.env[name] ?? whole);
}
