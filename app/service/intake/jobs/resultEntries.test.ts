import { expect, test } from 'vitest';
import type { JobSummary } from '../../../shared/intake/intakeJobs.ts';
import { type IntakeResultEntry, settleOutlineEntries } from './resultEntries.ts';
import type { ResultJob, ResultJobs } from './resultRecord.ts';
import { summarizeEntries } from './summarizeEntries.ts';

const job = (state: ResultJob['state'], summary: JobSummary | null = null): ResultJob => ({
  ...{ state, summary, queuedAt: 1, startedAt: null, endedAt: null },
});
const entry = (jobs: ResultJobs, name = 'a.pdf'): IntakeResultEntry => ({ name, path: '', fileKey: name, jobs });
const summaryOf = (...files: ResultJobs[]) => summarizeEntries(files.map((jobs) => entry(jobs)));

test('a submission is running before it is interrupted, and interrupted before it is done', () => {
  const done = { download: job('done') };
  const interrupted = { download: job('done'), inspect: job('interrupted') };
  expect(summaryOf()).toMatchObject({ status: 'none', outline: null });
  expect(summaryOf({ outline: job('queued') })).toMatchObject({ status: 'done', files: 0, outline: { files: 1 } });
  expect(summaryOf(done, interrupted)).toMatchObject({ status: 'interrupted', files: 2, finished: 2 });
  expect(summaryOf(done, interrupted, { unzip: job('running') })).toMatchObject({ status: 'running', finished: 2 });
  const sheets = [job('done'), job('skipped', { code: 'exists' }), job('failed')].map((doubira) => ({ doubira }));
  expect(summaryOf(...sheets)).toMatchObject({ failed: 1, doubira: { done: 2, total: 3 } });
});

test.each<[string, ResultJobs, number]>([
  [
    'one copy with all fixes',
    { inspect: job('done', { final: { path: 'a' } }), fontfix: job('done', { status: 'created' }) },
    1,
  ],
  ['a copy that was there before', { inspect: job('done', { final: { path: 'a', exists: true } }) }, 0],
  ['fixes that went into no copy', { structfix: job('done', { status: 'created', outPath: 'a', inFinal: false }) }, 0],
  [
    'a copy for each fix, as earlier versions made them',
    {
      structfix: job('done', { status: 'created', outPath: 'a' }),
      fontfix: job('done', { status: 'partial' }),
      spot2cmyk: job('done', { status: 'none' }),
    },
    2,
  ],
])('fixed copies: %s', (_, jobs, fixed) => {
  expect(summaryOf(jobs).fixed).toBe(fixed);
});

test('outline copies are told by what became of them', () => {
  const ended = [
    job('done', { status: 'created' }),
    job('done', { status: 'partial', left: 3 }),
    job('done', { status: 'partial' }),
    job('done', { status: 'partial', code: 'deliver_retry', left: 9 }),
    job('skipped', { code: 'no_text' }),
    job('skipped', { code: 'queue_full' }),
    job('failed'),
    job('interrupted'),
  ].map((outline) => ({ outline }));
  const counts = { files: 8, finished: 7, not_created: 3, partial: 2, partial_pages: 3 };
  const nothing = { phase: null, pages_done: null, pages_total: null, round: null };
  expect(summaryOf(...ended).outline).toEqual({ state: 'ended', ...counts, ...nothing });

  const running = { ...job('running'), phase: 'gate', progress: { done: 12, total: 10, round: 2 } };
  expect(summaryOf({ outline: job('queued') }, { outline: running }).outline).toMatchObject({
    ...{ state: 'running', phase: 'gate', pages_done: 10, pages_total: 10, round: 2 },
  });
  expect(summaryOf({ outline: job('running') }).outline).toMatchObject({ ...nothing, round: 0 });
});

test('an outline copy that its queue no longer knows was interrupted', () => {
  const entries = [entry({ outline: job('queued') }, 'a'), entry({ outline: job('running') }, 'b')];
  const states = (queued: Set<string> | null) =>
    settleOutlineEntries(entries, queued).map(({ jobs }) => jobs.outline?.state);
  expect(states(null)).toEqual(['queued', 'running']);
  expect(states(new Set(['a']))).toEqual(['queued', 'interrupted']);
  expect(entries[1]?.jobs.outline?.state).toBe('running');
});
