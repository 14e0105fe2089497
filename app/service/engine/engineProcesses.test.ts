import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterEach, expect, test, vi } from 'vitest';
import { runtime } from '../../node/runtime.ts';
import {
  endProcessTree,
  hasEnded,
  killEngineProcesses,
  killProcess,
  startEngineProcess,
  writePayloadFile,
} from './engineProcesses.ts';

const notes = join(runtime().userDataDir, 'engine-processes');
const children: ChildProcess[] = [];
const idle = ['-e', 'setInterval(() => {}, 1000)'];

afterEach(() => {
  for (const child of children.splice(0)) child.kill('SIGKILL');
});

/** A process of an earlier run, as the notes in the user data folder tell it. */
function leftOver(startNoted: number): ChildProcess {
  const child = spawn(process.execPath, idle, { detached: true, stdio: 'ignore' });
  children.push(child);
  mkdirSync(notes, { recursive: true });
  writeFileSync(join(notes, String(child.pid)), String(startNoted));
  return child;
}

const ended = (child: ChildProcess) => child.signalCode !== null;

// There they are told by the name of their program, which Wine can't look for.
test.skipIf(process.platform === 'win32')(
  'engine processes of a killed run are ended, a foreign process that got such an id is not',
  async () => {
    const own = startEngineProcess(process.execPath, idle, { workingFolder: runtime().userDataDir, input: 'ignore' });
    const engine = leftOver(Date.now());
    const foreign = leftOver(Date.now() - 60_000);
    const payload = writePayloadFile('{}');

    killEngineProcesses();

    await expect.poll(() => ended(engine) && ended(own)).toBe(true);
    expect(ended(foreign)).toBe(false);
    expect(existsSync(payload.path)).toBe(false);
  },
);

test.runIf(process.platform === 'win32')('a process that has ended is not ended by its number again', async () => {
  const child = startEngineProcess(process.execPath, idle, { workingFolder: runtime().userDataDir, input: 'ignore' });
  const kill = vi.spyOn(process, 'kill');
  endProcessTree(child); // Without a taskkill that knows trees, by its number.
  await expect.poll(() => kill.mock.calls).toEqual([[child.pid, 'SIGKILL']]);
  await expect.poll(() => hasEnded(child)).toBe(true);
  killProcess(child);
  await pause(3000); // For a taskkill that would still be on its way.
  expect(kill).toHaveBeenCalledTimes(1);
  kill.mockRestore();
});
