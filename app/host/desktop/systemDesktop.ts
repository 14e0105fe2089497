/*
 * Carries out the application's wishes with the programs that each system brings along, chosen by
 * platform at the time of the call. Nearly all of them are started through the `Programs` object
 * handed in. Failures take different ways: `openPath` answers them as text, `showInFolder` and
 * `openAddress` reject, and a notice that fails is only logged. The home folder and the support
 * for notices are settled on creation, the other folders and the locale when they are read.
 */
import { execFileSync } from 'node:child_process';
import { stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { programOfWindows } from '../../node/paths.ts';
import { isWebAddress } from '../../shared/address.ts';
import { messageOf } from '../../shared/errors.ts';
import type { Desktop } from '../index.ts';
import { noticesSupported, showNotice } from './notices.ts';
import type { Programs } from './Programs.ts';
import { systemFolder } from './systemFolders.ts';

export function createSystemDesktop(programs: Programs, log: (message: string) => void): Desktop {
  return {
    homeDir: homedir(),
    // A getter, so that the search for the folder waits until somebody asks; `systemFolder` keeps
    // the result for later readings.
    get downloadsDir() {
      return systemFolder('downloads');
    },
    get documentsDir() {
      return systemFolder('documents');
    },
    get locale() {
      return systemLocale(); // It takes longer than all else here.
    },

    async openPath(path) {
      try {
        const target = resolve(path);
        // A missing file has to be found out here: Explorer's exit code is ignored, so on Windows
        // it would otherwise pass for opened.
        await stat(target);
        // The command line is passed on as it stands, so the quotes that keep a path with spaces
        // together must be written here. Names on Windows cannot contain quotes themselves.
        if (process.platform === 'win32') await explorer(programs, `"${target}"`);
        else await open(programs, target);
        return '';
      } catch (error) {
        return messageOf(error);
      }
    },

    async showInFolder(path) {
      const target = resolve(path);
      if (process.platform === 'win32') await explorer(programs, `/select,"${target}"`);
      else if (process.platform === 'darwin') await programs.launch('open', ['-R', target]);
      else if (!(await selectInFileManager(programs, target))) await open(programs, dirname(target));
    },

    async openAddress(address) {
      if (!isWebAddress(address)) throw new Error('Only http and https addresses can be opened in the browser');
      // The parsed form has letters outside ASCII percent-encoded, so `한글` in a path arrives as
      // `%ED%95%9C%EA%B8%80`.
      const { href } = new URL(address);
      // Explorer would lose what follows a question mark.
      if (process.platform === 'win32')
        await programs.launch(programOfWindows('System32/rundll32.exe'), ['url.dll,FileProtocolHandler', href]);
      else await open(programs, href);
    },

    noticesSupported: noticesSupported(),
    // The caller gets no promise to wait for, so a rejection must be caught here or it would go
    // unhandled.
    notify(notice) {
      showNotice(programs, notice).catch((error) => log(`A notice could not be shown: ${error}`));
    },
  };
}

async function open(programs: Programs, target: string): Promise<void> {
  const program = process.platform === 'darwin' ? 'open' : 'xdg-open';
  const exitCode = await programs.launch(program, [target]);
  if (exitCode) throw new Error(`No program could open it (${program} ended with code ${exitCode})`);
}

/** It reads its command line in its own way, and its exit code says nothing. */
async function explorer(programs: Programs, commandLine: string): Promise<void> {
  await programs.launch(programOfWindows('explorer.exe'), [commandLine], { verbatim: true });
}

/** Most Linux file managers answer this call; false when none does. */
async function selectInFileManager(programs: Programs, path: string): Promise<boolean> {
  // `pathToFileURL` leaves an apostrophe alone, but the address is put between single quotes
  // below: `a'b` has to become `a%27b`.
  const address = pathToFileURL(path).href.replaceAll("'", '%27');
  const service = 'org.freedesktop.FileManager1';
  const call = [
    '--dest',
    service,
    '--object-path',
    '/org/freedesktop/FileManager1',
    '--method',
    `${service}.ShowItems`,
  ];
  try {
    const args = ['call', '--session', ...call, `['${address}']`, "''"];
    return (await programs.run('gdbus', args, { limitMs: 5_000 })).exitCode === 0;
  } catch {
    // gdbus is not installed.
    return false;
  }
}

function systemLocale(): string {
  const { locale } = Intl.DateTimeFormat().resolvedOptions();
  // `baseName` drops extensions such as a calendar: `ko-KR-u-ca-buddhist` becomes `ko-KR`.
  return new Intl.Locale(macLocale() ?? locale).baseName;
}

/** Node.js knows the user's locale on the other systems only. */
function macLocale(): string | undefined {
  if (process.platform !== 'darwin') return undefined;
  try {
    const answer = execFileSync('defaults', ['read', '-g', 'AppleLocale'], { encoding: 'utf8' });
    // macOS may answer `ko_KR@calendar=gregorian`: the part from the @ goes, and the underscore
    // becomes the hyphen that `Intl.Locale` needs.
    return answer.trim().replace(/@.*/, '').replace('_', '-');
  } catch {
    // Never chosen.
    return undefined;
  }
}
