import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { IntakeJobSnapshot } from '../../../shared/intake/intakeJobs.ts';
import { IntakeJobTracker } from './IntakeJobTracker.ts';

let sent: IntakeJobSnapshot[];
let changes: string[];
let jobs: IntakeJobTracker;

beforeEach(() => {
  vi.useFakeTimers();
  sent = [];
  changes = [];
  jobs = new IntakeJobTracker({
    notify: (snapshot) => {
      sent.push(snapshot);
      throw new Error('no window');
    },
    onChange: (event, job) => {
      changes.push(`${event} ${job.id} ${job.state}`);
      if (job.summary) job.summary.level = 'changed by the listener';
    },
  });
});
afterEach(() => vi.useRealTimers());

test('a batch counts files, not jobs, and ends a moment after the last one', () => {
  const first = jobs.add('download', { file: 'a.pdf', folder: '/in' });
  const second = jobs.add('download', { file: 'b.zip', folder: '/in' });
  jobs.start(first, 'copy');
  jobs.finish(first, 'done');
  jobs.finish(second, 'failed');
  vi.advanceTimersByTime(1499);
  expect(sent.at(-1)).toMatchObject({ batch: { done: 2 } });
  const inspect = jobs.add('inspect', { fileKey: first, file: 'a.pdf', folder: '/in' });
  const fix = jobs.add('structfix', { fileKey: first });
  vi.advanceTimersByTime(5000);
  expect(sent.at(-1)).toMatchObject({ active: true, batch: { id: 'b1', total: 2, done: 1, failed: 1 } });

  jobs.finish(fix, 'done', { status: 'created', outPath: '/in/s.pdf' });
  jobs.finish(inspect, 'done', { level: 'danger', final: { path: '/in/a_보정.pdf' } });
  jobs.finish(inspect, 'failed');
  vi.advanceTimersByTime(1500);
  const ended = { id: 'b1', total: 2, done: 2, failed: 1, danger: 1, folders: ['/in'] };
  const copies = { fixedFiles: ['/in/a_보정.pdf'], structFiles: ['/in/s.pdf'], spotFiles: [] };
  expect(sent.at(-1)).toMatchObject({ active: false, batch: null, batchEnded: { ...ended, ...copies } });

  expect(jobs.refinish(inspect, 'done', { final: { path: '/in/a_보정.pdf', exists: true } })).toBe(true);
  expect(jobs.jobsWhere((job) => job.id === inspect)[0]?.summary).toMatchObject({ level: 'danger' });
  expect(jobs.batchIdOf(jobs.add('download'))).toBe('b2');
  vi.advanceTimersByTime(600_000);
  expect(jobs.snapshot()).toMatchObject({ lastBatch: ended, jobs: [{ batchId: 'b2' }] });
  expect(jobs.refinish(inspect, 'done')).toBe(false);
  expect(sent.map(({ seq }) => seq)).toEqual([...sent.keys()].map((index) => index + 1));
});

test('a batch whose jobs had nothing to do ends too', () => {
  const job = jobs.add('unzip');
  jobs.drop(job);
  jobs.drop(job);
  vi.advanceTimersByTime(1500);
  expect(sent.at(-1)).toMatchObject({ batchEnded: { total: 0 } });
  expect(changes).toEqual(['add j1 queued', 'drop j1 queued']);
});

test('progress is told now and then, and only where the total is known', () => {
  const job = jobs.add('inspect');
  jobs.progress(job, 'open', 1, 2);
  jobs.start(job);
  vi.advanceTimersByTime(1);
  for (const total of [0, '9', 8]) jobs.progress(job, 'pages', undefined, total);
  vi.advanceTimersByTime(498);
  expect(sent).toHaveLength(1);
  vi.advanceTimersByTime(2);
  expect(sent).toHaveLength(2);
  expect(sent[1]?.jobs[0]).toMatchObject({ phase: 'pages', progress: { done: 0, total: 8 } });
  jobs.progress(job, null, 1, undefined);
  expect(jobs.snapshot().jobs[0]).toMatchObject({ phase: 'pages', progress: null });
});

test('a change is told at once, unless there are many jobs', () => {
  const add = (count: number) => {
    for (let added = 0; added < count; added += 1) jobs.add('download');
  };
  add(200);
  vi.advanceTimersByTime(1);
  expect(sent.map((snapshot) => snapshot.jobs.length)).toEqual([200]);
  jobs.progress('j1', null, 1, 2);
  jobs.start('j1');
  vi.advanceTimersByTime(1);
  expect(sent).toHaveLength(2);

  add(200);
  vi.advanceTimersByTime(49);
  expect(sent).toHaveLength(2);
  vi.advanceTimersByTime(2);
  expect(sent.at(-1)?.jobs).toHaveLength(400);
  expect(changes).toHaveLength(401);
});
