// Lets the tools use a module of the application without building all of it.
import { mkdirSync, renameSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { build } from 'esbuild';
import { nodeBundle } from './bundles.js';

const root = dirname(dirname(fileURLToPath(import.meta.url)));

/** @param {string} file path from the repository's root @returns {Promise<any>} */
export async function importTypeScript(file) {
  const folder = join(root, 'node_modules', '.cache', 'tools');
  mkdirSync(folder, { recursive: true });
  const outfile = join(folder, `${file.replaceAll('/', '-')}.mjs`);
  // Others may use the same module at this moment: it takes its place whole.
  const whole = `${outfile}.${process.pid}`;
  await build({
    ...nodeBundle,
    entryPoints: [join(root, file)],
    outfile: whole,
    packages: 'external',
    logLevel: 'error',
  });
  renameSync(whole, outfile);
  return import(`${pathToFileURL(outfile).href}?${Date.now()}`);
}
