/*
 * Runs PythonDaemon against real child processes and checks how requests are queued, timed and
 * settled. In most tests the payload is itself a script that tells a small Node.js engine how long
 * to work, what to send and whether to finish or die. The helper `send` turns outcomes into texts
 * in `events`, so a test can compare the order in which several requests end. Limits run in real
 * milliseconds, except for the start limit, which uses a fake clock. The last test talks to the
 * engine program itself.
 */
import { constants, copyFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import * as mupdf from 'mupdf';
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import { makePdf } from '../../../engine/testing/makePdf.ts';
import { runtime, setRuntime } from '../../node/runtime.ts';
import type { EngineMessage, EnginePayload } from '../../shared/engineCommands.ts';
import {
  type DaemonRequest,
  getDaemon,
  PythonDaemon,
  RequestExpired,
  shutdownDaemon,
  startDaemon,
} from './pythonDaemon.ts';

/**
 * Stands above `scriptedEngine`, whose initializer already writes into this folder while the
 * module loads.
 */
const folder = mkdtempSync(join(tmpdir(), 'daemon-'));
const daemons: PythonDaemon[] = [];

// `splice(0)` empties the list, so a daemon is not shut down again after the next test. The one
// that `startDaemon` makes is not in the list and needs `shutdownDaemon`.
afterEach(() => {
  for (const daemon of daemons.splice(0)) daemon.shutdown();
  shutdownDaemon();
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/** What the scripted engine does with one request, in this order. */
interface Script {
  /**
   * Milliseconds before anything is sent; later requests wait in the input meanwhile.
   */
  takes?: number;
  says?: EngineMessage[];
  /**
   * Exit code with which the process ends before it can send `done`; 0 counts as missing.
   */
  dies?: number;
  /** No `_done` at all when missing. */
  done?: { exit_code?: number };
}

/**
 * The payload arrives as `args`, and `req_id` is copied into the replies, since the client finds
 * the request by it. The word before PYMSG makes sure that a reply is found behind other output on
 * its line.
 */
const scriptedEngine = program(`
  const say = (message) => console.log('noise PYMSG' + JSON.stringify(message));
  say({ _daemon: 'ready' });
  for await (const line of createInterface({ input: process.stdin })) {
    const { req_id, args } = JSON.parse(line);
    if (args.takes) await new Promise((resolve) => setTimeout(resolve, args.takes));
    for (const message of args.says ?? []) say({ ...message, req_id });
    if (args.dies) process.exit(args.dies);
    if (args.done) say({ ...args.done, req_id, _done: true });
  }`);

/** A Node.js that finds the script `daemon` beside it, since that is what a daemon is told. */
function program(code: string): string {
  const home = mkdtempSync(join(folder, 'engine-'));
  // Makes Node.js read the script, which has no extension, as an ES module; its import and
  // top-level `for await` need that.
  writeFileSync(join(home, 'package.json'), '{"type":"module"}');
  writeFileSync(join(home, 'daemon'), `import { createInterface } from 'node:readline';\n${code}`);
  const path = join(home, 'engine.exe');
  // Clones the large executable where the file system can, else makes a plain copy.
  copyFileSync(process.execPath, path, constants.COPYFILE_FICLONE);
  return path;
}

async function started(path = scriptedEngine): Promise<PythonDaemon> {
  const daemon = new PythonDaemon(path);
  // Listed before the start, so that a daemon whose start fails is shut down too.
  daemons.push(daemon);
  await daemon.start();
  return daemon;
}

/** Sends a script and notes in `events` how the request ends. */
function send(
  daemon: PythonDaemon,
  events: string[],
  name: string,
  script: Script,
  options: Partial<DaemonRequest> = {},
) {
  const { promise } = daemon.send({ payload: script as EnginePayload, ...options });
  // Resolves after a failure as well, and for an expired request only once `lateDone` has settled.
  // So `Promise.all` in the tests also waits for the late ends.
  return promise.then(
    () => void events.push(`${name}: done`),
    (error: Error) => {
      events.push(`${name}: ${error.message}`);
      if (!(error instanceof RequestExpired)) return;
      return error.lateDone.then((exitCode) => void events.push(`${name} late: ${exitCode}`));
    },
  );
}

const ok = { done: { exit_code: 0 } };

// 'long' takes 700 ms and 'next' may run for 600. Counted from sending, 'next' would expire before
// its turn came.
test("the run limit counts from a request's turn, and messages reach their own request", async () => {
  const daemon = await started();
  const events: string[] = [];
  const messages: EngineMessage[] = [];
  await Promise.all([
    send(daemon, events, 'long', { takes: 700, ...ok }),
    send(
      daemon,
      events,
      'next',
      { says: [{ ok: true, count: 3 }], ...ok },
      { timeout: 600, onMessage: (m) => messages.push(m) },
    ),
  ]);
  expect(events).toEqual(['long: done', 'next: done']);
  expect(messages).toMatchObject([{ ok: true, count: 3 }]);
});

test('a request past its run limit keeps the next one waiting and still tells its end', async () => {
  const daemon = await started();
  const events: string[] = [];
  await Promise.all([
    send(
      daemon,
      events,
      'slow',
      { takes: 500, says: [{ job_id: 'a' }], done: { exit_code: 4 } },
      {
        timeout: 50,
        // Must stay silent: the message comes at about 500 ms, long after the limit of 50, and
        // goes to `onLateMessage`.
        onMessage: () => events.push('in time'),
        onLateMessage: (m) => events.push(`late job ${m.job_id}`),
      },
    ),
    send(daemon, events, 'next', ok, { timeout: 450 }),
  ]);
  // Counted from sending, the 450 ms of 'next' would be over before 'slow' ends at 500.
  expect(events).toEqual(['slow: [Daemon] request timeout (50ms)', 'late job a', 'slow late: 4', 'next: done']);
});

test('a request that waits too long expires and is carried out all the same', async () => {
  const daemon = await started();
  const events: string[] = [];
  await Promise.all([
    send(daemon, events, 'first', { takes: 300, ...ok }),
    send(daemon, events, 'waiting', ok, { queueTimeout: 50 }),
    send(daemon, events, 'last', ok),
  ]);
  // One request is ahead because only 'first' stands before it. Expiring does not take 'waiting'
  // out of the order, so its exit code 0 still arrives, before 'last' is done.
  expect(events).toEqual([
    'waiting: [Daemon] queue timeout (50ms, 1 request(s) ahead)',
    'first: done',
    'waiting late: 0',
    'last: done',
  ]);
});

test('requests that the daemon passes over are answered when a later one is done', async () => {
  const daemon = await started();
  const events: string[] = [];
  await Promise.all([send(daemon, events, 'a', {}), send(daemon, events, 'b', {}), send(daemon, events, 'c', ok)]);
  // Sorted, so that the test does not depend on how the promise callbacks of 'a' and 'b'
  // interleave.
  expect(events.toSorted()).toEqual([
    'a late: null',
    'a: [Daemon] request skipped by daemon',
    'b late: null',
    'b: [Daemon] request skipped by daemon',
    'c: done',
  ]);
});

test('any exit code but the number 0 is a failure', async () => {
  const daemon = await started();
  const events: string[] = [];
  await send(daemon, events, 'one', { done: { exit_code: 1 } });
  await send(daemon, events, 'none', { done: {} });
  expect(events).toEqual(['one: [Daemon] exit code 1', 'none: [Daemon] exit code undefined']);
});

test('when the process ends, every request is answered and none is taken any more', async () => {
  const daemon = await started();
  const events: string[] = [];
  await Promise.all([
    send(daemon, events, 'expired', { takes: 200, dies: 7 }, { timeout: 50 }),
    send(daemon, events, 'waiting', ok),
  ]);
  // 'expired' was answered at 50 ms, so the exit at 200 only settles its `lateDone`, with null as
  // there is no exit code for it.
  expect(events).toEqual([
    'expired: [Daemon] request timeout (50ms)',
    'waiting: [Daemon] process exited (code=7)',
    'expired late: null',
  ]);
  expect(daemon.isReady).toBe(false);
  // The check throws at once instead of rejecting a promise, and comes before the payload is used.
  expect(() => daemon.send({ payload: ok as never })).toThrow('[Daemon] not ready');
});

test('a start fails when the program ends, cannot be run, or never says that it is ready', async () => {
  await expect(started(program('process.exit(3)'))).rejects.toThrow('[Daemon] process exited before ready (code=3)');
  await expect(started(join(folder, 'missing'))).rejects.toThrow('ENOENT');

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    const silent = started(program('process.stdin.resume()'));
    // The handler is attached before the clock moves, so the rejection is never an unhandled one.
    const failure = expect(silent).rejects.toThrow('[Daemon] start timeout');
    vi.advanceTimersByTime(30_000);
    await failure;
  } finally {
    vi.useRealTimers();
  }
});

test('a development run has no daemon and writes no log line', async () => {
  const packaged = runtime();
  const log = () => readFileSync(join(packaged.userDataDir, 'daemon-debug.log'), 'utf8');
  // Reading throws when there is no log yet; the daemons started by the tests above have written
  // it.
  const before = log();
  setRuntime({ ...packaged, isPackaged: false });
  expect(await startDaemon()).toBeNull();
  // The next test needs the packaged runtime again, else `startDaemon` would answer null.
  setRuntime(packaged);
  expect(log()).toBe(before);
});

test('the engine program draws thumbnails as a daemon and survives what it cannot read', async () => {
  await startDaemon();
  const daemon = getDaemon();
  expect(daemon?.isReady).toBe(true);
  if (!daemon) return;

  const pdf_path = makePdf(join(folder, 'page.pdf'), { size: [200, 100], content: '1 0 0 rg 0 0 200 100 re f' });
  const broken = join(folder, 'broken.pdf');
  writeFileSync(broken, '%PDF-1.7 and then nothing that makes sense');
  // Neither the folder nor a plain ASCII name exists here: the engine has to create the one and
  // cope with the other.
  const output_path = join(folder, 'new folder', '썸네일.png');

  const messages: EngineMessage[] = [];
  const onMessage = (message: EngineMessage) => messages.push(message);
  // Sent first, so that the drawing succeeds only if the same process goes on after the failure.
  const failing = daemon.send({ payload: { type: 'pdf_thumb', pdf_path: broken, output_path }, onMessage });
  const drawing = daemon.send({ payload: { type: 'pdf_thumb', pdf_path, output_path, width: 300 }, onMessage });
  await expect(failing.promise).rejects.toThrow('[Daemon] exit code 1');
  await drawing.promise;

  expect(messages).toMatchObject([
    { ok: false, error: expect.any(String) },
    { ok: true, page_width_pt: 200, page_height_pt: 100 },
  ]);
  const picture = new mupdf.Image(readFileSync(output_path)).toPixmap();
  // A page of 200 by 100 points drawn 300 pixels wide is 300 * 100 / 200 = 150 high.
  expect([picture.getWidth(), picture.getHeight()]).toEqual([300, 150]);
  expect([...picture.getPixels().slice(0, 3)]).toEqual([255, 0, 0]);
});
