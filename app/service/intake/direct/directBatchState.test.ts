import { expect, test } from 'vitest';
import type { JobSummary } from '../../../shared/intake/intakeJobs.ts';
import type { IntakeResultEntry } from '../jobs/resultEntries.ts';
import type { ResultJob } from '../jobs/resultRecord.ts';
import { directBatchState, directFeatureLog } from './directBatchState.ts';

const job = (state: ResultJob['state'], summary: JobSummary | null = null): ResultJob => ({
  ...{ state, summary, queuedAt: 1, startedAt: null, endedAt: null },
});
const entry = (jobs: IntakeResultEntry['jobs'], processed?: true): IntakeResultEntry => ({
  ...{ name: 'a.pdf', path: '', fileKey: 's:j1', jobs },
  ...(processed && { processed }),
});
const done = job('done');

test('a batch is done when every copied file has been processed', () => {
  const outline = entry({ outline: job('queued') });
  const failed = entry({ download: job('failed') });
  const dangerous = entry(
    { download: done, inspect: job('done', { level: 'danger' }), printcopy: job('interrupted') },
    true,
  );
  const clean = entry(
    { download: done, inspect: job('done', { final: { path: 'a' } }), outline: job('running') },
    true,
  );
  const archive = entry({ download: done, unzip: job('done', { level: 'caution' }) }, true);
  const waiting = entry({ download: done });

  const batch = [outline, failed, dangerous, clean, archive];
  const counts = { entries: 4, failed: 1, interrupted: 1, danger: 0, caution: 1, ok: 1, fixed: 1 };
  expect(directBatchState(batch)).toEqual({ done: true, ...counts });
  expect(directBatchState([...batch, waiting])).toMatchObject({ done: false, ok: 2 });
  expect(directBatchState([...batch, waiting], true)).toMatchObject({ done: true });
  expect(directBatchState([entry({ download: done, inspect: job('running') }, true)], true).done).toBe(false);

  const formats = { pdf: 3, ai: Number.NaN, zip: 1.5 };
  expect(directFeatureLog({ files: 4, formats, outline: true }, directBatchState(batch))).toMatchObject({
    item_count: 4,
    detail: { files: 4, pdf: 3, ai: 0, zip: 1, failed: 1, interrupted: 1, caution: 1, fixed: 1, outline: 1 },
  });
  expect(directFeatureLog({}, directBatchState([]))).toMatchObject({ item_count: 0, detail: { outline: 0 } });
});
