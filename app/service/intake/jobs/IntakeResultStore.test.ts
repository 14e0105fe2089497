import { mkdir, readdir, readFile, rename, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { beforeEach, expect, test, vi } from 'vitest';
import { runtime } from '../../../node/runtime.ts';
import type { IntakeRef } from '../../../shared/intake/intakeJobs.ts';
import { localParts, utcStamp } from '../../../shared/intake/localTime.ts';
import { intakeRow } from '../../../shared/intake/orderRow.ts';
import { IntakeJobTracker } from './IntakeJobTracker.ts';
import { IntakeResultStore } from './IntakeResultStore.ts';

const now = Date.now();
const monthAgo = (days: number) => {
  const { y, mo } = localParts(new Date(now - days * 86_400_000));
  return `${y}-${mo}`;
};
const month = monthAgo(0);

let folder: string;
let count = 0;
beforeEach(() => {
  folder = join(runtime().userDataDir, `results${count++}`);
});

/** What one run of the application has. */
function run() {
  const changed: string[] = [];
  const warnings: unknown[][] = [];
  const logger = { ...console, warn: (...words: unknown[]) => void warnings.push(words) };
  const results = new IntakeResultStore({ folder, logger, changed: ({ key }) => changed.push(key) });
  const jobs = new IntakeJobTracker({ onChange: (event, job) => void results.applyJob(event, job) });
  return { results, jobs, changed, warnings };
}

const submission = (id: string, fields: Partial<IntakeRef> = {}): IntakeRef => ({
  ...intakeRow({ submit_id: id, submitted_at: utcStamp(now) }),
  order_product_option: '',
  ...fields,
});

test('a file keeps all its jobs under the name that it gets at last', async () => {
  const { results, jobs, changed } = run();
  const about = { folder: '/in', intake: submission('7/1') };
  const download = jobs.add('download', { ...about, file: 'a.pdf', contentCode: 'c1', origName: 'A.PDF' });
  jobs.start(download);
  expect(await results.load('7_1')).toMatchObject({ submit_id: '7/1', files: {}, folder: '/in' });

  const inspect = jobs.add('inspect', { ...about, fileKey: download, file: 'a (1).pdf', path: '/in/a (1).pdf' });
  jobs.finish(download, 'done', null, { file: 'a (1).pdf', path: '/in/a (1).pdf' });
  jobs.update(download, { file: 'a_4p.pdf', path: '/in/a_4p.pdf' });
  jobs.finish(inspect, 'done', { level: 'ok' });
  await results.markProcessed({ ...about, fileKey: download, contentCode: 'c1' }, '/records/c1.json');
  await results.patchJob('7_1', 'a_4p.pdf', 'printcopy', { state: 'done', summary: { status: 'ok' } });
  await results.flush();

  expect(JSON.parse(await readFile(join(folder, month, '7_1.json'), 'utf8'))).toMatchObject({
    schema: 1,
    pending: {},
    files: {
      'a_4p.pdf': {
        path: '/in/a_4p.pdf',
        content_code: 'c1',
        orig_name: 'A.PDF',
        processed: true,
        record: '/records/c1.json',
        jobs: {
          download: { state: 'done' },
          inspect: { state: 'done', summary: { level: 'ok' } },
          printcopy: { queuedAt: null, summary: { status: 'ok' } },
        },
      },
    },
  });
  expect(Object.keys((await results.load('7_1'))!.files)).toEqual(['a_4p.pdf']);
  await vi.waitFor(() => expect(changed).toEqual(['7_1']));

  jobs.start(jobs.add('download', { ...about, file: 'a_4p.pdf' }));
  expect((await results.load('7_1'))!.files['a_4p.pdf']).toMatchObject({ processed: true });
  jobs.finish('j3', 'done');
  expect((await results.load('7_1'))!.files['a_4p.pdf']).not.toHaveProperty('processed');
});

test('what the last run left unfinished is interrupted, and goes on when the file is received again', async () => {
  const before = run();
  const about = { file: 'constructor', intake: submission('8') };
  before.jobs.start(before.jobs.add('download', about));
  await before.results.flush();

  const { results, jobs } = run();
  const [interrupted] = Object.values((await results.load('8'))!.pending);
  expect(interrupted?.jobs.download).toMatchObject({ state: 'interrupted', endedAt: expect.any(Number) });

  const download = jobs.add('download', about);
  jobs.finish(download, 'done');
  expect(await results.load('8')).toMatchObject({ pending: {}, files: { constructor: { jobs: { download: {} } } } });
  jobs.drop(download);
  await results.flush();
  expect(await readdir(join(folder, month))).toEqual([]);
});

test.each(['done', 'running'] as const)(
  'a file that was announced twice is finished after a restart, when its first download was %s',
  async (state) => {
    const before = run();
    const about = { file: 'a.pdf', intake: submission('11'), contentCode: 'c1' };
    const first = before.jobs.add('download', about);
    before.jobs.add('download', about); // It waits for its turn.
    if (state === 'done') {
      before.jobs.finish(first, 'done', null, { file: 'a_2p.pdf' });
      before.jobs.add('doubira', { ...about, fileKey: first });
    }
    await before.results.flush();

    const { results, jobs } = run();
    if (state !== 'done') {
      await results.forgetFile('11', `${before.results.run}:${first}`); // The application goes on with it.
      jobs.finish(jobs.add('download', { ...about, file: 'a_2p.pdf' }), 'done');
    }
    const { files, pending } = (await results.load('11'))!;
    expect([Object.keys(files), Object.keys(pending)]).toEqual([['a_2p.pdf'], []]);
    expect(Object.values(files['a_2p.pdf']!.jobs).map(({ state }) => state)).toEqual(['done']);
  },
);

// Windows lets users make no such link.
test.skipIf(process.platform === 'win32')(
  'a record that can’t be read just now is not written over, and one that is damaged is set aside',
  async () => {
    const before = run();
    for (const id of ['9', '10'])
      before.jobs.finish(before.jobs.add('download', { file: 'a', intake: submission(id) }), 'done');
    await before.results.flush();
    const path = join(folder, month, '9.json');
    await rename(path, `${path}.kept`);
    await symlink(path, path); // It leads to itself: there is something that can't be read.
    await writeFile(join(folder, month, '10.json'), '{"files":{"a"');

    const { results, jobs, warnings } = run();
    for (const id of ['9', '10']) jobs.finish(jobs.add('download', { file: 'b', intake: submission(id) }), 'done');
    await wait(50);
    await rename(`${path}.kept`, path);
    await results.flush();
    expect(Object.keys((await results.load('9'))!.files)).toEqual(['a', 'b']);
    expect(Object.keys((await results.load('10'))!.files)).toEqual(['b']);
    const aside = (await readdir(join(folder, month))).find((name) => name.startsWith('10.json.unreadable'));
    expect(await readFile(join(folder, month, aside!), 'utf8')).toBe('{"files":{"a"');
    expect(warnings).toEqual([]);
  },
);

test('records are found by month, forgotten on request, and deleted after half a year', async () => {
  await mkdir(join(folder, month), { recursive: true });
  await writeFile(join(folder, month, '1.json.ab12.tmp'), '{');
  for (const days of [0, 60, 250]) {
    await mkdir(join(folder, monthAgo(days)), { recursive: true });
    await writeFile(join(folder, monthAgo(days), `${days}.json`), '{"files":{}}');
  }
  const { results, jobs } = run();
  expect(await results.keys()).toEqual(['60', '0']);
  expect(await results.keys({ monthFrom: month })).toEqual(['0']);
  expect(await readdir(join(folder, month))).toEqual(['0.json']);
  expect((await readdir(folder)).sort()).toEqual([monthAgo(60), month]);

  jobs.add('download', { file: 'a' });
  jobs.add('download', { file: 'a', folder: '/in' });
  expect(await results.keys()).toHaveLength(2);
  await wait(10);
  const [, , ofFolder] = await results.keys();
  expect(ofFolder).toMatch(/^f_[0-9a-f]{20}$/);
  expect(await Promise.all([results.remove(ofFolder!), results.remove('60'), results.remove('none')])).toEqual([
    true,
    true,
    false,
  ]);
  await results.flush();
  expect(await results.keys()).toEqual(['0']);
  expect(await readdir(join(folder, monthAgo(60)))).toEqual([]);
});
