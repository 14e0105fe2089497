// npm run installer: builds the application for Windows and leaves in dist/installer/ what a release consists of,
// ready for the web server that the update service asks: the installer, its block map, and latest.json.
import { execFileSync, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, relative, resolve, win32 } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { gzipSync } from 'node:zlib';
import { buildApplication } from '../build.js';
import { howToInstall, installPackages } from '../debianPackage.js';
import { dist, root } from '../target.js';
import { blocksOf } from './blocks.js';
import { iconFile, numbersOf } from './windowsProgram.js';

const PROGRAM = 'Moxtrel Bridge.exe';
const PARTS = ['LICENSES.txt', 'node_modules', 'resources', 'app', 'package.json'];
/** The engine, which the installer makes out of the program, and a link that only development runs need. */
const NEEDLESS = /^(resources\/python\/moxtrel_tool\.exe$|app\/assets\/)/;
/** What changes with every version stands at the end, so that an update fetches it in few pieces. */
const CHANGES_OFTEN = /^(app|package\.json|resources\/python\/.*\.js)/;
/** The headers of a Windows program. */
const START_BYTES = 1024;

/**
 * @param {string} source the built application
 * @param {string} target folder for the release
 * @param {{ compress?: boolean, sign?: string | undefined }} [options] `sign`: a command that takes a file's path
 * @returns {Promise<string>} path of the installer
 */
export async function makeRelease(source, target, { compress = true, sign } = {}) {
  const { version } = JSON.parse(readFileSync(join(source, 'package.json'), 'utf8'));
  const name = `Moxtrel-Bridge-${version}.exe`;
  const folder = mkdtempSync(join(tmpdir(), 'moxtrel-installer-'));
  const installer = join(folder, name);
  const signFile = (/** @type {string} */ path) => {
    if (sign) execFileSync(`${sign} "${path}"`, { shell: true, stdio: 'inherit' });
  };
  try {
    copyFileSync(join(source, PROGRAM), join(folder, PROGRAM));
    signFile(join(folder, PROGRAM));
    const files = filesIn(source);
    writeFileSync(join(folder, 'files.nsh'), [...takeProgramApart(folder), ...unpack(source, files)].join('\n'));
    writeFileSync(join(folder, 'icon.ico'), await iconFile());
    const paths = [join(folder, PROGRAM), ...files.map((file) => join(source, file))];
    await runMakensis({
      VERSION: version,
      NUMBERS: numbersOf(version),
      FILES: join(folder, 'files.nsh'),
      START_BYTES,
      SIZE_KB: Math.ceil(paths.reduce((sum, path) => sum + statSync(path).size, 0) / 1024),
      ICON: join(folder, 'icon.ico'),
      OUTPUT: installer,
      COMPRESS: compress ? 'auto' : 'off',
      ...(sign && { SIGN: sign }),
    });
    signFile(installer);
    writeRelease(target, name, version, readFileSync(installer));
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
  return join(target, name);
}

/** @param {string} target @param {string} name @param {string} version @param {Buffer} installer */
function writeRelease(target, name, version, installer) {
  const blockMap = `${name}.blockmap`;
  const sha512 = createHash('sha512').update(installer).digest('base64');
  const file = { target: 'win32-x64', url: name, size: installer.length, sha512, blockMap };
  const release = { version, releaseDate: new Date().toISOString(), files: [file] };
  rmSync(target, { recursive: true, force: true });
  mkdirSync(target, { recursive: true });
  writeFileSync(join(target, name), installer);
  writeFileSync(join(target, blockMap), gzipSync(JSON.stringify({ files: [blocksOf(installer)] })));
  writeFileSync(join(target, 'latest.json'), `${JSON.stringify(release, null, 2)}\n`);
}

/** From the root of the built application, in the order in which the installer holds them. @param {string} source */
function filesIn(source) {
  const files = PARTS.flatMap((part) => {
    const path = join(source, part);
    if (statSync(path).isFile()) return part;
    return readdirSync(path, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map((entry) => relative(source, join(entry.parentPath, entry.name)).replaceAll('\\', '/'))
      .sort();
  }).filter((file) => !NEEDLESS.test(file));
  return [...files.filter((file) => !CHANGES_OFTEN.test(file)), ...files.filter((file) => CHANGES_OFTEN.test(file))];
}

/** The installer puts its start back. @param {string} folder @returns {string[]} commands that unpack both pieces */
function takeProgramApart(folder) {
  const program = join(folder, PROGRAM);
  const start = join(folder, 'start');
  const content = readFileSync(program);
  writeFileSync(start, content.subarray(0, START_BYTES));
  writeFileSync(program, content.fill(0, 0, START_BYTES));
  return [
    `File "/oname=$PLUGINSDIR\\program-start" "${start}"`,
    'SetOutPath "$INSTDIR\\program.new"',
    `File "${program}"`,
  ];
}

/** @param {string} source @param {readonly string[]} files */
function unpack(source, files) {
  let folder = '.';
  return files.flatMap((file) => {
    const last = folder;
    folder = win32.dirname(file);
    const command = `File "${resolve(source, file)}"`;
    return folder === last ? command : [`SetOutPath "${win32.join('$INSTDIR\\program.new', folder)}"`, command];
  });
}

/** @param {Record<string, string | number>} definitions */
async function runMakensis(definitions) {
  const script = join(dirname(fileURLToPath(import.meta.url)), 'installer.nsi');
  const options = Object.entries(definitions).map(([name, value]) => `-D${name}=${value}`);
  const { error, status } = spawnSync(await findMakensis(), ['-V2', '-INPUTCHARSET', 'UTF8', ...options, script], {
    stdio: 'inherit',
  });
  if (error) throw new Error(`NSIS makes the installer. ${howToInstall('it', 'nsis')}`, { cause: error });
  if (status !== 0) throw new Error('The installer could not be made; the lines above say why');
}

async function findMakensis() {
  if (process.platform === 'win32') {
    const folders = [process.env['ProgramFiles(x86)'], process.env['ProgramFiles']];
    const found = folders.map((folder) => join(folder ?? '', 'NSIS/makensis.exe')).find((path) => existsSync(path));
    return found ?? 'makensis';
  }
  if (!existsSync('/usr/bin/makensis')) await installPackages('nsis');
  return 'makensis';
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  await buildApplication();
  const installer = await makeRelease(dist, join(root, 'dist/installer'), { sign: process.env['QK_SIGN'] });
  console.log(`${relative(root, installer)}: ${(statSync(installer).size / 1e6).toFixed(0)} MB`);
}
