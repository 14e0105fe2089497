// The roads that files take through the application, on Windows paths: tests of services and engine run on the Node.js
// of Windows with the Windows build, under Wine. With names of files or folders behind it, it runs those of their tests.
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, cpSync, openSync, readSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { root } from '../target.js';
import { endWine, prepareWine, startInWine, windowsNode } from './wine.ts';

const ROADS = [
  // From the hot folder to the delivered sheet, the application killed at each stage.
  'app/service/hotfolder/restart.test.ts',
  'app/service/nesting/nestingRoad.test.ts',
  'app/service/nesting/nestingRestart.test.ts',
  'app/service/sticker/stickerRoad.test.ts',
  // From the web service into the shop's folders, and from the PC.
  'app/service/intake/orders/orderRoad.test.ts',
  'app/service/intake/shopDay.test.ts',
  'app/service/intake/archives/archiveRoad.test.ts',
  'app/service/intake/direct',
  // From a book to its press sheets.
  'app/service/impose',
  // What only Windows does to names, folders and processes.
  'app/node',
  'app/service/base',
  'app/service/engine',
  'app/shared/intake',
  'app/host/chromium/browser/menuEntries.test.ts',
];

/** Beside the modules of Windows, where Node.js finds them. */
const place = join(root, '.cache/windows');

await prepareWine();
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
