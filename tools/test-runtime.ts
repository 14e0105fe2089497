import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterAll } from 'vitest';
import { useUnicodeNames } from '../app/host/desktop/unicodeNames.ts';
import { setRuntime } from '../app/node/runtime.ts';

/** Tests run against the built application, each file with a user data folder of its own. */
const dist = join(dirname(dirname(fileURLToPath(import.meta.url))), 'dist');
const userDataDir = mkdtempSync(join(tmpdir(), 'moxtrel-test-'));

setRuntime({
  isPackaged: true,
  version: '0.0.0-test',
  appDir: join(dist, 'app'),
  resourcesDir: join(dist, 'resources'),
  userDataDir,
});

useUnicodeNames();

afterAll(() => {
  try {
    rmSync(userDataDir, { recursive: true, force: true });
  } catch (error) {
    // Windows deletes no file that is still open, such as a database.
    if (process.platform !== 'win32') throw error;
  }
});
