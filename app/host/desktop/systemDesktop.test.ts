/*
 * Checks what the desktop asks of the system's programs by putting scripts in their place that
 * write down their arguments. A test first adds the programs it needs, since the search path holds
 * nothing else, then calls a newly created desktop and reads back what arrived. Adding a program
 * again replaces its answer and exit code, which is how failures are played. The test of the
 * registry export needs no program and runs on every system.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { Programs } from './Programs.ts';
import { StandInPrograms } from './standInPrograms.ts';
import { createSystemDesktop } from './systemDesktop.ts';
import { chosenByXdg, readExported } from './systemFolders.ts';

describe.skipIf(process.platform !== 'linux')('the desktop on Linux', () => {
  let programs: StandInPrograms;
  let folder: string;

  beforeEach(() => {
    programs = new StandInPrograms();
    // The space and the apostrophe in the name put the quoting of paths to the test.
    folder = mkdtempSync(join(tmpdir(), "moxtrel desk '"));
  });
  afterEach(() => {
    programs.remove();
    rmSync(folder, { recursive: true, force: true });
    vi.unstubAllEnvs();
  });
  const desktop = () => createSystemDesktop(new Programs(), () => {});

  it('opens files and says why it could not', async () => {
    programs.add('xdg-open');
    expect(await desktop().openPath(folder)).toBe('');
    expect(programs.argumentsOf('xdg-open')).toEqual([folder]);
    // The error comes from looking at the file, before any program is started.
    expect(await desktop().openPath(join(folder, 'gone.pdf'))).toContain('ENOENT');
    programs.add('xdg-open', '', 3);
    expect(await desktop().openPath(folder)).toContain('code 3');
  });

  it('opens web addresses only', async () => {
    programs.add('xdg-open');
    await desktop().openAddress('https://print.example/한글?a=1&b=2');
    expect(programs.argumentsOf('xdg-open')).toEqual(['https://print.example/%ED%95%9C%EA%B8%80?a=1&b=2']);
    for (const address of ['file:///etc/passwd', 'javascript:alert(1)', '--help', 'smb://host/share']) {
      await expect(desktop().openAddress(address)).rejects.toThrow('http');
    }
  });

  it('shows a file in its folder, whatever file manager there is', async () => {
    programs.add('gdbus');
    await desktop().showInFolder(join(folder, 'a.pdf'));
    // The list of addresses is the last argument but one, followed by an empty text. An apostrophe
    // left as it is would end the quoted address early.
    expect(programs.argumentsOf('gdbus').at(-2)).toMatch(/^\['file:\/\/[^']+%27[^']*\/a\.pdf'\]$/);
    // A failing gdbus leads to the second way: the folder itself is opened, without a selection.
    programs.add('gdbus', '', 1);
    programs.add('xdg-open');
    await desktop().showInFolder(join(folder, 'a.pdf'));
    expect(programs.argumentsOf('xdg-open')).toEqual([folder]);
  });

  it('tells when a notice was clicked', async () => {
    expect(desktop().noticesSupported).toBe(false);
    programs.add('notify-send', 'default\n');
    // The property is set when a desktop is created, so it takes a new one to notice the added
    // program.
    expect(desktop().noticesSupported).toBe(true);
    // Nothing but the click resolves this promise; without one the test runs into its time limit.
    await new Promise<void>((onClick) => desktop().notify({ title: 'Done', body: '<b> & 3 files', onClick }));
    expect(programs.argumentsOf('notify-send').slice(-3)).toEqual(['--', 'Done', '&lt;b&gt; &amp; 3 files']);
  });

  it('finds the downloads folder under its own name', () => {
    mkdirSync(join(folder, '다운로드'));
    vi.stubEnv('XDG_CONFIG_HOME', folder);
    vi.stubEnv('HOME', folder);
    writeFileSync(
      join(folder, 'user-dirs.dirs'),
      '# a comment\nXDG_DESKTOP_DIR="$HOME/바탕화면"\nXDG_DOWNLOAD_DIR="$HOME/다운로드"\n',
    );
    expect(chosenByXdg('downloads')).toBe(join(folder, '다운로드'));
  });
});

it('finds a folder with a Korean name in what the registry of Windows exports', () => {
  vi.stubEnv('USERPROFILE', 'C:\\Users\\김 사장');
  // The 17 characters make 34 bytes. They are split after 20, with a backslash at the end of the
  // line, so that the joining of continued lines is tested too.
  const bytes = [...Buffer.from('%USERPROFILE%\\문서\0', 'utf16le')].map((byte) => byte.toString(16).padStart(2, '0'));
  const exported = [
    'Windows Registry Editor Version 5.00',
    '',
    `"Personal"=hex(2):${bytes.slice(0, 20).join(',')},\\`,
    `  ${bytes.slice(20).join(',')}`,
    '"{374DE290-123F-4565-9164-39C4925E467B}"="D:\\\\받은 파일"',
  ].join('\r\n');
  expect(readExported(exported, 'Personal')).toBe('C:\\Users\\김 사장\\문서');
  expect(readExported(exported, '{374DE290-123F-4565-9164-39C4925E467B}')).toBe('D:\\받은 파일');
  expect(readExported(exported, 'Desktop')).toBeUndefined();
});
