// Brings a fresh clone to the point where it can be built and run: dependencies, a browser, file dialogs.
// Plain JavaScript without dependencies, since nothing is installed yet when it first runs: on the Node.js of this
// machine, while all else runs on the one that comes with the dependencies.
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, linkSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { installPackage } from './debianPackage.js';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
/** The package with the Node.js that everything else runs on. */
const ours = `node-${process.platform}-${process.arch}`;
const STAMP = join(root, 'node_modules', '.installed');
const [major = 0, minor = 0] = process.versions.node.split('.').map(Number);

requireNode();
installDependencies();
await installPrograms();

function requireNode() {
  if (isOlderThan(18, 19)) {
    fail(`Moxtrel Bridge is installed with Node.js 18.19 or newer; this is ${process.version}.`);
  }
}

function installDependencies() {
  const wanted = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');
  if (existsSync(STAMP) && readFileSync(STAMP, 'utf8') === wanted) return;
  console.log('Installing dependencies (about a minute the first time) …');
  const result = spawnSync('npm', installation(), { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' });
  if (result.status !== 0) fail('The dependencies could not be installed; the lines above say why.');
  putNodeInReach();
  writeFileSync(STAMP, wanted);
}

/** Scripts take their `node` from there; versions of npm before 11 forget to put it there. */
function putNodeInReach() {
  const name = process.platform === 'win32' ? 'node.exe' : 'node';
  const link = join(root, 'node_modules/.bin', name);
  if (!existsSync(link)) linkSync(join(root, 'node_modules', ours, 'bin', name), link);
}

/** On an old Node.js, npm would leave out compiled parts that are made for newer ones: it then runs on ours, too. */
function installation() {
  const npm = process.env['npm_execpath'];
  if (!npm || !isOlderThan(22, 12) || (major === 20 && minor >= 19)) return ['ci'];
  const { optionalDependencies } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
  const script = process.platform === 'win32' ? `"${npm}"` : npm; // A shell reads it there.
  return ['exec', '--yes', `--package=${ours}@${optionalDependencies[ours]}`, '--', 'node', script, 'ci'];
}

/** @param {number} wantedMajor @param {number} wantedMinor */
function isOlderThan(wantedMajor, wantedMinor) {
  return major < wantedMajor || (major === wantedMajor && minor < wantedMinor);
}

async function installPrograms() {
  const { importTypeScript } = await import('./importTypeScript.js');
  const { findBrowser } = await importTypeScript('app/host/chromium/browser/findBrowser.ts');
  const { lacksDialogProgram } = await importTypeScript('app/host/desktop/dialogs.ts');
  const hasBrowser = () => {
    try {
      return Boolean(findBrowser());
    } catch {
      return false; // Its message speaks of the running application; the one below says what to install.
    }
  };
  if (!hasBrowser()) installPackage('chromium');
  if (!hasBrowser()) {
    fail('Moxtrel Bridge shows its window with Chromium or Chrome: please install one of them, then start again.');
  }
  if (lacksDialogProgram()) installPackage('zenity');
  if (lacksDialogProgram()) console.log('To choose files and folders in the window, please install zenity or kdialog.');
}

/** @param {string} message @returns {never} */
function fail(message) {
  console.error(message);
  process.exit(1);
}
