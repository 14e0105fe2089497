// Makes the programs of Windows: a Node.js that carries its first script (launcher.cjs), the application's icon and name.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { Data, NtExecutable, NtExecutableResource, Resource } from 'resedit';
import { importTypeScript } from '../importTypeScript.js';

/** Node.js looks for its script only where the character after this text is a 1. */
const SWITCH = 'NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2:';
const SCRIPT = { type: 10, id: 'NODE_SEA_BLOB', lang: 0, codepage: 0 };
const ENGLISH = { lang: 1033, codepage: 1200 };
/** Without a console window. */
const GRAPHICAL = 2;

const LAUNCHER = join(dirname(fileURLToPath(import.meta.url)), 'launcher.cjs');

/**
 * @param {string} node path of node.exe @param {string} version @param {string} script what runs first
 * @returns {Promise<Buffer>}
 */
export async function windowsProgram(node, version, script = LAUNCHER) {
  const content = readFileSync(node);
  const at = content.indexOf(`${SWITCH}0`);
  if (at < 0) throw new Error(`${node} can't carry a script`);
  content.write('1', at + SWITCH.length);

  const program = NtExecutable.from(content, { ignoreCert: true });
  const resources = NtExecutableResource.from(program);
  resources.entries.push({ ...SCRIPT, bin: bytesOf(prepared(script)) });
  await setIcon(resources);
  setVersion(resources, version);
  resources.outputResource(program);
  program.newHeader.optionalHeader.subsystem = GRAPHICAL;
  return Buffer.from(program.generate());
}

/**
 * The script in the form that Node.js reads: made by our Node.js, whose form that of Windows understands.
 * @param {string} main
 */
function prepared(main) {
  const folder = mkdtempSync(join(tmpdir(), 'moxtrel-launcher-'));
  try {
    const settings = join(folder, 'settings.json');
    const output = join(folder, 'launcher.blob');
    // Virus scanners that open https answer with a certificate that only the system knows.
    const execArgv = ['--disable-warning=ExperimentalWarning', '--use-system-ca'];
    writeFileSync(settings, JSON.stringify({ main, output, execArgv, disableExperimentalSEAWarning: true }));
    execFileSync(process.execPath, ['--experimental-sea-config', settings], { stdio: 'pipe' });
    return readFileSync(output);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** @param {NtExecutableResource} resources */
async function setIcon(resources) {
  const [group] = Resource.IconGroupEntry.fromEntries(resources.entries);
  if (!group) throw new Error('node.exe has no icon that ours could replace');
  Resource.IconGroupEntry.replaceIconsForResource(resources.entries, group.id, group.lang, [await logo()]);
}

/** The application's icon as a file of its own. */
export async function iconFile() {
  const file = new Data.IconFile();
  file.icons.push({ data: await logo() });
  return Buffer.from(file.generate());
}

/** A single picture, which the system makes smaller. */
async function logo() {
  const { icon } = await importTypeScript('app/host/chromium/shell/icon.ts');
  return Data.RawIconItem.from(bytesOf(icon), 256, 256, 32);
}

/** What the system shows as the program's name, in its task list too. @param {NtExecutableResource} resources @param {string} version */
function setVersion(resources, version) {
  const info = Resource.VersionInfo.fromEntries(resources.entries)[0] ?? Resource.VersionInfo.createEmpty();
  const numbers = numbersOf(version);
  info.setFileVersion(numbers, ENGLISH.lang);
  info.setProductVersion(numbers, ENGLISH.lang);
  const name = 'Moxtrel Bridge';
  info.setStringValues(ENGLISH, { FileDescription: name, ProductName: name, OriginalFilename: `${name}.exe` });
  info.outputToResourceEntries(resources.entries);
}

/** Windows knows no names of pre-releases. @param {string} version */
export const numbersOf = (version) => version.replace(/[-+].*/, '');

/** @param {Buffer} buffer */
const bytesOf = (buffer) => new Uint8Array(buffer).buffer;
