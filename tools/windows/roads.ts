// The roads that files take through the application, on Windows paths: tests of services and engine run on the Node.js
// of Windows with the Windows build, under Wine. `npm run test:windows:roads -- <file or folder> …` runs others.
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, cpSync, openSync, readSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { root } from '../target.js';
import { endWine, prepareWine, startInWine, windowsNode } from './wine.ts';

const ROADS = ['app/service/hotfolder/hotFolderRoad'];

/** Beside the modules of Windows, where Node.js finds them. */
const place = join(root, '.cache/windows');

prepareWine();
execFileSync(process.execPath, [join(root, 'tools/build.js'), '--windows'], { stdio: 'inherit' });
for (const name of ['app', 'engine', 'tools', 'dist']) rmSync(join(place, name), { recursive: true, force: true });
for (const name of ['app', 'engine', 'tools']) cpSync(join(root, name), join(place, name), { recursive: true });
symlinkSync(join(root, 'dist/windows'), join(place, 'dist'));
process.exitCode = await runTests(process.argv.length > 2 ? process.argv.slice(2) : ROADS);
endWine();

async function runTests(files: readonly string[]): Promise<number> {
  // Node.js ends there when its output is a pipe, as that of this script may be.
  const log = join(place, 'roads.log');
  const output = openSync(log, 'w');
  const options = ['run', '--config', 'tools/windows/roads.config.ts', '--reporter=default', '--reporter=json'];
  const vitest = startInWine(
    windowsNode,
    ['node_modules/vitest/vitest.mjs', ...options, '--outputFile=roads.json', ...files],
    { cwd: place, stdio: ['ignore', output, output] },
  );
  const input = openSync(log, 'r');
  const show = () => {
    const part = Buffer.alloc(1 << 16);
    for (let length = 1; length > 0; ) {
      length = readSync(input, part);
      process.stdout.write(part.subarray(0, length));
    }
  };
  const timer = setInterval(show, 500);
  const [exitCode] = await once(vitest, 'exit');
  clearInterval(timer);
  show();
  for (const file of [output, input]) closeSync(file);
  return exitCode ?? 1;
}
