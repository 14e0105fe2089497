import { type ChildProcess, execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir, userInfo } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { exitOf } from '../../app/testApplication.ts';
import { makeRelease } from './makeInstaller.js';
import { WindowsApplication } from './WindowsApplication.ts';
import { drives, startInWine, startOnFullDisk, windowsBuild, windowsNode, windowsPath } from './wine.ts';

const user = join(drives.C, 'users', userInfo().username);
const installed = join(user, 'AppData/Local/Programs/Moxtrel Bridge');
const menuEntry = join(user, 'AppData/Roaming/Microsoft/Windows/Start Menu/Programs/Moxtrel Bridge.lnk');

let folder: string;
/** Their installers. */
let older: string;
let newer: string;

beforeAll(async () => {
  // What a failed test has left.
  const entry = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Uninstall\\Moxtrel Bridge';
  await exitOf(startInWine('reg', ['delete', entry, '/f']));
  rmSync(installed, { recursive: true, force: true });
  folder = mkdtempSync(join(tmpdir(), 'moxtrel-releases-'));
  older = await release('1.0.0', 'app/only-in-1.0.0.txt');
  newer = await release('1.1.0', 'app/only-in-1.1.0.txt');
});
afterAll(() => rmSync(folder, { recursive: true }));
afterEach(async () => {
  if (existsSync(installed)) await run(join(installed, 'Uninstall.exe'), '/S');
  await vi.waitFor(() => expect(existsSync(installed)).toBe(false));
});

/** Of the built application, without the largest file, to be quick. */
async function release(version: string, ownFile: string): Promise<string> {
  const source = join(folder, `source-${version}`);
  execFileSync('cp', ['--archive', '--link', windowsBuild, source]);
  rmSync(join(source, 'resources/python/background.onnx'));
  rmSync(join(source, 'package.json'));
  writeFileSync(join(source, 'package.json'), JSON.stringify({ version, type: 'module' }));
  writeFileSync(join(source, ownFile), '');
  return makeRelease(source, join(folder, version), { compress: false });
}

const start = (program: string, ...args: string[]): ChildProcess => startInWine(windowsPath(program), args);
const run = (program: string, ...args: string[]) => exitOf(start(program, ...args));

const installedVersion = () => JSON.parse(readFileSync(join(installed, 'program/package.json'), 'utf8')).version;
/** Nothing of another version, and nothing unfinished. */
function expectWhole(version: string): void {
  expect(installedVersion()).toBe(version);
  expect(readdirSync(installed).sort()).toEqual(['Uninstall.exe', 'program']);
  const own = readdirSync(join(installed, 'program/app')).filter((name) => name.startsWith('only-in'));
  expect(own).toEqual([`only-in-${version}.txt`]);
  expect(existsSync(join(installed, 'program/LICENSES.txt'))).toBe(true);
}

test('the application finds, fetches and installs its update, and goes on with the same data', async () => {
  expect(await run(older, '/S')).toBe(0);
  expectWhole('1.0.0');
  expect(existsSync(menuEntry)).toBe(true);

  const server = await releaseServer();
  const application = await new WindowsApplication().prepare();
  try {
    application.program = join(installed, 'program/Moxtrel Bridge.exe');
    application.environment = { QK_UPDATE_URL: `https://127.0.0.1:${server.port}/1.1.0` };
    application.saveSettings({ language: { lang: 'ja' } });
    // The update before this one: most of it needs no second download.
    const cache = join(application.userDataDir, 'updates');
    mkdirSync(cache);
    copyFileSync(older, join(cache, 'installer.exe'));
    copyFileSync(`${older}.blockmap`, join(cache, 'current.blockmap'));
    const first = application.start();
    await vi.waitFor(() => expect(application.log()).toContain('Update downloaded: 1.1.0'));
    expect(server.sentBytes()).toBeLessThan(statSync(newer).size / 20);
    await application.run('qk.invoke("update:install")');
    expect(await exitOf(first)).toBe(0);

    await vi.waitFor(() => expect(application.log()).toContain('Started. Current version: 1.1.0'));
    expect(await application.run('qk.invoke("settings:load", "language")')).toMatchObject({ lang: 'ja' });
    await vi.waitFor(() => expectWhole('1.1.0'));

    // An older update that was fetched before never replaces a newer version.
    expect(await run(older, '/S')).toBe(0);
    expectWhole('1.1.0');

    // The removal waits for the application, too.
    await run(join(installed, 'Uninstall.exe'), '/S');
    await pause(1000);
    expect(existsSync(join(installed, 'program'))).toBe(true);
    await application.closeWindow();
    await vi.waitFor(() => expect(existsSync(installed)).toBe(false));
    expect(existsSync(menuEntry)).toBe(false);
    expect(existsSync(join(application.userDataDir, 'settings/language.json'))).toBe(true);
  } finally {
    await server.close();
    await application.remove();
  }
});

test('an installation that is cut off leaves the old version, and the next one clears up', async () => {
  await run(older, '/S');
  const killed = start(newer, '/S');
  await vi.waitFor(() => expect(existsSync(join(installed, 'program.new/app'))).toBe(true), { interval: 1 });
  killed.kill('SIGKILL');
  await exitOf(killed);
  expect(installedVersion()).toBe('1.0.0');

  expect(await exitOf(startOnFullDisk(windowsPath(newer), ['/S'], 60_000))).toBe(2);
  expectWhole('1.0.0');

  // Between its two renamings.
  renameSync(join(installed, 'program'), join(installed, 'program.old'));
  expect(await run(newer, '/S')).toBe(0);
  expectWhole('1.1.0');
});

test('while a virus scanner reads the new version, the old one can be started', async () => {
  await run(older, '/S');
  const update = start(newer, '/S');
  const unpacked = join(installed, 'program.new');
  await vi.waitFor(() => expect(existsSync(unpacked)).toBe(true), { interval: 1 });
  update.kill('SIGSTOP');
  // Like an open file, a program that works in the folder keeps it from being renamed.
  const script = "fs.writeFileSync('works', ''); setTimeout(() => {}, 5000)";
  const scanner = startInWine(windowsNode, ['-e', script], { cwd: unpacked });
  await vi.waitFor(() => expect(existsSync(join(unpacked, 'works'))).toBe(true));
  update.kill('SIGCONT');

  const program = join(installed, 'program/Moxtrel Bridge.exe');
  let [looks, missing] = [0, 0];
  for (; scanner.exitCode === null; looks++) {
    if (!existsSync(program)) missing++;
    await pause(10);
  }
  expect(missing / looks).toBeLessThan(0.1); // It is tried again and again.
  expect(await exitOf(update)).toBe(0);
  expectWhole('1.1.0');
});

test('started in its own folder, the application works elsewhere, or what it opens would keep updates out', async () => {
  await run(older, '/S');
  const program = join(installed, 'program');
  const note = join(folder, 'works-in');
  const script = `import { writeFileSync } from 'node:fs'; writeFileSync(${JSON.stringify(windowsPath(note))}, process.cwd());`;
  writeFileSync(join(program, 'app/main.js'), script);
  startInWine(windowsPath(join(program, 'Moxtrel Bridge.exe')), [], { cwd: program });
  await vi.waitFor(() => expect(readFileSync(note, 'utf8')).toBe(windowsPath(user)));
});

test('the folder that a user names keeps what is his', async () => {
  const tools = join(drives.D, '도구');
  const own = join(tools, 'program/own.txt');
  mkdirSync(join(tools, 'program'), { recursive: true });
  writeFileSync(own, '');
  await run(older, '/S', `/D=${windowsPath(tools)}\\`);
  // Two at once take turns.
  expect(await Promise.all([run(newer, '/S'), run(newer, '/S')])).toEqual([0, 0]);
  const place = join(tools, 'Moxtrel Bridge');
  expect(readdirSync(place).sort()).toEqual(['Uninstall.exe', 'program']);
  // Its folder has a second name, as shared and mapped ones do.
  await exitOf(startInWine(`Z:${join(place, 'Uninstall.exe')}`, ['/S']));
  await vi.waitFor(() => expect(existsSync(place)).toBe(false));
  expect(existsSync(own)).toBe(true);
});

/** Gives out the releases as any web server does, with a certificate that only the system knows. */
async function releaseServer() {
  const [key, certificate] = [join(folder, 'key.pem'), join(folder, 'certificate.pem')];
  const subject = ['-subj', '/CN=127.0.0.1', '-addext', 'subjectAltName=IP:127.0.0.1'];
  const request = ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-days', '2', ...subject];
  execFileSync('openssl', [...request, '-keyout', key, '-out', certificate], { stdio: 'ignore' });
  const forget = await trustCertificate(execFileSync('openssl', ['x509', '-in', certificate, '-outform', 'DER']));
  let sentBytes = 0;
  const options = { key: readFileSync(key), cert: readFileSync(certificate) };
  const server = createServer(options, ({ url = '', headers }, response) => {
    const file = readFileSync(join(folder, url));
    const [, first, last] = /^bytes=(\d+)-(\d+)$/.exec(headers.range ?? '') ?? [];
    const content = last ? file.subarray(Number(first), Number(last) + 1) : file;
    sentBytes += content.length;
    response.writeHead(last ? 206 : 200, { 'content-range': `bytes ${first}-${last}/${file.length}` });
    response.end(content);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  const close = async () => {
    server.close();
    await forget();
  };
  return { port, sentBytes: () => sentBytes, close };
}

/** Puts it among the user's root certificates, as virus scanners do with theirs. @returns what takes it out again */
async function trustCertificate(certificate: Buffer): Promise<() => Promise<unknown>> {
  const name = createHash('sha1').update(certificate).digest('hex').toUpperCase();
  const entry = `HKCU\\Software\\Microsoft\\SystemCertificates\\Root\\Certificates\\${name}`;
  // The stored form is a list of properties, each with its kind, a 1 and its length. Kind 32 is the certificate itself.
  const blob = Buffer.concat([Buffer.from(Uint32Array.of(32, 1, certificate.length).buffer), certificate]);
  await exitOf(startInWine('reg', ['add', entry, '/v', 'Blob', '/t', 'REG_BINARY', '/d', blob.toString('hex'), '/f']));
  return () => exitOf(startInWine('reg', ['delete', entry, '/f']));
}
