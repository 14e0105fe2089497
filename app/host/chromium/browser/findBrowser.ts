import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { FacilityUnavailable } from '../../index.ts';

const PROGRAMS = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome'];

/** The installed Chromium or Chrome; the environment variable QK_BROWSER names another one. */
export function findBrowser(env: NodeJS.ProcessEnv = process.env): string {
  const chosen = env['QK_BROWSER'];
  if (chosen) {
    if (existsSync(chosen)) return chosen;
    throw new FacilityUnavailable('The window', `QK_BROWSER names ${chosen}, which does not exist`);
  }
  const found = candidates(env).find((path) => existsSync(path));
  if (!found) throw new FacilityUnavailable('The window', 'install Chromium or Chrome, or name it in QK_BROWSER');
  return found;
}

function candidates(env: NodeJS.ProcessEnv): string[] {
  if (process.platform === 'darwin') {
    return ['Google Chrome', 'Chromium'].map((name) => `/Applications/${name}.app/Contents/MacOS/${name}`);
  }
  if (process.platform === 'win32') {
    return ['ProgramFiles', 'ProgramFiles(x86)', 'LOCALAPPDATA'].flatMap((folder) =>
      ['Google\\Chrome', 'Chromium'].map((name) => join(env[folder] ?? '', name, 'Application', 'chrome.exe')),
    );
  }
  return (env['PATH'] ?? '').split(delimiter).flatMap((folder) => PROGRAMS.map((name) => join(folder, name)));
}
