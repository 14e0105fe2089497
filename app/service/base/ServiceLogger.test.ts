/*
 * Exercises the logger against the real log file in the user data folder. Each `loadLogger` call
 * yields a fresh module whose own flag is unset, while `process.env` carries over, which is how
 * one test process plays an application and its worker. The environment mark is removed before
 * each test, so the first line written there empties the file.
 */
import { mkdirSync, readFileSync, rmdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import { runtime } from '../../node/runtime.ts';

const file = join(runtime().userDataDir, 'nesting-debug.log');
const lines = () => readFileSync(file, 'utf8').replaceAll(/\[\d{4}-\d\d-\d\dT[\d:.]+Z\] /g, '');
const shown = vi.fn();

/** The module as another process would load it. */
async function loadLogger() {
  vi.resetModules();
  return import('./ServiceLogger.ts');
}

beforeEach(() => {
  delete process.env['QK_LOG_EMPTIED'];
  // `createLogger` picks up the console methods when it runs, so the spies must be in place before
  // it.
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(shown);
  shown.mockClear();
});

it('starts a new file in each run, which its workers continue', async () => {
  const { createLogger, initLogger } = await loadLogger();
  createLogger('NfpService').log('first');
  initLogger();
  const worker = await loadLogger();
  worker.createLogger('Worker').warn('second');
  expect(lines()).toMatch(
    /^=+ Moxtrel Bridge Log Started: .+Z =+\n\[NfpService\] \[INFO\] first\n\[Worker\] \[WARN\] second\n$/,
  );

  // An application that this one started inherits the mark, and empties the log all the same.
  (await loadLogger()).initLogger();
  // One header line plus the empty string after its line break makes two.
  expect(lines().split('\n')).toHaveLength(2);
});

it('writes data after the message', async () => {
  const logger = (await loadLogger()).createLogger('Placer');
  const loop: Record<string, unknown> = {};
  loop.itself = loop;
  for (const data of [undefined, 0, false, {}, { sheet: [1] }, loop]) logger.debug('m', data);
  expect(lines().split('\n').slice(1).join('\n')).toBe(
    ['', ' 0', ' false', '\n  {}', '\n  {\n    "sheet": [\n      1\n    ]\n  }', ' [Unstringifiable data]']
      .map((text) => `[Placer] [DEBUG] m${text}\n`)
      .join(''),
  );
  expect(shown).toHaveBeenCalledTimes(1); // That the file was emptied.
});

it('never fails its caller, and tries again', async () => {
  rmSync(file, { force: true });
  // A directory at the log's path makes `rmSync` throw without `recursive`, so the mark stays
  // unset and the next write starts the log again.
  mkdirSync(file);
  const logger = (await loadLogger()).createLogger('Placer');
  logger.fileOnly('lost');
  rmdirSync(file);
  logger.fileOnly('kept');
  expect(lines()).toMatch(/Started: .+\n\[Placer\] \[INFO\] kept\n$/);
});
