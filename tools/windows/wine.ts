import { type ChildProcess, execFileSync, type SpawnOptions, spawn } from 'node:child_process';
import { existsSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { howToInstall, installPackages } from '../debianPackage.js';
import { root } from '../target.js';
import { RANDOM_LIBRARY, randomLibrary } from './randomLibrary.js';

/**
 * Windows programs on Linux, with drives of their own: `C:` is the prefix's, `D:` a second disk, `Z:` all of this
 * computer. Their output must go to a file or nowhere: with a pipe, Node.js ends there.
 */
const prefix = join(root, '.cache/wine');
const dosDevices = join(prefix, 'dosdevices');

export const drives = { C: join(prefix, 'drive_c'), D: join(prefix, 'drive_d') } as const;
const driveFolders = [...Object.entries(drives), ['Z', '']] as const;

/** The application as built by `tools/build.js --windows`. */
export const windowsBuild = join(root, 'dist/windows');

/** A user as there are many in Korea: name and folder hold Korean letters and a blank. */
export const userFolder = join(drives.C, 'users/김 사장');
/**
 * The build as such a user has it installed. It is on the drive of this computer: some tests name files as Linux does,
 * which Windows looks for on the drive where a program works.
 */
export const installedBuild = join(root, '.cache/김 사장/Moxtrel Bridge');

/** The Node.js of that build, for scripts that try something there. */
export const windowsNode = join(root, '.cache/windows/node_modules/node-win32-x64/bin/node.exe');

/** Made by the test set-up: what the application takes for its browser and for PowerShell. */
export const standIns = join(root, '.cache/windows/standIns.exe');

/** Debian's `wine` takes the loader for 32 bits where there is one, which not every kernel runs. Our programs have 64. */
const loader = '/usr/lib/wine/wine64';
const wine = existsSync(loader) ? loader : 'wine';

const environment = {
  ...(wine === loader && { WINELOADER: loader }),
  WINEPREFIX: prefix,
  WINEDEBUG: '-all',
  // No offers to install a browser or .NET, no entries in the menu of this computer.
  WINEDLLOVERRIDES: 'mscoree,mshtml,winemenubuilder.exe=',
  NODE_OPTIONS: `--require "Z:${join(root, 'tools/windows/wineSockets.cjs')}"`,
};

export function startInWine(program: string, args: readonly string[], options: SpawnOptions = {}): ChildProcess {
  const env = { ...process.env, ...options.env, ...environment };
  return spawn(wine, [program, ...args], { stdio: 'ignore', ...options, env });
}

/** To the program, the disk is full as soon as a file has so many KB. */
export function startOnFullDisk(program: string, args: readonly string[], largestFile: number): ChildProcess {
  const script = `trap '' XFSZ; ulimit -f ${largestFile}; exec ${wine} "$0" "$@"`;
  return spawn('bash', ['-c', script, program, ...args], { stdio: 'ignore', env: { ...process.env, ...environment } });
}

export async function prepareWine(): Promise<void> {
  if (!existsSync('/usr/bin/wine')) await installPackages('wine');
  if (!existsSync('/usr/bin/wine'))
    throw new Error(`The Windows programs run under Wine here. ${howToInstall('it', 'wine')}`);
  if (!existsSync(drives.D)) makeDrives();
  writeFileSync(join(drives.C, 'windows/system32', RANDOM_LIBRARY), randomLibrary());
}

function makeDrives(): void {
  console.log('Preparing Wine …');
  rmSync(prefix, { recursive: true, force: true });
  mkdirSync(prefix, { recursive: true });
  const run = (...command: string[]) =>
    execFileSync(wine, command, { stdio: 'ignore', env: { ...process.env, ...environment } });
  run('wineboot', '--init');
  run('winecfg', '-v', 'win10');
  // Programs have windows, which nobody sees, also where there is no display.
  run('reg', 'add', 'HKCU\\Software\\Wine\\Drivers', '/v', 'Graphics', '/d', 'null');
  endWine();
  mkdirSync(drives.D);
  symlinkSync('../drive_d', join(dosDevices, 'd:'));
}

/** Ends every program that still runs on these drives. */
export function endWine(): void {
  try {
    execFileSync('wineserver', ['--kill'], { stdio: 'ignore', env: { ...process.env, ...environment } });
  } catch {
    // None ran.
  }
}

export function windowsPath(path: string): string {
  const [drive, folder] = driveFolders.find(([, folder]) => path.startsWith(folder))!;
  return `${drive}:${path.slice(folder.length).replaceAll('/', '\\')}`;
}

export function linuxPath(path: string): string {
  if (path[1] !== ':') return path.replaceAll('\\', '/'); // On the drive of this computer, where the tests start programs.
  const [, folder] = driveFolders.find(([drive]) => drive === path[0]?.toUpperCase())!;
  return folder + path.slice(2).replaceAll('\\', '/');
}
