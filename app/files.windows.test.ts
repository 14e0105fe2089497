import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { drives, startInWine, windowsNode, windowsPath } from '../tools/windows/wine.ts';
import { scriptForProcess } from './host/desktop/testProcess.ts';
import { exitOf } from './testApplication.ts';

test('files that a virus scanner or a viewer holds for a moment are replaced and moved when they are free', async () => {
  const folder = mkdtempSync(join(drives.C, 'held '));
  const script = await scriptForProcess(`
    import { existsSync, readFileSync, writeFileSync } from 'node:fs';
    import { Worker } from 'node:worker_threads';
    import { renameWhenFree as renameSync } from '../../node/filesNow.ts';
    import { removeWhenFree, renameWhenFree, replaceFile } from '../../node/files.ts';

    /** Lets nobody else in for that long: 0x10000000 stands for that on Windows. */
    const hold = (path) => new Promise((resolve) => {
      writeFileSync(path, 'old');
      const code = \`
        const { openSync, closeSync } = require('node:fs');
        const file = openSync(\${JSON.stringify(path)}, 0x10000002);
        require('node:worker_threads').parentPort.postMessage('held');
        setTimeout(() => closeSync(file), 400);\`;
      new Worker(code, { eval: true }).once('message', () => resolve(path));
    });
    const refusal = async (work) => { try { await work(); return 'nothing'; } catch ({ code }) { return code; } };

    const refused = await refusal(async () => writeFileSync(await hold('proof'), ''));
    await replaceFile(await hold('settings.json'), 'new');
    await renameWhenFree(await hold('part'), 'sheet.pdf');
    renameSync(await hold('part of the engine'), 'book.pdf');
    await removeWhenFree(await hold('leftover'));
    const content = ['settings.json', 'sheet.pdf', 'book.pdf'].map((path) => readFileSync(path, 'utf8'));
    writeFileSync('result.json', JSON.stringify({ refused, content, isLeft: existsSync('leftover') }));
  `);
  try {
    expect(await exitOf(startInWine(windowsNode, [windowsPath(script.path)], { cwd: folder }))).toBe(0);
    expect(JSON.parse(readFileSync(join(folder, 'result.json'), 'utf8'))).toEqual({
      refused: 'EBUSY',
      content: ['new', 'old', 'old'],
      isLeft: false,
    });
  } finally {
    await script.remove();
    rmSync(folder, { recursive: true });
  }
});
