import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { makePdf } from '../../../engine/testing/makePdf.ts';
import { Database } from '../../node/Database.ts';
import { runtime } from '../../node/runtime.ts';
import type { JobRow } from '../../shared/jobs.ts';
import { killEngineProcesses } from '../engine/engineProcesses.ts';
import { workFolderPath } from '../settings/workFolders.ts';
import { startHotFolderProcess } from './hotFolderStage.ts';
import { jobFiles, queuedJobIds, readTicket } from './jobFolders.ts';

const { userDataDir } = runtime();
const dropFolder = join(userDataDir, 'drop');
const workPath = workFolderPath('hotfolder');

let application: ChildProcess;

function startApplication(): void {
  application = startHotFolderProcess(dropFolder);
}

async function endApplication(how: 'SIGTERM' | 'SIGKILL'): Promise<void> {
  application.kill(how);
  await once(application, 'exit');
}

beforeEach(() => {
  for (const folder of [dropFolder, workPath]) rmSync(folder, { recursive: true, force: true });
  for (const name of readdirSync(userDataDir)) if (name.startsWith('moxtrel_qk')) rmSync(join(userDataDir, name));
  mkdirSync(dropFolder);
});
afterEach(async () => {
  await endApplication('SIGKILL');
  killEngineProcesses();
});

const good = makePdf(join(userDataDir, 'good.pdf'), { size: [200, 100], content: '40 20 100 60 re f' });
const drop = (name: string) => copyFileSync(good, join(dropFolder, name));

/** Each part by the name of its file. */
async function parts(): Promise<string[]> {
  const database = new Database(join(userDataDir, 'moxtrel_qk.db'), { readOnly: true });
  const rows = new Map(
    database
      .prepare<[], JobRow>('SELECT * FROM jobs')
      .all()
      .map((row) => [row.job_id, row]),
  );
  database.close();
  const jobIds = await queuedJobIds(workPath);
  expect([...rows.keys()]).toEqual(expect.arrayContaining(jobIds));
  const states = jobIds.map(async (jobId) => {
    const { ticket, thumb, flattened } = jobFiles(workPath, jobId);
    const name = readTicket(ticket)?.original_name;
    const isReady = existsSync(thumb) && existsSync(flattened);
    return `${name} ${isReady ? 'ready' : 'unfinished'} ${rows.get(jobId)?.verify_status}`.trim();
  });
  return (await Promise.all(states)).sort();
}

test('every file becomes one part, also when the application is killed in between', async () => {
  const names = Array.from({ length: 16 }, (_, index) => `part ${10 + index}.pdf`);
  names.forEach(drop);
  writeFileSync(join(dropFolder, 'slow.pdf'), readFileSync(good).subarray(0, 300)); // It is still being written.
  writeFileSync(join(dropFolder, 'broken.pdf'), '%PDF-1.4 nothing %%EOF');
  startApplication();
  const queued = join(workPath, 'queued');
  await vi.waitFor(() => expect(readdirSync(queued).length).toBeGreaterThan(3), { interval: 1 });
  await endApplication('SIGKILL');

  await vi.waitFor(() => expect(existsSync(join(dropFolder, 'part 10.pdf'))).toBe(false));
  drop('part 10.pdf'); // Another file with the name of one that was taken.
  startApplication();
  drop('slow.pdf');
  const expected = [...names, 'part 10.pdf', 'slow.pdf'].map((name) => `${name} ready auto_cutline`);
  await vi.waitFor(async () => expect(await parts()).toEqual(['broken.pdf unfinished fail', ...expected].sort()));
  expect(readdirSync(dropFolder)).toEqual([]);
});

test('a quit at any stage of the parts loses, doubles and fails none', async () => {
  const names = Array.from({ length: 12 }, (_, index) => `part ${10 + index}.pdf`);
  names.forEach(drop);
  const isThere = (file: 'folder' | 'thumb' | 'svg' | 'flattened') => async () => {
    const jobIds = await queuedJobIds(workPath);
    expect(jobIds.some((jobId) => existsSync(jobFiles(workPath, jobId)[file]))).toBe(true);
  };
  for (const stage of ['folder', 'thumb', 'svg', 'flattened'] as const) {
    startApplication();
    await vi.waitFor(isThere(stage), { interval: 1 });
    await endApplication('SIGTERM');
  }
  killEngineProcesses(); // One may still be writing an outline into the folder that goes.
  const [deleted = ''] = await queuedJobIds(workPath);
  const { folder, ticket } = jobFiles(workPath, deleted);
  const deletedName = readTicket(ticket)?.original_name;
  rmSync(folder, { recursive: true });

  startApplication();
  const expected = names.filter((name) => name !== deletedName).map((name) => `${name} ready auto_cutline`);
  await vi.waitFor(async () => expect(await parts()).toEqual(expected));
});
