// For which system the application is built: for this computer, or anywhere for Windows when the command says
// `--windows`.
import { spawnSync } from 'node:child_process';
import { copyFileSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = dirname(dirname(fileURLToPath(import.meta.url)));

const isForeign = process.argv.includes('--windows') && process.platform !== 'win32';

/** As Node.js names them. */
export const platform = isForeign ? 'win32' : process.platform;
export const arch = isForeign ? 'x64' : process.arch;

/** Where the built application goes. */
export const dist = join(root, 'dist', isForeign ? 'windows' : '');

/** Modules with compiled parts differ from system to system: those of another one are installed beside ours. */
const modulesOfWindows = join(root, '.cache/windows');

/** Where the target's Node.js finds a module: here or in a folder above. @param {string} name */
export const folderOf = (name) =>
  (isForeign ? [join(modulesOfWindows, 'node_modules')] : createRequire(import.meta.url).resolve.paths(name))
    ?.map((folder) => join(folder, name))
    .find((folder) => existsSync(folder));

export function installModules() {
  if (!isForeign) return;
  const lock = readFileSync(join(root, 'package-lock.json'));
  const stamp = join(modulesOfWindows, 'node_modules/.installed');
  if (existsSync(stamp) && readFileSync(stamp).equals(lock)) return;
  console.log('Installing the modules of Windows …');
  rmSync(modulesOfWindows, { recursive: true, force: true });
  mkdirSync(modulesOfWindows, { recursive: true });
  for (const name of ['package.json', 'package-lock.json', '.npmrc']) {
    copyFileSync(join(root, name), join(modulesOfWindows, name));
  }
  // That of Debian 12 can't install for another system, and says nothing of it.
  const newNpm = ['exec', '--yes', '--package=npm@11', '--', 'npm'];
  const command = [...newNpm, 'ci', `--os=${platform}`, `--cpu=${arch}`, '--ignore-scripts'];
  const env = { ...process.env, NODE_NO_WARNINGS: '1' }; // As in install.js.
  const { status } = spawnSync('npm', command, { cwd: modulesOfWindows, stdio: 'inherit', env });
  if (status !== 0) throw new Error('The modules of Windows could not be installed; the lines above say why.');
  writeFileSync(stamp, lock);
}
