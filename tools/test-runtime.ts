import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterAll, vi } from 'vitest';
import { useUnicodeNames } from '../app/host/desktop/unicodeNames.ts';
import { setRuntime } from '../app/node/runtime.ts';

/** Tests run against the built application, each file with a user data folder of its own. */
const dist = join(dirname(dirname(fileURLToPath(import.meta.url))), 'dist');
const userDataDir = mkdtempSync(join(tmpdir(), 'moxtrel-test-'));
const environment = { ...process.env };
const { waitFor } = vi;

setRuntime({
  isPackaged: true,
  version: '0.0.0-test',
  appDir: join(dist, 'app'),
  resourcesDir: join(dist, 'resources'),
  userDataDir,
});

useUnicodeNames();

// By itself it gives up after a second, in which a busy machine may not have written a file. Only what hangs takes so long.
vi.waitFor = (callback, options) =>
  waitFor(callback, typeof options === 'number' ? options : { timeout: 120_000, ...options });

afterAll(() => {
  // The process may go on to the next file, which must find nothing of this one.
  vi.waitFor = waitFor;
  vi.useRealTimers();
  vi.unstubAllGlobals();
  Reflect.deleteProperty(globalThis, '__moxtrel_config');
  vi.resetModules();
  for (const name of Object.keys(process.env)) if (!(name in environment)) delete process.env[name];
  Object.assign(process.env, environment);
  try {
    rmSync(userDataDir, { recursive: true, force: true });
  } catch (error) {
    // Windows deletes no file that is still open, such as a database.
    if (process.platform !== 'win32') throw error;
  }
});
