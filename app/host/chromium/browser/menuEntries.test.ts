import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { removeShortcuts } from './menuEntries.ts';

test.runIf(process.platform === 'linux')('removes only its own icon from the desktop', async () => {
  const home = mkdtempSync(join(tmpdir(), 'moxtrel-desktop-'));
  vi.stubEnv('HOME', home);
  vi.stubEnv('XDG_CONFIG_HOME', home);
  mkdirSync(join(home, 'Desktop'));
  // As the browser writes them.
  const [ours, other] = ["/home/홍길동 #1 50%% & Co's \\\\$/browser", '/home/other/browser'].map((profile, at) => {
    const entry = join(home, 'Desktop', `${at}.desktop`);
    writeFileSync(entry, `[Desktop Entry]\nExec=/usr/bin/chromium "--user-data-dir=${profile}" --app-id=a\n`);
    return entry;
  });
  await removeShortcuts("/home/홍길동 #1 50% & Co's $/browser");
  expect([ours, other].map((entry) => existsSync(entry!))).toEqual([false, true]);
  rmSync(home, { recursive: true });
  vi.unstubAllEnvs();
});

test.runIf(process.platform === 'win32')('removes only its own links from the start menu', async () => {
  const appData = mkdtempSync(join(tmpdir(), 'moxtrel-menu-'));
  vi.stubEnv('APPDATA', appData);
  const linkTo = (profile: string, path: string, bytesBefore: number) => {
    const link = join(appData, 'Microsoft/Windows/Start Menu/Programs', path);
    const text = Buffer.from(`--user-data-dir="${profile}" --app-id=a`, 'utf16le');
    mkdirSync(dirname(link), { recursive: true });
    writeFileSync(link, Buffer.concat([Buffer.alloc(bytesBefore), text]));
    return link;
  };
  const ours = [
    linkTo('C:\\사용자\\browser', 'Chrome 앱/even.lnk', 76),
    linkTo('C:\\사용자\\browser', 'Chrome アプリ/odd.lnk', 77),
    linkTo('C:\\사용자\\browser', 'top.lnk', 76),
  ];
  const other = linkTo('C:\\other', 'Chrome 앱/other.lnk', 76);
  await removeShortcuts('C:\\사용자\\browser');
  expect([...ours, other].map((link) => existsSync(link))).toEqual([false, false, false, true]);
  rmSync(appData, { recursive: true });
  vi.unstubAllEnvs();
});
