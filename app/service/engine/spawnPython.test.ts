/*
 * Runs `spawnPython` against real processes and checks what its callers rely on: delivery of
 * output, how a run settles, the end of process trees, the payload file and the log. Most tests go
 * through `runScript`, which sets the shared Config to Node.js and a fresh script; the last one
 * leaves Config empty and so starts the installed engine. The hook after each test ends leftover
 * runs and empties those paths again, which that last test depends on.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, afterEach, expect, test } from 'vitest';
import { makePdf } from '../../../engine/testing/makePdf.ts';
import { runtime } from '../../node/runtime.ts';
import type { EngineMessage, EnginePayload } from '../../shared/engineCommands.ts';
import { Config } from '../../shared/mediator/Config.ts';
import { killAllSpawnedProcesses, type SpawnOptions, spawnPython, startSpawnLog } from './spawnPython.ts';

const folder = mkdtempSync(join(tmpdir(), 'one-shot-'));
const config = Config.instance;

afterEach(() => {
  killAllSpawnedProcesses();
  config.pythonPath = config.cliPath = '';
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/** Runs a script of ours in place of the engine, the way a development run starts it. */
function runScript(code: string, options: Omit<Partial<SpawnOptions>, 'payload'> & { payload?: object } = {}) {
  config.pythonPath = process.execPath;
  // Runs may overlap in one test, so each gets its own file; a shared one could be overwritten
  // before the first process has read it.
  config.cliPath = join(folder, `script-${Math.random().toString(36).slice(2)}.cjs`);
  writeFileSync(config.cliPath, code);
  return spawnPython({ ...options, payload: (options.payload ?? { type: 'x' }) as EnginePayload });
}

const log = (name = 'spawn-debug.log') => readFileSync(join(runtime().userDataDir, name), 'utf8');

test('every line and message arrives before the run ends, whatever else is printed', async () => {
  const lines: string[] = [];
  const errors: string[] = [];
  const messages: EngineMessage[] = [];
  // The broken JSON counts as a plain line only. The last line has no line break, comes right
  // before the exit and holds a real U+2028 character, which must not split it.
  const run = runScript(
    `console.log('PYMSG{broken');
     console.log('event');
     console.error('경고');
     require('fs').writeSync(1, 'before PYMSG{"ok":true,"name":"a\\u2028b"}');
     process.exit(0);`,
    {
      onStdout: (line) => lines.push(line),
      onStderr: (line) => errors.push(line),
      onMessage: (message) => {
        messages.push(message);
        // `callBack` swallows this, so the run must still fulfil with 0.
        throw new Error('a fault of the listener');
      },
    },
  );
  expect(await run.promise).toBe(0);
  expect(lines).toEqual(['PYMSG{broken', 'event', 'before PYMSG{"ok":true,"name":"a\u2028b"}']);
  expect(messages).toEqual([{ ok: true, name: 'a\u2028b' }]);
  expect(errors).toEqual(['경고']);
});

test('a failed run says how it ended', async () => {
  await expect(runScript('process.exit(5)', { label: 'Five' }).promise).rejects.toThrow('[Five] exited with code 5');
  // A killed process may have no exit code, hence only the start of the text is compared; without
  // a label the run is called Python.
  await expect(runScript('process.kill(process.pid, "SIGKILL")').promise).rejects.toThrow('[Python] exited');
  config.pythonPath = join(folder, 'missing');
  await expect(spawnPython({ payload: { type: 'pdf_thumb', jobs: [] } }).promise).rejects.toThrow('ENOENT');
});

test.each([
  ['hangs at its end', 'setInterval(() => {}, 1000)'],
  ['breaks at its end', 'process.abort()'],
])('a run counts by what it said last, also when its process %s', async (_state, end) => {
  // Such a message sets the run's exit code and is not handed to `onMessage`, which is why
  // `messages` stays empty below. With 0 said, even an abort fulfils the run; the process that
  // hangs is killed 3 seconds after its message.
  const says = (exit_code: number) => `console.log('PYMSG{"_done":true,"exit_code":${exit_code}}');`;
  const messages: EngineMessage[] = [];
  const good = runScript(`${says(0)} ${end}`, { onMessage: (message) => messages.push(message) });
  const bad = runScript(`${says(1)} ${end}`);
  await Promise.all([expect(good.promise).resolves.toBe(0), expect(bad.promise).rejects.toThrow('exited with code 1')]);
  // No polling is needed here, because a run without a time limit settles only after its process
  // has exited.
  expect([good.child.pid, bad.child.pid].some(isRunning)).toBe(false);
  expect(messages).toEqual([]);
});

/** Starts a process that ignores requests to end and prints its id. */
const LEAVES_A_PROCESS = `
  const { spawn } = require('node:child_process');
  const stay = 'process.on("SIGTERM", () => {}); setInterval(() => {}, 1000); console.log(process.pid);';
  spawn(process.execPath, ['-e', stay], { stdio: ['ignore', 'inherit', 'ignore'] }).unref();`;
/**
 * The interval keeps the parent alive too. Without it the parent exits, but the child it left
 * behind has inherited standard output and holds it open, so the run cannot end before its limit.
 */
const STUBBORN_FAMILY = `${LEAVES_A_PROCESS} setInterval(() => {}, 1000);`;

/** In this time two processes have started, one after the other. */
const START_MS = process.platform === 'win32' ? 5000 : 1500;

test.each([
  ['still at work', STUBBORN_FAMILY],
  // On Windows nothing outlives a Node.js that has started it.
  ...(process.platform === 'win32' ? [] : [['gone, its output held by what it left behind', LEAVES_A_PROCESS]]),
])('a run past its limit is rejected at once and ends with all that it started: %s', async (_state, script) => {
  let grandchild = 0;
  const run = runScript(script, {
    timeout: START_MS,
    label: 'Slow',
    onStdout: (line) => (grandchild = Number(line)),
  });
  await expect(run.promise).rejects.toThrow(`[Slow] Process timeout (${START_MS}ms)`);
  // The id must have arrived before the limit struck, or the check below would not look at the
  // grandchild.
  expect(grandchild).toBeGreaterThan(0);
  // The rejection doesn't wait for the processes to go, so their end is polled.
  await expect.poll(() => [grandchild, run.child.pid].some(isRunning)).toBe(false);
});

test('killing all runs ends watchers and whatever they started', async () => {
  // Each promise resolves with the grandchild's id, so both families are fully up before the kill.
  // The empty catch takes the rejection that the kill brings about.
  const pids = await Promise.all(
    [1, 2].map(
      () =>
        new Promise<number>((up) =>
          runScript(STUBBORN_FAMILY, { onStdout: (line) => up(Number(line)) }).promise.catch(() => {}),
        ),
    ),
  );
  killAllSpawnedProcesses();
  await expect.poll(() => pids.some(isRunning)).toBe(false);
});

test('a payload too long for a command line travels in a file that only the user can read', async () => {
  const lines: string[] = [];
  // Every quote is escaped in the JSON, which makes about 6 million bytes, far over the 16,000
  // that still go on the command line.
  const payload = { type: 'x', text: '"'.repeat(3_000_000) };
  // The timer at the script's end keeps the process alive for a moment, since the payload file is
  // removed as soon as the run settles and its mode is read before that.
  const run = runScript(
    `const [, , cmd, option, path] = process.argv;
     console.log(cmd, option);
     console.log(path);
     console.log(JSON.parse(require('fs').readFileSync(path, 'utf8')).text.length);
     setTimeout(() => {}, 300);`,
    { payload, onStdout: (line) => lines.push(line) },
  );
  await expect.poll(() => lines.length, { timeout: 20_000 }).toBe(3);
  const [command, path = '', length] = lines;
  expect([command, length]).toEqual(['convert --json-file', '3000000']);
  // On Windows the folder of the user's own data is closed to others.
  if (process.platform !== 'win32') {
    // The mask drops the file type bits and leaves the permissions: read and write for the owner
    // on the file, full access for the owner alone on its folder.
    expect([path, dirname(path)].map((each) => statSync(each).mode & 0o777)).toEqual([0o600, 0o700]);
  }
  await run.promise;
  expect(existsSync(dirname(path))).toBe(false);
});

test('the log names the payload, or only its type where it may name customers', async () => {
  const payload = { type: 'inspect', path: '/orders/Kim' };
  await runScript('', { payload, label: 'Open' }).promise;
  await runScript('', { payload, label: 'Closed', logArgs: false }).promise;
  expect(log()).toContain('--json {"type":"inspect","path":"/orders/Kim"}');
  expect(log()).toContain('[Closed] args: convert type=inspect (payload 생략)\n');
  // Both runs carry the name, so a single match means that the closed one left it out.
  expect(log().match(/Kim/g)).toHaveLength(1);
});

test('the log begins anew, and that of the run before stays for whoever looks into its end', async () => {
  await runScript('', { label: 'Before' }).promise;
  startSpawnLog();
  await runScript('', { label: 'After' }).promise;
  expect(log()).not.toContain('[Before]');
  expect(log('spawn-debug.log.1')).toContain('[Before]');
});

test('the installed engine draws a thumbnail, and names a command that it does not know', async () => {
  const pdf_path = makePdf(join(folder, 'page.pdf'), { size: [200, 100] });
  const output_path = join(folder, 'page.png');
  const messages: EngineMessage[] = [];
  const errors: string[] = [];
  await spawnPython({
    payload: { type: 'pdf_thumb', pdf_path, output_path, width: 300 },
    onMessage: (message) => messages.push(message),
  }).promise;
  // The size is that of the page in points, not of the picture, which is asked for with a width of
  // 300.
  expect(messages).toEqual([{ ok: true, page_width_pt: 200, page_height_pt: 100 }]);
  // A PNG file begins with one byte outside ASCII, followed by these three letters.
  expect(readFileSync(output_path).subarray(1, 4).toString()).toBe('PNG');

  const unknown = spawnPython({ payload: { type: 'fold_paper' } as never, onStderr: (line) => errors.push(line) });
  await expect(unknown.promise).rejects.toThrow('exited with code 2');
  // `runSeparateEngine` looks for this very wording to tell an unknown command from a failed one,
  // so a change in it must be made there as well.
  expect(errors).toEqual(["not type 'fold_paper'"]);
});

function isRunning(pid: number | undefined): boolean {
  try {
    // Signal 0 only asks whether the process exists; for one that is gone the call throws, which
    // the catch turns into false.
    if (pid === undefined || !process.kill(pid, 0)) return false;
    // On Linux a process that has ended but was not yet collected by its parent still answers the
    // signal; its state Z counts as gone.
    return process.platform !== 'linux' || !/^State:\s+Z/m.test(readFileSync(`/proc/${pid}/status`, 'utf8'));
  } catch {
    return false;
  }
}
