// Brings a fresh clone to the point where it can be built and run: dependencies, a browser, file dialogs.
// Plain JavaScript without dependencies, since nothing is installed yet when it first runs: on the Node.js of this
// machine, while all else runs on the one that comes with the dependencies.
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { installPackage } from './debianPackage.js';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const STAMP = join(root, 'node_modules', '.installed');

requireNode();
installDependencies();
await installPrograms();

function requireNode() {
  const [major = 0, minor = 0] = process.versions.node.split('.').map(Number);
  if (major < 18 || (major === 18 && minor < 19)) {
    fail(`Moxtrel Bridge is installed with Node.js 18.19 or newer; this is ${process.version}.`);
  }
}

function installDependencies() {
  const wanted = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');
  if (existsSync(STAMP) && readFileSync(STAMP, 'utf8') === wanted) return;
  console.log('Installing dependencies (about a minute the first time) …');
  const result = spawnSync('npm', ['ci', '--no-fund', '--no-audit', '--loglevel=error'], {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
  if (result.status !== 0) fail('The dependencies could not be installed; the lines above say why.');
  writeFileSync(STAMP, wanted);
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
