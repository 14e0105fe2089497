import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { programOfWindows } from '../../node/paths.ts';
import { applicationDataDir } from '../../node/runtime.ts';

/** How a folder is called in the home folder, in the desktop's list and in the registry of Windows. */
const FOLDERS = {
  desktop: { usual: 'Desktop', xdg: 'XDG_DESKTOP_DIR', registry: 'Desktop' },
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

/** Only what it exports is Unicode: what it prints stands in the letters of an old code page, which know no other language. */
function chosenInRegistry(name: SystemFolder): string | undefined {
  const key = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders';
  const file = join(tmpdir(), `moxtrel-folders-${process.pid}.reg`);
  try {
    execFileSync(programOfWindows('System32/reg.exe'), ['export', key, file, '/y'], {
      stdio: 'ignore',
      windowsHide: true,
    });
    return readExported(readFileSync(file, 'utf16le'), FOLDERS[name].registry);
  } finally {
    rmSync(file, { force: true });
  }
}

/** A text of the registry, which stands in the export as it is or as its bytes, with the variables in it filled in. */
export function readExported(exported: string, name: string): string | undefined {
  const lines = exported.replaceAll(/\\\r?\n\s*/g, '').split(/\r?\n/);
  const value = lines.find((line) => line.startsWith(`"${name}"=`))?.slice(name.length + 3);
  const bytes = /^hex\(2\):(.*)/.exec(value ?? '')?.[1];
  const text = bytes
    ? Buffer.from(bytes.replaceAll(',', ''), 'hex').toString('utf16le').replace(/\0.*/, '')
    : /^"(.*)"$/.exec(value ?? '')?.[1]?.replaceAll(/\\(.)/g, '$1');
  return text?.replace(/%([^%]+)%/g, (whole, variable: string) => process.env[variable] ?? whole);
}
