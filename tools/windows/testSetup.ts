import { execFileSync } from 'node:child_process';
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { buildWhenChanged } from '../build.js';
import { root } from '../target.js';
import { windowsProgram } from './windowsProgram.js';
import {
  drives,
  endWine,
  installedBuild,
  prepareWine,
  standIns,
  startInWine,
  windowsBuild,
  windowsNode,
} from './wine.ts';

/** The Windows form of the sources under test, and a Windows to run it on. */
export default async function setup(): Promise<() => void> {
  await prepareWine();
  await buildWhenChanged(); // Some tests have the application's pages in this computer's browser.
  execFileSync(process.execPath, [join(root, 'tools/build.js'), '--windows'], { stdio: 'inherit' });
  rmSync(installedBuild, { recursive: true, force: true });
  mkdirSync(dirname(installedBuild), { recursive: true });
  execFileSync('cp', ['--archive', '--link', windowsBuild, installedBuild]);
  writeFileSync(standIns, await windowsProgram(windowsNode, '1.0.0', join(root, 'tools/windows/standIns.cjs')));
  const powerShell = join(drives.C, 'windows/system32/WindowsPowerShell/v1.0/powershell.exe');
  rmSync(powerShell, { force: true });
  symlinkSync(standIns, powerShell);
  // Wine's own services stay as long as any program runs, and each start is quicker.
  startInWine(windowsNode, ['-e', 'setInterval(() => {}, 1e9)']);
  return endWine;
}
