import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';

const here = dirname(fileURLToPath(import.meta.url));

/** For tests: makes a script that may import the modules beside this one runnable in a process of its own. */
export async function scriptForProcess(contents: string): Promise<{ path: string; remove(): Promise<void> }> {
  const path = join(here, '../../../node_modules/.cache/tests', `${randomUUID()}.mjs`);
  const stdin = { contents, resolveDir: here, loader: 'ts' } as const;
  await build({ stdin, outfile: path, bundle: true, platform: 'node', format: 'esm', packages: 'external' });
  return { path, remove: () => rm(path) };
}
