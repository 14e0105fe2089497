/*
 * Checks how buildIntakeTiming divides a file's time among its stages, with small millisecond
 * counts as clock times.
 */
import { expect, test } from 'vitest';
import { buildIntakeTiming } from './intakeTiming.ts';

const job = (startedAt: number | null, queuedAt = 0) => ({ queuedAt, startedAt, endedAt: 500 });

test('the stages that ran share the whole time, and a clock that was set back says nothing', () => {
  // The font stage never started, so structfix lasts until 4500: 2000 + 1500 + 1500 make up the
  // 5000 between 1000 and 6000. Queued at 2000 but started at 1000, the wait comes out as null.
  const stages = { structfix: job(3000), fontfix: job(null), spot2cmyk: job(4500) };
  expect(buildIntakeTiming({ inspect: job(1000, 2000), stages }, { finishedAt: 6000, queueDepth: 0 })).toEqual({
    downloaded_at: null,
    queued_at: '1970-01-01T00:00:02.000Z',
    started_at: '1970-01-01T00:00:01.000Z',
    finished_at: '1970-01-01T00:00:06.000Z',
    queue_wait_ms: null,
    process_ms: 5000,
    stage_ms: { inspect: 2000, structfix: 1500, fontfix: null, spot2cmyk: 1500 },
    queue_depth: 0,
  });
  const plain = { download: job(0), inspect: job(1000), stages: {} };
  expect(buildIntakeTiming(plain, { finishedAt: 1700, queueDepth: null })).toMatchObject({
    downloaded_at: '1970-01-01T00:00:00.500Z',
    queue_wait_ms: 1000,
    stage_ms: { inspect: 700, structfix: null },
  });
  // An inspection that never started has no timing at all.
  expect(buildIntakeTiming({ inspect: job(null), stages: {} }, { finishedAt: 1, queueDepth: 0 })).toBeNull();
});
