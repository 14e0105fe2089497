// Installs what the system's package manager has. Plain JavaScript without dependencies: the set-up runs it first.
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';

/** So long may another program go on installing, such as the system's own updates. */
const PATIENCE_MS = 120_000;

const isRoot = process.getuid?.() === 0;
const hasApt = process.platform === 'linux' && existsSync('/usr/bin/apt-get');

/** On Debian and Ubuntu. Whether it worked is for the caller to see. @param {string[]} names */
export async function installPackages(...names) {
  const asRoot = hasApt && becomeRoot(names.join(' and '));
  if (!asRoot) return;
  console.log(`Installing ${names.join(' and ')} …`);
  const apt = [...asRoot, 'env', 'DEBIAN_FRONTEND=noninteractive', 'apt-get', '-qq'];
  const lists = await run([...apt, 'update']);
  const packages = await run([...apt, 'install', '-y', '--no-install-recommends', '-o', 'APT::Status-Fd=1', ...names]);
  // Without some of its lists, apt-get may still have found everything.
  if (packages.status !== 0) console.error(lists.errors + packages.errors);
}

/** What a message ends with that tells what is missing. @param {string} thing @param {string[]} names */
export function howToInstall(thing, ...names) {
  if (!hasApt) return `Please install ${thing}, then start again.`;
  const shell = isRoot ? 'sh -c' : maySudo() ? 'sudo sh -c' : 'su - -c';
  return `Please type this, then start again:\n\n  ${shell} "apt-get update && apt-get install -y ${names.join(' ')}"\n`;
}

/** What a command of root begins with, or nothing when this user can't give one. @param {string} purpose */
function becomeRoot(purpose) {
  if (isRoot) return [];
  const canSudo =
    spawnSync('sudo', ['-n', 'true'], { stdio: 'ignore' }).status === 0 ||
    (process.stdin.isTTY && maySudo() && askForPassword(purpose));
  return canSudo ? ['sudo'] : undefined;
}

/** Whoever is not in this group would be asked for a password in vain. */
function maySudo() {
  const { stdout } = spawnSync('id', ['-Gn'], { encoding: 'utf8' });
  return existsSync('/usr/bin/sudo') && stdout.trim().split(' ').includes('sudo');
}

/** @param {string} purpose */
function askForPassword(purpose) {
  const prompt = `To install ${purpose}, the password of %p is needed: `;
  return spawnSync('sudo', ['-p', prompt, 'true'], { stdio: 'inherit' }).status === 0;
}

/** @param {string[]} command */
async function run(command) {
  const end = Date.now() + PATIENCE_MS;
  let result = await runOnce(command);
  if (isLocked(result)) console.log('Another program is installing something. Waiting for it …');
  while (isLocked(result) && Date.now() < end) {
    await pause(2000);
    result = await runOnce(command);
  }
  return result;
}

/** In whatever language, apt-get names the file. @param {{ status: number, errors: string }} result */
const isLocked = ({ status, errors }) => status !== 0 && /\/lock\b/.test(errors);

/** @param {string[]} command */
async function runOnce([program = '', ...args]) {
  const child = spawn(program, args, { stdio: ['ignore', 'pipe', 'pipe'] });
  let errors = '';
  child.stderr.setEncoding('utf8').on('data', (text) => (errors += text));
  showProgress(child.stdout);
  const [status] = await once(child, 'close');
  return { status, errors };
}

/**
 * A dot now and then. apt-get tells how far it is in lines such as `dlstatus:7:45.2:Retrieving file 7 of 60`, and once
 * more from 0 to 100 while it installs (`pmstatus`).
 * @param {import('node:stream').Readable} output
 */
function showProgress(output) {
  let dots = 0;
  output.setEncoding('utf8').on('data', (text) => {
    for (const [, step, percent] of text.matchAll(/^(dl|pm)status:.*?:(\d+\.\d+):/gm)) {
      const wanted = Math.floor((Number(percent) + (step === 'pm' ? 100 : 0)) / 4);
      if (wanted > dots) process.stdout.write('.'.repeat(wanted - dots));
      dots = Math.max(dots, wanted);
    }
  });
  output.on('end', () => dots > 0 && console.log());
}
