/*
 * Tests the update service with a played client: a test emits the client's reports or lets its
 * mocked methods fail, then looks at what reaches the mediator and the logger. `raised` collects
 * the notifications in their order. The suite about the list of blocks uses real files in a
 * temporary folder and makes the process look like Windows, because the service does that check
 * nowhere else.
 */
import { EventEmitter } from 'node:events';
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { ServiceMediator } from '../../service/base/ServiceMediator.ts';
import type { UpdateClient } from './UpdateClient.ts';
import { UpdateService } from './UpdateService.ts';

const release = { version: '1.1.0', releaseDate: '2026-05-04T08:00:00.000Z' };

/** Plays the client: the test raises its reports. */
class PlayedClient extends EventEmitter {
  readonly currentVersion = '1.0.0';
  feedAddress = '';
  cacheFolder = '';
  check = vi.fn(async () => {});
  download = vi.fn(async () => {});
  quitAndInstall = vi.fn();
}

let client: PlayedClient;
let service: UpdateService;
let raised: [string, unknown][];
const logger = { log: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };

beforeEach(() => {
  client = new PlayedClient();
  const mediator = new ServiceMediator();
  raised = [];
  // Notifications are recorded here instead of being delivered; `void` drops the number that
  // `push` returns.
  vi.spyOn(mediator, 'notification').mockImplementation((...event) => void raised.push(event as [string, unknown]));
  service = new UpdateService({ serviceMediator: mediator, logger }, client as unknown as UpdateClient);
  // `logger` is shared by all tests in this file, so the calls recorded by earlier ones must be
  // forgotten.
  vi.clearAllMocks();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

describe('the update service', () => {
  it('checks soon after the start and then every hour from the start on', async () => {
    // The clock has to be replaced before `start`, which sets the timers.
    vi.useFakeTimers();
    await service.start();
    const start = Date.now();
    const checks: number[] = [];
    client.check.mockImplementation(async () => {
      checks.push((Date.now() - start) / 1000);
      // Every check fails, which shows that a failure does not end the series.
      throw new Error('no network');
    });
    await vi.advanceTimersByTimeAsync(2 * 3_600_000);
    // In seconds: the first check comes from the single timer, the others from the interval, which
    // counts from the start and not from the first check.
    expect(checks).toEqual([10, 3600, 7200]);
    expect(logger.warn).toHaveBeenCalledWith('[UpdateService] Check failed:', 'no network');

    await service.stop();
    await vi.advanceTimersByTimeAsync(2 * 3_600_000);
    expect(checks).toHaveLength(3);
  });

  it('passes the reports of the client on to the bus', () => {
    service.bindEvents();
    const progress = { percent: 40, bytesPerSecond: 9, transferred: 4, total: 10 };
    client.emit('checking');
    client.emit('upToDate');
    client.emit('available', { ...release, files: [] });
    client.emit('progress', progress);
    client.emit('downloaded', { ...release, files: [] });
    client.emit('error', new Error('broken'));
    // `checking` is only logged and raises nothing. The list of files is left out of what the
    // window receives.
    expect(raised).toEqual([
      ['UpdateNotAvailable', { currentVersion: '1.0.0' }],
      ['UpdateAvailable', { ...release, currentVersion: '1.0.0' }],
      ['UpdateProgress', progress],
      ['UpdateDownloaded', release],
      ['UpdateError', { error: 'broken' }],
    ]);
  });

  it('downloads on request once an update was found, and tells of a failure', async () => {
    service.bindEvents();
    // No update has been reported yet, so the request must not reach the client.
    await service.respondToUpdateDownload();
    expect(client.download).not.toHaveBeenCalled();

    client.emit('available', release);
    client.download.mockRejectedValueOnce(new Error('broken'));
    await service.respondToUpdateDownload();
    expect(raised.at(-1)).toEqual(['UpdateError', { error: 'broken' }]);
    expect(logger.error).toHaveBeenCalledWith('[UpdateService] Download failed:', 'broken');
  });
});

describe('a stale list of blocks', () => {
  const { platform } = process;
  beforeEach(() => {
    // The service reads the platform at each call, so it can be changed here; the hook below puts
    // the real one back.
    Object.defineProperty(process, 'platform', { value: 'win32' });
    client.cacheFolder = mkdtempSync(join(tmpdir(), 'moxtrel-blocks-'));
    // The sizes of both entries count together: 3 + 4 + 5 = 12 bytes, the number the cases below
    // compare with.
    writeFileSync(path('current.blockmap'), gzipSync('{"files":[{"sizes":[3,4]},{"sizes":[5]}]}'));
  });
  afterEach(() => {
    Object.defineProperty(process, 'platform', { value: platform });
    rmSync(client.cacheFolder, { recursive: true });
  });
  // The hooks above may use this constant because they run only after the whole suite has been
  // defined.
  const path = (name: string) => join(client.cacheFolder, name);

  it.each([
    ['is removed without its installer', null, false, ['(maps 12 bytes, installer.exe -1 bytes)']],
    ['is removed beside another installer', 13, false, ['(maps 12 bytes, installer.exe 13 bytes)']],
    ['stays beside its own installer', 12, true, []],
  ])('%s', async (_, size, stays, sizes) => {
    // With `null` no installer is written, and the log then gives its size as -1.
    if (size) writeFileSync(path('installer.exe'), Buffer.alloc(size));
    await service.dropStaleBlockMap();
    expect(existsSync(path('current.blockmap'))).toBe(stays);
    const lines = sizes.map((text) => [`[UpdateService] Removed stale current.blockmap ${text}`]);
    expect(logger.info.mock.calls).toEqual(lines);
  });

  it('never hinders a download', async () => {
    // This is no gzip data, so reading it fails with a warning. A missing file, tried next, passes
    // in silence, and the count stays at one.
    writeFileSync(path('current.blockmap'), 'damaged');
    await service.dropStaleBlockMap();
    expect(logger.warn).toHaveBeenCalledWith('[UpdateService] Blockmap check skipped:', expect.any(String));
    rmSync(path('current.blockmap'));
    await service.dropStaleBlockMap();
    expect(logger.warn).toHaveBeenCalledOnce();
  });
});
