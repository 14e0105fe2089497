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

const print = process.stdout.write.bind(process.stdout);
// What the measured code tells its logs is no figure.
process.stdout.write = process.stderr.write = () => true;

for (const file of benchFiles()) {
  const { benchmarks } = await importTypeScript(file);
  for (const { name, run } of benchmarks) {
    if (!name.includes(wanted)) continue;
    try {
      const { value, unit, ratio } = await run();
      print(`${name}: ${rounded(value)} ${unit}${ratio ? ` (${rounded(ratio)}× baseline)` : ''}\n`);
    } catch (error) {
      process.exitCode = 1;
      print(`${name}: failed: ${error instanceof Error ? error.message : error}\n`);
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

/** @param {number} value */
function rounded(value) {
  return value >= 100 ? Math.round(value).toLocaleString('en') : String(Number(value.toPrecision(3)));
}
