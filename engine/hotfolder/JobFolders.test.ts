/*
 * Runs `JobFolders` on real temporary folders, with a layer over `node:fs` that can stop all
 * changes after a set number of steps or pretend that the hot folder lies on another drive. The
 * main test kills `take` at each step in turn, starts again as a watcher would, and expects
 * exactly one whole job and nothing left over. The other tests cover unusual names and files that
 * are refused. The test's own calls pass through the same layer, so `stepsLeft` must be unlimited
 * whenever the test itself sets up or cleans.
 */
import type * as fs from 'node:fs';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { JobFolders } from './JobFolders.ts';

/** Stands between the code and the disk: a process that is killed does nothing more from some step on. */
const disk = vi.hoisted(() => ({ stepsLeft: Number.POSITIVE_INFINITY, hasTwoDrives: false }));

vi.mock('node:fs', async (importOriginal) => {
  const real = await importOriginal<typeof fs>();
  const step = () => {
    // The count stays at 0, so every later step fails too. With a single error the clean-up in
    // `take` would still run, and a failure that `#removeSidecar` swallows would go unnoticed.
    if (disk.stepsLeft <= 0) throw new Error('killed');
    disk.stepsLeft--;
  };
  const watched = Object.fromEntries(
    (['mkdirSync', 'writeFileSync', 'rmSync', 'createReadStream'] as const).map((name) => [
      name,
      (...args: unknown[]) => {
        step();
        return (real[name] as (...args: unknown[]) => unknown)(...args);
      },
    ]),
  );
  const renameSync: typeof real.renameSync = (from, to) => {
    step();
    // Only moves out of the hot folder cross drives; those from `staging` to `queued` stay within
    // the work folder. The error code is the one that makes `moveFile` copy instead.
    const isFromHotFolder = String(from).includes('hot folder');
    if (disk.hasTwoDrives && isFromHotFolder) throw Object.assign(new Error('other drive'), { code: 'EXDEV' });
    real.renameSync(from, to);
  };
  return { ...real, ...watched, renameSync };
});

const root = mkdtempSync(join(tmpdir(), 'job-folders-'));
const hotFolder = join(root, 'hot folder');
const work = join(root, 'work');
afterAll(() => rmSync(root, { recursive: true }));

beforeEach(() => {
  // This must come first, as the removals below count as steps.
  disk.stepsLeft = Number.POSITIVE_INFINITY;
  rmSync(hotFolder, { recursive: true, force: true });
  rmSync(work, { recursive: true, force: true });
  for (const folder of [hotFolder, join(work, 'queued')]) mkdirSync(folder, { recursive: true });
});

const start = () => new JobFolders(hotFolder, work, ['.pdf']);
const jobs = () => readdirSync(join(work, 'queued'));

/** What a watcher does when it starts again. */
async function startAgain(name: string) {
  const folders = start();
  // What was begun must be finished before the hot folder is looked at: it removes a source that
  // outlived its copy, which would otherwise be taken a second time.
  const reported = folders.finishBegun();
  if (existsSync(join(hotFolder, name))) reported.push(await folders.take(name));
  return reported;
}

test.each([false, true])('a process killed at any step loses and doubles no file (two drives: %s)', async (two) => {
  disk.hasTwoDrives = two;
  let wasKilled = true;
  let steps = 0;
  // Round 0 fails at the very first step, round 1 at the second, and so on until `take` gets
  // through; that last round is checked as well.
  for (; wasKilled; steps++) {
    rmSync(work, { recursive: true, force: true });
    writeFileSync(join(hotFolder, 'part.pdf'), 'content');
    writeFileSync(join(hotFolder, 'part.pdf.moxtrel.json'), '{"origin":"web","order_code":"A-1","qty":30}');
    const folders = start();
    disk.stepsLeft = steps;
    wasKilled = await folders.take('part.pdf').then(
      () => false,
      () => true,
    );
    disk.stepsLeft = Number.POSITIVE_INFINITY;

    const reported = await startAgain('part.pdf');
    const [job = ''] = jobs();
    expect(jobs(), `killed at step ${steps}`).toHaveLength(1);
    // A job that was queued, but not reported, is found by the application.
    const once = [{ job: expect.objectContaining({ job_id: job, original_name: 'part.pdf' }) }];
    // Nothing is reported when the job was already queued before the new start, as in the last
    // round.
    expect([once, []], `killed at step ${steps}`).toContainEqual(reported);
    expect(readdirSync(join(work, 'queued', job)).sort()).toEqual(['original.pdf', 'ticket.json']);
    expect(readFileSync(join(work, 'queued', job, 'original.pdf'), 'utf8')).toBe('content');
    expect(JSON.parse(readFileSync(join(work, 'queued', job, 'ticket.json'), 'utf8'))).toMatchObject({
      origin: 'web',
      order: { order_code: 'A-1' },
      qty: 30,
    });
    expect([...readdirSync(hotFolder), ...readdirSync(join(work, 'staging'))]).toEqual([]);
  }
  // Guards against a loop that ends early because the steps are not being counted.
  expect(steps).toBeGreaterThan(5);
});

test('takes the order along whatever the name: in letters of several parts, or too long for an order to be there', async () => {
  const spelled = '스티커.pdf'.normalize('NFD');
  // With the ending of its order the long name would have 254 + 13 = 267 characters, more than the
  // 255 that common file systems allow.
  for (const name of [spelled, `${'x'.repeat(250)}.pdf`]) writeFileSync(join(hotFolder, name), '');
  writeFileSync(join(hotFolder, `${spelled}.moxtrel.json`), '{"origin":"web"}');
  const folders = start();
  // The names are read back from the disk, as a watcher gets them, in whatever spelling the file
  // system gives.
  for (const name of readdirSync(hotFolder).filter((name) => name.endsWith('.pdf'))) await folders.take(name);
  expect(readdirSync(hotFolder)).toEqual([]);
  expect(jobs()).toHaveLength(2);
});

test('a file of no use here is set aside under a name of its own', async () => {
  const folders = start();
  for (const content of ['first', 'second']) {
    writeFileSync(join(hotFolder, 'list.txt'), content);
    expect(await folders.take('list.txt')).toEqual({ refused: 'list.txt' });
  }
  // The first file keeps its name in `bins`; the second finds it in use and gets a number.
  expect(readFileSync(join(work, 'bins', 'list (1).txt'), 'utf8')).toBe('second');
  expect(jobs()).toEqual([]);
});
