/*
 * Checks when an engine run gives a result, a failure or a second start, with real Node.js
 * processes in place of the engine. `run` points the shared Config at the current Node.js binary
 * and a script it generates, then calls `runEngine` with a payload that counts its own readings.
 * That count tells the script which case to play.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { runtime } from '../../node/runtime.ts';
import type { EnginePayload } from '../../shared/engineCommands.ts';
import { Config } from '../../shared/mediator/Config.ts';
import { runEngine } from './runEngine.ts';

const folder = mkdtempSync(join(tmpdir(), 'run-engine-'));
const config = Config.instance;
afterAll(() => {
  config.pythonPath = config.cliPath = '';
  rmSync(folder, { recursive: true });
});

/** Runs scripts of ours in place of the engine, each start the next one, and answers how often one was started. */
async function run(...scripts: string[]): Promise<number> {
  let starts = 0;
  config.pythonPath = process.execPath;
  config.cliPath = join(folder, 'engine.cjs');
  const cases = scripts.map((script, index) => `case ${index + 1}: ${script}; break;`);
  writeFileSync(config.cliPath, `switch (JSON.parse(process.argv.at(-1)).starts.length) { ${cases.join('\n')} }`);
  const payload = {
    type: 'x',
    // Each start serialises the payload once and so reads this getter: the first sends 'x', the
    // second 'xx', and the script picks its case by that length. Another reading, as by a spread
    // copy, would skip a case.
    get starts() {
      return 'x'.repeat(++starts);
    },
  };
  await runEngine({ payload: payload as unknown as EnginePayload, label: 'Test', timeout: 10_000 });
  return starts;
}

const say = (message: object) => `console.log('PYMSG${JSON.stringify(message)}');`;

it('goes by the last message that says how it went, whatever the exit', async () => {
  expect(await run(`${say({ ok: false, error: 'first try' })} ${say({ ok: true })} process.exit(3)`)).toBe(1);
  await expect(run(`${say({ ok: false, error: 'no page' })} ${say({ progress: 1 })}`)).rejects.toThrow('no page');
});

it('tries once more when the engine ended in the middle of its work', async () => {
  const dies = 'process.kill(process.pid, "SIGKILL")';
  expect(await run(dies, say({ ok: true }))).toBe(2);
  // The third script would succeed, so the rejection proves that there is no third start.
  await expect(run(dies, dies, say({ ok: true }))).rejects.toThrow('exited');
});

it('keeps what a command is given, which may name customers, out of the log', async () => {
  await run(say({ ok: true }));
  const log = readFileSync(join(runtime().userDataDir, 'spawn-debug.log'), 'utf8');
  expect(log).toContain('type=x');
  expect(log).not.toContain('starts');
});
