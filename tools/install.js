// What setup.cjs loads: installs dependencies, a browser, file dialogs.
// Plain JavaScript without dependencies, since nothing is installed yet when it first runs: on the Node.js of this
// machine, while all else runs on the one that comes with the dependencies.
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, linkSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { howToInstall, installPackages } from './debianPackage.js';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
/** The package with the Node.js that everything else runs on. */
const ours = `node-${process.platform}-${process.arch}`;
const { optionalDependencies } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
const STAMP = join(root, 'node_modules', '.installed');
const [major = 0, minor = 0] = process.versions.node.split('.').map(Number);

installDependencies();
await installPrograms();

function installDependencies() {
  const wanted = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');
  if (existsSync(STAMP) && readFileSync(STAMP, 'utf8') === wanted) return;
  if (!optionalDependencies[ours]) {
    fail(`Moxtrel Bridge does not run on this kind of computer (${process.platform}, ${process.arch}).`);
  }
  console.log('Installing dependencies (about a minute the first time) …');
  // An old npm on our newer Node.js gets warnings that concern nobody here.
  const env = { ...process.env, NODE_NO_WARNINGS: '1' };
  const result = spawnSync(installation(), { cwd: root, stdio: 'inherit', shell: true, env });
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
  if (!npm || !isOlderThan(22, 12) || (major === 20 && minor >= 19)) return 'npm ci';
  return `npm exec --yes "--package=${ours}@${optionalDependencies[ours]}" -- node "${npm}" ci`;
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
  const chosen = process.env['QK_BROWSER'];
  if (chosen && !existsSync(chosen)) fail(`QK_BROWSER names ${chosen}, which does not exist.`);
  const missing = [...(hasBrowser() || isUbuntu() ? [] : ['chromium']), ...(lacksDialogProgram() ? ['zenity'] : [])];
  if (missing.length > 0) await installPackages(...missing);
  if (!hasBrowser()) {
    const howTo = isUbuntu()
      ? "Please install Chrome from google.com/chrome, then start again: Ubuntu's own Chromium may not use our folders."
      : howToInstall('one of them', 'chromium');
    fail(`Moxtrel Bridge shows its window with Chromium or Chrome. ${howTo}`);
  }
  if (lacksDialogProgram()) {
    console.log(`Files and folders are chosen with zenity or kdialog. ${howToInstall('one of them', 'zenity')}`);
  }
}

/** Its package of Chromium is an empty one that leads to the Snap Store (see findBrowser.ts). */
function isUbuntu() {
  const file = '/etc/os-release';
  return existsSync(file) && /^ID=ubuntu$/m.test(readFileSync(file, 'utf8'));
}

/** @param {string} message @returns {never} */
function fail(message) {
  console.error(message);
  process.exit(1);
}
