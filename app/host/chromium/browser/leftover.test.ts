import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { endLeftoverBrowser, noteBrowser } from './leftover.ts';

let profileDir: string;
let running: ChildProcess;
beforeEach(() => {
  profileDir = mkdtempSync(join(tmpdir(), 'moxtrel-profile-'));
});
afterEach(() => {
  running.kill('SIGKILL');
  rmSync(profileDir, { recursive: true, force: true });
});

async function start(...args: string[]): Promise<void> {
  running = spawn(process.execPath, ['-e', 'console.log("runs"); setInterval(() => {}, 1000)', '--', ...args]);
  await once(running.stdout!, 'data'); // Only from then on the system is sure to tell its arguments.
  await noteBrowser(profileDir, running.pid!);
}

test('a browser that an earlier run has left is ended when it does not end by itself', async () => {
  await start(`--user-data-dir=${profileDir}`);
  const ended = once(running, 'exit');
  await endLeftoverBrowser(profileDir, 100);
  expect(await ended).toEqual([null, 'SIGKILL']);
});

test('another process that has got its number since then is left alone', async () => {
  await start('--user-data-dir=/another/profile');
  await endLeftoverBrowser(profileDir, 100);
  expect([running.exitCode, running.signalCode]).toEqual([null, null]);
});
