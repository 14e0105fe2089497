import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { readLines } from '../../shared/lines.ts';
import { scriptForProcess } from './testProcess.ts';

const application = `
  import { SingleInstance } from './SingleInstance.ts';
  const instance = new SingleInstance(process.argv[2], console.log);
  instance.onSecondStart(() => console.log('started again'));
  console.log(await instance.take() ? 'holds' : 'is second');
  const quit = () => {
    instance.stopAnswering();
    console.log('quits');
  };
  process.stdin.on('data', quit).on('end', () => process.exit());
`;

let userDataDir: string;
let script: Awaited<ReturnType<typeof scriptForProcess>>;
const started: ChildProcess[] = [];

beforeAll(async () => {
  userDataDir = mkdtempSync(join(tmpdir(), 'moxtrel-instance-'));
  script = await scriptForProcess(application);
});
afterAll(async () => {
  for (const child of started) child.kill('SIGKILL');
  rmSync(userDataDir, { recursive: true, force: true });
  await script.remove();
});

/** A start of the application, with a function that waits for its next line. */
function start() {
  const child = spawn(process.execPath, [script.path, userDataDir], { stdio: ['pipe', 'pipe', 'inherit'] });
  started.push(child);
  const lines: string[] = [];
  let wake = () => {};
  readLines(child.stdout, (line) => {
    lines.push(line);
    wake();
  });
  const nextLine = async () => {
    while (lines.length === 0) await new Promise<void>((resolve) => (wake = resolve));
    return lines.shift();
  };
  return { child, lines, nextLine };
}

it('gives a start that meets the end of another one its place', async () => {
  const first = start();
  expect(await first.nextLine()).toBe('holds');
  first.child.stdin.write('quit');
  expect(await first.nextLine()).toBe('quits');

  const second = start();
  await vi.waitFor(() => expect(existsSync(join(userDataDir, 'instance/second-start'))).toBe(true));
  expect(second.lines).toEqual([]);
  first.child.stdin.end();
  expect(await second.nextLine()).toBe('holds');
  second.child.kill('SIGKILL');
  await once(second.child, 'exit');
});

it('lets one instance run, tells it of every further start, and outlives a crash', async () => {
  const first = start();
  expect(await first.nextLine()).toBe('holds');

  for (let again = 0; again < 2; again++) {
    expect(await start().nextLine()).toBe('is second');
    expect(await first.nextLine()).toBe('started again');
  }
  expect(first.lines).toEqual([]);

  first.child.kill('SIGKILL');
  await once(first.child, 'exit');
  const rivals = [start(), start(), start()];
  const answers = await Promise.all(
    rivals.map(async ({ nextLine }) => {
      let line = await nextLine();
      while (line === 'started again') line = await nextLine(); // It may hear of the others before it says that it holds.
      return line;
    }),
  );
  expect(answers.sort()).toEqual(['holds', 'is second', 'is second']);
});
