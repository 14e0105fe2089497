// npm run bench: measures what should be fast and prints one line for each figure.
// Every `bench.ts` of the project names its own figures; an argument picks those whose name holds it.
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { importTypeScript } from './importTypeScript.js';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const dist = join(root, 'dist');
const wanted = process.argv[2] ?? '';
const userDataDir = mkdtempSync(join(tmpdir(), 'moxtrel-bench-'));
process.env['QK_RUNTIME'] = JSON.stringify({
  isPackaged: true,
  version: 'bench',
  appDir: join(dist, 'app'),
  resourcesDir: join(dist, 'resources'),
  userDataDir,
});

for (const file of benchFiles()) {
  const { benchmarks } = await importTypeScript(file);
  for (const { name, run } of benchmarks) {
    if (!name.includes(wanted)) continue;
    try {
      const { value, unit, ratio } = await run();
      console.log(`${name}: ${value} ${unit}${ratio ? ` (${rounded(ratio)}× baseline)` : ''}`);
    } catch (error) {
      process.exitCode = 1;
      console.log(`${name}: failed: ${error instanceof Error ? error.message : error}`);
    }
  }
}
rmSync(userDataDir, { recursive: true, force: true });
// Kept workers and child processes would hold the program open for a while.
process.exit();

function benchFiles() {
  return ['app', 'engine'].flatMap((folder) =>
    readdirSync(join(root, folder), { recursive: true })
      .map((file) => join(folder, String(file)))
      .filter((file) => /(^|[\\/])bench\.ts$/.test(file))
      .sort(),
  );
}

/** @param {number} ratio */
function rounded(ratio) {
  return ratio >= 10 ? Math.round(ratio).toLocaleString('en') : ratio.toFixed(1);
}
