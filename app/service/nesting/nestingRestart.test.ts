import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { copyFileSync, existsSync, mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, it, vi } from 'vitest';
import { makePdf } from '../../../engine/testing/makePdf.ts';
import { Database } from '../../node/Database.ts';
import { runtime } from '../../node/runtime.ts';
import { killEngineProcesses } from '../engine/engineProcesses.ts';
import { workFolderPath } from '../settings/workFolders.ts';

const { userDataDir } = runtime();
const dropFolder = join(userDataDir, 'drop');
const workFolder = workFolderPath('hotfolder');
const names = ['a', 'b', 'c', 'd'];

let application: ChildProcess;

/** An application that nests whatever waits, two copies of each part, and accepts every sheet. */
function startApplication(): void {
  const script = `
    const { importTypeScript } = await import('./tools/importTypeScript.js');
    const { startNestingRoad } = await importTypeScript('app/service/nesting/nestingStage.ts');
    const road = await startNestingRoad(${JSON.stringify(dropFolder)});
    for (let least = process.argv[1]; ; least = 1) {
      const parts = await road.readyParts(least);
      const items = parts.map(({ job_id, folder_path }) => ({ uuid: job_id, folderPath: folder_path, quantity: 2 }));
      await road.confirm(await road.nest(items));
    }`;
  const parts = String(readdirSync(dropFolder).length || 1);
  application = spawn(process.execPath, ['--input-type=module', '-e', script, parts], { stdio: 'ignore' });
}

async function killApplication(): Promise<void> {
  application.kill('SIGKILL');
  await once(application, 'exit');
}

afterAll(async () => {
  await killApplication();
  killEngineProcesses();
});

function filesIn(folder: string, name = /./): string[] {
  if (!existsSync(folder)) return [];
  const files = readdirSync(folder, { recursive: true }).map((file) => join(folder, String(file)));
  return files.filter((file) => name.test(file));
}

function records() {
  const database = new Database(join(userDataDir, 'moxtrel_qk.db'), { readOnly: true });
  const rows = database.prepare('SELECT original_name, part_count FROM nesting_records ORDER BY original_name').all();
  const sheets = database.prepareColumn('SELECT output_path FROM nesting_sheet_info').all();
  database.close();
  return { rows, sheets };
}

it('nests every part once, though the application is killed at each stage of its way', async () => {
  mkdirSync(dropFolder);
  const good = makePdf(join(userDataDir, 'good.pdf'), { size: [200, 100], content: '40 20 100 60 re f' });
  for (const name of names) copyFileSync(good, join(dropFolder, `${name}.pdf`));

  const runs = join(workFolder, 'processing/nesting');
  for (const sign of [/_group_1\.svg$/, /nested\.pdf$/, /confirmation\.json$/]) {
    startApplication();
    await vi.waitFor(() => expect(filesIn(runs, sign), String(sign)).not.toEqual([]), { interval: 1 });
    await killApplication();
  }

  startApplication();
  await vi.waitFor(() => expect(readdirSync(join(workFolder, 'queued'))).toEqual([]));
  await vi.waitFor(() => expect(filesIn(runs)).toEqual([]));
  const { rows, sheets } = records();
  expect(rows).toEqual(names.map((name) => ({ original_name: `${name}.pdf`, part_count: 2 })));
  expect(filesIn(join(workFolder, 'output'), /\.pdf/)).toEqual(sheets);
});
