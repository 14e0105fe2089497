// Installs what the system's package manager has. Plain JavaScript without dependencies: the set-up runs it first.
import { execFileSync, spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';

/** On Debian and Ubuntu. Whether it worked is for the caller to see. @param {string} name */
export function installPackage(name) {
  if (process.platform !== 'linux' || !existsSync('/usr/bin/apt-get') || !canBecomeRoot()) return;
  console.log(`Installing ${name} …`);
  const asRoot = process.getuid?.() === 0 ? [] : ['sudo', '-n'];
  const apt = [...asRoot, 'env', 'DEBIAN_FRONTEND=noninteractive', 'apt-get'];
  run([...apt, 'update', '-qq']);
  run([...apt, 'install', '-y', '-qq', '--no-install-recommends', name]);
}

function canBecomeRoot() {
  return process.getuid?.() === 0 || spawnSync('sudo', ['-n', 'true'], { stdio: 'ignore' }).status === 0;
}

/** @param {string[]} command */
function run([program = '', ...args]) {
  try {
    execFileSync(program, args, { stdio: ['ignore', 'ignore', 'inherit'] });
  } catch {
    // What counts is whether the package is there afterwards; the program has printed its own reason.
  }
}
