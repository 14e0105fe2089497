/*
 * Runs the built engine as a watcher in a real process tree: this test starts an application,
 * which starts the watcher and passes on its own output. Killing the application must end the
 * watcher, and the events collected until then are checked. The engine has to be built first,
 * since the bundle under dist is what runs.
 */
import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import type { WatcherEvent } from '../../app/shared/engineCommands.ts';

const engine = resolve(import.meta.dirname, '../../dist/resources/python/engine.js');
const root = mkdtempSync(join(tmpdir(), 'watch-'));
const [hotFolder, work] = [join(root, 'in'), join(root, 'work')];
afterAll(() => rmSync(root, { recursive: true }));

test('tells of each part and of the end of a burst, and ends when the application is killed', async () => {
  mkdirSync(hotFolder);
  for (const name of ['a.pdf', 'b.PDF', 'c.pdf']) writeFileSync(join(hotFolder, name), `${name} %%EOF`);
  // Its ending is not among the allowed ones, so it must be neither counted nor taken.
  writeFileSync(join(hotFolder, 'd.pdf.part'), '');
  const payload = { type: 'watch_hotfolder', hotfolder_path: hotFolder, work_path: work, allowed_exts: ['.pdf'] };
  // The payload is turned into JSON twice: once as the argument for the engine, once more as a
  // string literal in this script. The watcher is detached, so it does not simply end along with
  // its parent.
  const startWatcher = `
    const { spawn } = require('node:child_process');
    const env = { ...process.env, MOXTREL_PARENT_PID: String(process.pid) };
    const args = [${JSON.stringify(engine)}, 'convert', '--json', ${JSON.stringify(JSON.stringify(payload))}];
    spawn(process.execPath, args, { env, detached: true, stdio: ['ignore', 'inherit', 'ignore'] });`;
  const application = spawn(process.execPath, ['-e', startWatcher], { stdio: ['ignore', 'pipe', 'inherit'] });

  let output = '';
  application.stdout.on('data', (chunk) => {
    output += chunk;
    // All output so far is searched, as a chunk may end in the middle of a line.
    if (output.includes('"inbox_files":0')) application.kill('SIGKILL');
  });
  // The watcher holds the other end of this output: it ends when the watcher has ended.
  await new Promise((done) => application.stdout.once('close', done));

  const events: WatcherEvent[] = output
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line));
  expect(events.map(({ event }) => event)).toEqual(['summary', 'queued', 'queued', 'queued', 'summary']);
  expect(events[0]).toMatchObject({ payload: { summary: { inbox_files: 3 } } });
  expect(events[2]).toMatchObject({ payload: { original_name: 'b.PDF', source_type: 'pdf' } });
  expect(events[4]).toMatchObject({ totals: { files_enqueued: 3 } });
  expect(readdirSync(hotFolder)).toEqual(['d.pdf.part']);
});
