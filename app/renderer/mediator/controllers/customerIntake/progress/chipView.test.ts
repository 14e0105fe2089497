/*
 * Checks the wording of the header chip with the English texts and a clock that stands still.
 * Small builders make partial snapshots, jobs and outline states, and chipView turns them into
 * labels that are compared literally. The last two tests go past the chip to the helpers for job
 * texts and to keepJobs, which decides what jobs remain listed.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import en from '../../../../../locales/en.json' with { type: 'json' };
import { initI18n } from '../../../../../shared/i18n/i18n.ts';
import type { EndedBatch, IntakeJob, IntakeJobSnapshot } from '../../../../../shared/intake/intakeJobs.ts';
import type { OutlineStatus } from '../../../../../shared/intake/outlineCopies.ts';
import { chipView } from './chipView.ts';
import { elapsed, jobLabel } from './jobTexts.ts';
import { keepJobs } from './keepJobs.ts';

/**
 * Large enough that the start times below stay above zero, because elapsed takes a start of 0 for
 * a job that has not begun.
 */
const NOW = 10_000_000;

// elapsed reads Date.now(), so durations such as 0:42 come out exact only with the clock fixed.
beforeAll(async () => {
  await initI18n('en', { en: { translation: en } });
  vi.useFakeTimers({ now: NOW });
});

/**
 * Counts given by a test override the defaults. The id "b1" is shared with the jobs below, and a
 * running batch names only jobs of its own id.
 */
const batch = (counts: Partial<EndedBatch> = {}) =>
  ({ id: 'b1', total: 7, done: 3, failed: 0, danger: 0, fixedFiles: [], structFiles: [], ...counts }) as EndedBatch;

const running = (counts?: Partial<EndedBatch>) =>
  ({ active: true, batch: batch(counts) }) as Partial<IntakeJobSnapshot> as IntakeJobSnapshot;
const ended = (counts?: Partial<EndedBatch>) =>
  ({ active: false, lastBatch: batch(counts) }) as Partial<IntakeJobSnapshot> as IntakeJobSnapshot;

/**
 * The start is given in seconds before now; a negative number lies in the future.
 */
const job = (kind: IntakeJob['kind'], startedAgo: number, more: Partial<IntakeJob> = {}) =>
  ({ kind, batchId: 'b1', state: 'running', startedAt: NOW - startedAgo * 1000, ...more }) as IntakeJob;

/**
 * Started 102 seconds ago, which reads as 1:42.
 */
const busy: OutlineStatus = {
  ...{ seq: 1, active: true, queued: 0, submitKey: null, batchPartial: null },
  ...{ phase: 'gate', progress: { done: 120, total: 313, hires: 40 }, startedAt: NOW - 102_000 },
};
const waiting: OutlineStatus = { ...busy, active: false, queued: 2, phase: null, progress: null, startedAt: null };
/**
 * Neither active nor queued, so it doesn't count as busy: it can add a remark to an ended batch
 * but gives no chip by itself.
 */
const partial = (pages: number, batchId = 'b1') => ({
  ...{ ...busy, active: false },
  batchPartial: { batchId, files: 2, pages },
});

const say = (snapshot: IntakeJobSnapshot | null, outline: OutlineStatus | null = null, jobs: IntakeJob[] = []) =>
  chipView({ snapshot, jobs, acknowledged: null, outline });

// The font fix is named although the check has run longer, 90 against 42 seconds, because its kind
// weighs more. The outline is shortened here: its 40 detailed pages are left out.
test('a running batch names what takes longest', () => {
  const fonts = job('fontfix', 42, { phase: 'scan_used', progress: { done: 120, total: 184 } });
  expect(say(running({ danger: 1 }), busy, [job('inspect', 90), fonts])).toEqual({
    cls: 'running',
    label:
      'Processing customer files 3/7 · Font fix(reading used characters 120/184) 0:42 · 1 critical · Outline 120/313 pages',
    partial: '',
    outline: '',
    mode: 'batch',
  });
  expect(say(running(), waiting)?.label).toBe('Processing customer files 3/7 · Waiting · Outline waiting: 2');
  // Two checks weigh the same, so the earlier start wins and 0:08 is shown. The heavier job
  // belongs to batch "b0" and is passed over.
  const checks = [job('inspect', 5), job('inspect', 8), job('spot2cmyk', 9, { batchId: 'b0' })];
  expect(say(running(), null, checks)?.label).toBe('Processing customer files 3/7 · Check 0:08');
});

// A failed copy counts as ended like a finished one, giving 2/3. With the queued one gone it would
// be 2/2, and the copying part disappears.
test('copies of files from this computer are counted until the last has ended', () => {
  const intake = { source: 'direct' } as IntakeJob['intake'];
  const copies = (['done', 'failed', 'queued'] as const).map((state) => job('download', 1, { state, intake }));
  expect(say(running(), null, copies)?.label).toBe('Processing customer files 3/7 · copying 2/3 · Waiting');
  expect(say(running(), null, copies.slice(0, 2))?.label).toBe('Processing customer files 3/7 · Waiting');
});

// Fixed copies are both lists together, 2 + 1 = 3. In the last row they go unmentioned, since a
// batch with critical or failed files leaves them out.
test.each<[Partial<EndedBatch>, string, string]>([
  [{ fixedFiles: ['a', 'b'], structFiles: ['c'] }, 'done', 'Done: 7 files · 3 fixed copies — View results'],
  [{ total: 1 }, 'done', 'Done: 1 file — View results'],
  [{ danger: 1, failed: 2, fixedFiles: ['a'] }, 'alert', 'Done · 1 critical · 2 failed — View results'],
])('an ended batch with %o', (counts, cls, label) => {
  expect(say(ended(counts))).toMatchObject({ cls, label });
});

test('outline copies stand beside an ended batch, and alone once it has been looked at', () => {
  expect(say(ended(), busy)?.outline).toBe('Outline comparing 120/313 pages (detailed compare 40 pages) · 1:42');
  // The same remark with pages left, without a number of pages, and for another batch, where it
  // must stay empty.
  const texts = [partial(3), partial(0), partial(3, 'b2')].map((outline) => say(ended(), outline)?.partial);
  expect(texts).toEqual(['Outline partial, 3 pages left', 'Outline partial', '']);

  // Acknowledging "b1" takes the ended batch out of the way, so the outline speaks in the label
  // itself.
  const alone = (outline: OutlineStatus) =>
    chipView({ snapshot: ended(), jobs: [], acknowledged: 'b1', outline })?.label;
  expect(alone(busy)).toBe('Making outline copy · comparing 120/313 pages (detailed compare 40 pages) · 1:42');
  // A round above 0 picks the re-check text, and without a total no pages are counted.
  expect(alone({ ...busy, progress: { round: 1 } })).toBe('Making outline copy · re-check · comparing · 1:42');
  expect(alone({ ...busy, phase: null, progress: null })).toBe('Making outline copy · 1:42');
  expect(alone(waiting)).toBe('Outline waiting: 2');
  expect(alone(partial(3))).toBeUndefined();
});

test('what is not known reads as it came, and time never runs backwards', () => {
  expect(jobLabel(job('inspect', 0, { phase: 'xyz' }))).toBe('Check(xyz)');
  // 4503 seconds are 75 minutes and 3 seconds, with no hours split off; a start in the future is
  // held at zero.
  const times = [42, 4503, -5].map((ago) => elapsed({ startedAt: NOW - ago * 1000 }));
  expect(times).toEqual(['0:42', '75:03', '0:00']);
});

test('jobs of the last batch stay until somebody has looked at them', () => {
  const [old, last, next] = ['b1', 'b2', 'b3'].map((batchId, index) => job('inspect', 0, { id: `j${index}`, batchId }));
  const known = new Map([old!, last!].map((each) => [each.id, each]));
  // The last batch is "b2", so the job of "b1" goes in either case, and that of "b2" goes once its
  // id is acknowledged.
  const now = { jobs: [next!], lastBatch: batch({ id: 'b2' }) };
  expect([...keepJobs(known, now, null).values()]).toEqual([last, next]);
  expect([...keepJobs(known, now, 'b2').values()]).toEqual([next]);

  // Both are downloads with the same content code: the new job takes the place of the known one,
  // though batch "b2" has not been acknowledged.
  const [failed, again] = [last, next].map((each) => ({
    ...each!,
    kind: 'download' as const,
    contentCode: 'content-1',
  }));
  expect([...keepJobs(new Map([[failed!.id, failed!]]), { ...now, jobs: [again!] }, null).values()]).toEqual([again]);
});
