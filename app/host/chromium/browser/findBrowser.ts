import { existsSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { basename, delimiter, join } from 'node:path';
import { FacilityUnavailable } from '../../index.ts';

const PROGRAMS = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome'];

/** Those of Windows. */
const INSTALLED = [
  'Google/Chrome/Application/chrome.exe',
  'Chromium/Application/chrome.exe',
  // Every Windows has it. It is built from the same sources; nobody has tried it with the application yet.
  'Microsoft/Edge/Application/msedge.exe',
];

/** The installed Chromium or Chrome; the environment variable QK_BROWSER names another one. */
export function findBrowser(env: NodeJS.ProcessEnv = process.env): string {
  const chosen = env['QK_BROWSER'];
  if (chosen) {
    if (existsSync(chosen)) return chosen;
    throw new FacilityUnavailable('The window', `QK_BROWSER names ${chosen}, which does not exist`);
  }
  const installed = candidates(env).filter((path) => existsSync(path) && statSync(path).isFile());
  const found = installed.find((path) => !isSnap(path));
  if (found) return found;
  const wanted =
    installed.length > 0 ? 'Chrome (a browser from the Snap Store may not use our folders)' : 'Chromium or Chrome';
  throw new FacilityUnavailable('The window', `install ${wanted}, or name it in QK_BROWSER`);
}

/** Ubuntu's Chromium. The system keeps it away from hidden folders, where its profile and what it is sent lie. */
function isSnap(path: string): boolean {
  if (process.platform !== 'linux') return false;
  const program = realpathSync(path);
  // The package of that name is a short script that leads there.
  const isScript = statSync(program).size < 100_000;
  return basename(program) === 'snap' || (isScript && readFileSync(program, 'utf8').includes('/snap/bin/'));
}

function candidates(env: NodeJS.ProcessEnv): string[] {
  if (process.platform === 'darwin') {
    return ['Google Chrome', 'Chromium'].map((name) => `/Applications/${name}.app/Contents/MacOS/${name}`);
  }
  if (process.platform === 'win32') {
    const folders = ['ProgramFiles', 'ProgramFiles(x86)', 'LOCALAPPDATA'].flatMap((name) => env[name] ?? []);
    return INSTALLED.flatMap((program) => folders.map((folder) => join(folder, program)));
  }
  return (env['PATH'] ?? '').split(delimiter).flatMap((folder) => PROGRAMS.map((name) => join(folder, name)));
}
