// npm test: sets up what is missing, checks types and style, and runs every test, the ones in the real window
// included. The test runner builds the application first. Arguments go to it.
import { spawnSync } from 'node:child_process';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { setUp } from './setup.js';

const root = dirname(dirname(fileURLToPath(import.meta.url)));

await setUp();

step('Types', 'typescript/bin/tsc', '--noEmit', '-p', 'tsconfig.json');
step('Types of the pages', 'typescript/bin/tsc', '--noEmit', '-p', 'tsconfig.page.json');
step('Style and layers', '@biomejs/biome/bin/biome', 'check', '--error-on-warnings');
step('Tests', 'vitest/vitest.mjs', 'run', ...process.argv.slice(2));

/** @param {string} name @param {string} program @param {string[]} args */
function step(name, program, ...args) {
  console.log(`— ${name}`);
  const { status } = spawnSync(process.execPath, [join(root, 'node_modules', program), ...args], {
    cwd: root,
    stdio: 'inherit',
  });
  if (status !== 0) process.exit(status ?? 1);
}
