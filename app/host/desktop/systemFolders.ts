import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { applicationDataDir } from '../../service/base/runtime.ts';

let downloads: string | undefined;

/** Users move this folder to another drive, and desktops name it in their own language. */
export function downloadsDir(): string {
  downloads ??= chosenDownloadsDir() ?? join(homedir(), 'Downloads');
  return downloads;
}

function chosenDownloadsDir(): string | undefined {
  try {
    const folder =
      process.platform === 'win32' ? chosenInRegistry() : process.platform === 'linux' ? chosenByXdg() : undefined;
    return folder && existsSync(folder) ? folder : undefined;
  } catch {
    // Never chosen: the usual place holds.
    return undefined;
  }
}

export function chosenByXdg(): string | undefined {
  const chosen = readFileSync(join(applicationDataDir(process.env), 'user-dirs.dirs'), 'utf8');
  return /^XDG_DOWNLOAD_DIR="(.+)"$/m
    .exec(chosen)?.[1]
    ?.replace(/^\$HOME/, homedir())
    .replaceAll(/\\(.)/g, '$1');
}

function chosenInRegistry(): string | undefined {
  const key = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders';
  const value = '{374DE290-123F-4565-9164-39C4925E467B}';
  const answer = execFileSync('reg', ['query', key, '/v', value], { encoding: 'utf8', windowsHide: true });
  return /REG_(?:EXPAND_)?SZ\s+(.+)/
    .exec(answer)?.[1]
    ?.trim()
    .replace(/%(\w+)%/g, (whole, name: string) => process.env[name] ?? whole);
}
