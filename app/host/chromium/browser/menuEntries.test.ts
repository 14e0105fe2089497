import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { removeShortcuts } from './menuEntries.ts';

test.runIf(process.platform === 'win32')('removes only its own links from the start menu', async () => {
  const appData = mkdtempSync(join(tmpdir(), 'moxtrel-menu-'));
  vi.stubEnv('APPDATA', appData);
  const menu = join(appData, 'Microsoft/Windows/Start Menu/Programs/Chrome Apps');
  mkdirSync(menu, { recursive: true });
  const linkTo = (profile: string, name: string, bytesBefore: number) => {
    const text = Buffer.from(`--user-data-dir="${profile}" --app-id=a`, 'utf16le');
    writeFileSync(join(menu, name), Buffer.concat([Buffer.alloc(bytesBefore), text]));
    return join(menu, name);
  };
  const ours = [linkTo('C:\\사용자\\browser', 'even.lnk', 76), linkTo('C:\\사용자\\browser', 'odd.lnk', 77)];
  const other = linkTo('C:\\other', 'other.lnk', 76);
  await removeShortcuts('C:\\사용자\\browser');
  expect([...ours, other].map((link) => existsSync(link))).toEqual([false, false, true]);
  rmSync(appData, { recursive: true });
  vi.unstubAllEnvs();
});
