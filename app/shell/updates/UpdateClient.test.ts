/*
 * Runs the update client against a real HTTP server on the loopback address, with a fresh cache
 * folder for each test. `publish` fills the map from which the server answers, `newClient` builds
 * a client that points to that server and records its reports in order, and `asked` shows which
 * paths and ranges were requested. Clients made within one test share the cache folder, so a
 * second client plays a later run of the application.
 */
import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { UpdateClient, type UpdateClientOptions } from './UpdateClient.ts';

/**
 * The block maps are cut in this size, so the tests can write the expected ranges as multiples of
 * it.
 */
const BLOCK = 64 * 1024;

/** What the release host gives out, by path. */
const files = new Map<string, Buffer>();
/** What was asked for, with its range. */
let asked: string[] = [];
/** The next answer breaks off after so many bytes. */
let breakAfter = 0;
let server: Server;
let cacheFolder: string;

beforeEach(async () => {
  cacheFolder = mkdtempSync(join(tmpdir(), 'moxtrel-updates-'));
  files.clear();
  asked = [];
  server = createServer((request, response) => {
    const path = request.url?.slice(1) ?? '';
    // The end may be empty: a continued download asks for `bytes=65536-`, while a patch names both
    // ends.
    const range = /^bytes=(\d+)-(\d*)$/.exec(request.headers.range ?? '');
    asked.push(range ? `${path} ${range[1]}-${range[2]}` : path);
    if (path === 'away') return response.writeHead(302, { location: 'http://releases.example/' }).end();
    const file = files.get(path);
    if (!file) return response.writeHead(404).end();
    const first = Number(range?.[1] ?? 0);
    const last = range?.[2] ? Number(range[2]) : file.length - 1;
    // Both ends of an HTTP range count as included, but `subarray` leaves its end out.
    const content = file.subarray(first, last + 1);
    response.writeHead(range ? 206 : 200, {
      'content-length': content.length,
      ...(range && { 'content-range': `bytes ${first}-${last}/${file.length}` }),
    });
    if (!breakAfter) return response.end(content);
    // The headers have announced the full length, so the cut connection shows as a broken
    // transfer. The short wait lets some bytes arrive first: a connection that brings nothing
    // makes the client give up instead of continuing.
    response.write(content.subarray(0, breakAfter), () => setTimeout(() => response.destroy(), 50));
    // Reset before the connection is cut, so that the request which continues the download is
    // answered in full.
    breakAfter = 0;
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system choose a free port, which `newClient` can read only once the server
  // listens.
  await once(server, 'listening');
});

afterEach(() => {
  server.closeAllConnections();
  server.close();
  rmSync(cacheFolder, { recursive: true, force: true });
});

/**
 * Replaces the published release: the installer, its zipped block map and the feed that names
 * both. `changes` is applied last, so a test can put in a wrong checksum or another target. A
 * value of `undefined` disappears in the JSON, which is how a release without a block map is made.
 */
function publish(version: string, installer: Buffer, changes: object = {}): void {
  const sizes: number[] = [];
  const checksums: string[] = [];
  // The last block may be shorter: 10 blocks and 7 bytes give 11 entries, the last with size 7.
  for (let start = 0; start < installer.length; start += BLOCK) {
    const block = installer.subarray(start, start + BLOCK);
    sizes.push(block.length);
    checksums.push(createHash('sha256').update(block).digest('base64'));
  }
  files.set('releases/installer', installer);
  files.set('releases/map', gzipSync(JSON.stringify({ files: [{ sizes, checksums }] })));
  const file = {
    target: 'here',
    url: 'installer',
    size: installer.length,
    sha512: createHash('sha512').update(installer).digest('base64'),
    blockMap: 'map',
    ...changes,
  };
  const release = { version, releaseDate: '2026-05-04T08:00:00.000Z', files: [file] };
  files.set('releases/latest.json', Buffer.from(JSON.stringify(release)));
}

function newClient(changes: Partial<UpdateClientOptions> = {}) {
  const startInstaller = vi.fn<UpdateClientOptions['startInstaller']>();
  const quit = vi.fn();
  const client = new UpdateClient({
    currentVersion: '1.0.0',
    target: 'here',
    cacheFolder,
    installOnQuit: true,
    allowLoopback: true,
    quit,
    startInstaller,
    ...changes,
  });
  client.feedAddress = `http://127.0.0.1:${(server.address() as AddressInfo).port}/releases`;
  const reports: string[] = [];
  for (const name of ['checking', 'available', 'upToDate', 'downloaded'] as const) {
    client.on(name, () => reports.push(name));
  }
  // The listener is also needed because an `EventEmitter` throws when `error` is emitted and
  // nobody listens.
  client.on('error', (error) => reports.push(`error: ${error}`));
  /** Checks and waits for what follows from it. */
  const update = async () => {
    // `check` starts the download without waiting for it, and the `download` call below joins it.
    // Rejections can be dropped in both places: a failed check or a failed download that `check`
    // began is also emitted as `error`, and that report is recorded before this function returns.
    await client.check().catch(() => {});
    await client.download().catch(() => {});
  };
  return { client, reports, update, startInstaller, quit };
}

/**
 * The cached file has this name everywhere but on Windows, where it ends in `.exe`; the suite is
 * therefore skipped there.
 */
const installerIn = (folder: string) => readFileSync(join(folder, 'installer'));

describe.skipIf(process.platform === 'win32')('the update client', () => {
  it('downloads a newer release and installs it when the application ends', async () => {
    const installer = randomBytes(10 * BLOCK + 7);
    publish('1.1.0', installer);
    const { client, reports, update, startInstaller, quit } = newClient();
    const progress = vi.fn();
    client.on('progress', progress);
    await update();
    expect(reports).toEqual(['checking', 'available', 'downloaded']);
    // So quick a download may end within the reporting interval, but the report for the last byte
    // comes regardless of it.
    expect(progress).toHaveBeenLastCalledWith(
      expect.objectContaining({ percent: 100, transferred: installer.length, total: installer.length }),
    );
    expect(installerIn(cacheFolder).equals(installer)).toBe(true);

    // Nobody has asked for the installation yet, so `installOnQuit` alone leads to a silent one
    // without a restart. After `quitAndInstall` the same call shows the installer and restarts the
    // application.
    client.installDownloaded();
    expect(startInstaller).toHaveBeenLastCalledWith(join(cacheFolder, 'installer'), { silent: true, restart: false });
    client.quitAndInstall();
    expect(quit).toHaveBeenCalledOnce();
    client.installDownloaded();
    expect(startInstaller).toHaveBeenLastCalledWith(join(cacheFolder, 'installer'), { silent: false, restart: true });

    // A later run finds the installer where it lies.
    asked = [];
    const laterRun = newClient();
    await laterRun.update();
    expect(laterRun.reports).toEqual(['checking', 'available', 'downloaded']);
    // The cached file already has the right size and checksum, so neither the block map nor the
    // installer is requested.
    expect(asked).toEqual(['releases/latest.json']);
  });

  it('leaves alone what is no newer release for this computer', async () => {
    // Each case fails on one point: the version is the same, it is a beta, or the installer is for
    // another target.
    for (const [version, target] of [
      ['1.0.0', 'here'],
      ['2.0.0-beta.1', 'here'],
      ['2.0.0', 'elsewhere'],
    ] as const) {
      publish(version, randomBytes(5), { target });
      const { reports, update } = newClient();
      await update();
      expect(reports).toEqual(['checking', 'upToDate']);
    }
  });

  it('throws a file with a wrong checksum away and never runs it', async () => {
    // This is the checksum of no bytes at all. The size is still right, so the download completes
    // and only the checksum can reject it.
    publish('1.1.0', randomBytes(BLOCK), { sha512: createHash('sha512').digest('base64') });
    const { client, reports, update, startInstaller } = newClient();
    await update();
    expect(reports).toEqual(['checking', 'available', expect.stringContaining('wrong checksum')]);
    expect(() => client.quitAndInstall()).toThrow();
    client.installDownloaded();
    expect(startInstaller).not.toHaveBeenCalled();
    expect(readdirSync(cacheFolder)).toEqual([]);
  });

  it('runs no installer that was damaged after its download, and fetches it again', async () => {
    publish('1.1.0', randomBytes(BLOCK));
    const { client, reports, update, startInstaller, quit } = newClient();
    await update();
    const installer = join(cacheFolder, 'installer');
    // The second damage keeps the size, so only a checksum over the content can notice it.
    for (const damage of [() => rmSync(installer), () => writeFileSync(installer, randomBytes(BLOCK))]) {
      damage();
      // This refuses the damaged file but leaves the client's state as it is. The following
      // `quitAndInstall` finds the damage too, and answers with a new check instead of quitting.
      client.installDownloaded();
      reports.length = 0;
      client.quitAndInstall();
      // `quitAndInstall` returns nothing to wait for, so the reports are polled until the new
      // download is complete.
      await vi.waitFor(() => expect(reports).toEqual(['checking', 'available', 'downloaded']));
    }
    expect(startInstaller).not.toHaveBeenCalled();
    expect(quit).not.toHaveBeenCalled();
    client.quitAndInstall();
    client.installDownloaded();
    expect(startInstaller).toHaveBeenCalledOnce();
  });

  it('continues a broken download, and starts over when the pieces do not fit', async () => {
    const installer = randomBytes(10 * BLOCK);
    publish('1.1.0', installer, { blockMap: undefined });
    const broken = newClient();
    // By the time of this report the feed has been answered, and without a block map the next
    // answer is the installer, so that is the one which breaks off.
    broken.client.on('available', () => (breakAfter = BLOCK));
    await broken.update();
    expect(broken.reports).toEqual(['checking', 'available', 'downloaded']);
    // How much of the first answer still arrived is up to the connection.
    expect(asked.slice(1)).toEqual(['releases/installer', expect.stringMatching(/^releases\/installer [1-9]\d*-$/)]);

    rmSync(join(cacheFolder, 'installer'));
    // A partial file is named after the first 16 hex digits of the installer's checksum. Under any
    // other name it would be removed as a leftover of another release.
    const part = createHash('sha512').update(installer).digest('hex').slice(0, 16);
    writeFileSync(join(cacheFolder, `${part}.part`), randomBytes(BLOCK));
    asked = [];
    await newClient().update();
    // The client continues after the planted block, finds the checksum wrong, deletes the file and
    // fetches everything once more from the start.
    expect(asked.slice(1)).toEqual([`releases/installer ${BLOCK}-`, 'releases/installer']);
    expect(installerIn(cacheFolder).equals(installer)).toBe(true);
  });

  it('fetches only what differs from the last installer', async () => {
    const old = randomBytes(20 * BLOCK);
    publish('1.1.0', old);
    await newClient().update();

    const inserted = randomBytes(2 * BLOCK);
    // Two new blocks take the place of block 5, so everything from old block 6 on moves back by
    // one block. Those blocks must still be recognised by content at their new position.
    const installer = Buffer.concat([old.subarray(0, 5 * BLOCK), inserted, old.subarray(6 * BLOCK)]);
    publish('1.2.0', installer);
    asked = [];
    const { reports, update } = newClient();
    await update();
    expect(reports.at(-1)).toBe('downloaded');
    // After the feed and the block map, one request covers both new blocks, 5 and 6: bytes 327680
    // to 458751.
    expect(asked.slice(2)).toEqual([`releases/installer ${5 * BLOCK}-${7 * BLOCK - 1}`]);
    expect(installerIn(cacheFolder).equals(installer)).toBe(true);

    // The list of blocks belongs to another installer: the checksum shows it and the whole file follows.
    writeFileSync(join(cacheFolder, 'installer'), randomBytes(installer.length));
    publish('1.3.0', Buffer.concat([installer, inserted]));
    await newClient().update();
    expect(asked.at(-1)).toBe('releases/installer');
    expect(installerIn(cacheFolder).equals(Buffer.concat([installer, inserted]))).toBe(true);
  });

  it('trusts no unencrypted address', async () => {
    publish('1.1.0', randomBytes(5));
    const strict = newClient({ allowLoopback: false });
    await strict.update();
    // The address is refused before any request leaves the client.
    expect(asked).toEqual([]);
    expect(strict.reports.at(-1)).toContain('https only');

    // The server redirects this path to an unencrypted address on another host. Permission for
    // loopback addresses does not extend to it.
    publish('1.1.0', randomBytes(5), { url: '/away', blockMap: undefined });
    const sentAway = newClient();
    await sentAway.update();
    expect(sentAway.reports.at(-1)).toContain('not from http://releases.example');
  });
});
