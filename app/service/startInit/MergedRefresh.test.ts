/*
 * Drives MergedRefresh with fake timers and scans that end by hand, so that a test decides how
 * requests, quiet time and running scans overlap. Answers are reduced to the names of their flags,
 * which makes a lost or repeated flag visible.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { QueuedList } from '../../shared/jobs.ts';
import { type ListRows, MergedRefresh } from './MergedRefresh.ts';

const QUIET_MS = 200;
/**
 * Promise callbacks run as the clock moves; without that an ended scan would not reach its answer.
 */
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const svg = { svgConvertComplete: true };
const thumbs = { thumbsComplete: true };

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A refresh whose scans end when the test says so. */
function setUp() {
  const scans: { end(): void; fail(): void }[] = [];
  const answers: string[] = [];
  const refresh = new MergedRefresh(QUIET_MS, (list: QueuedList) =>
    answers.push([list.svgConvertComplete && 'svg', list.thumbsComplete && 'thumbs'].filter(Boolean).join('+')),
  );
  const scan = () =>
    new Promise<ListRows>((resolve, reject) =>
      scans.push({ end: () => resolve({ queuedFolders: [] }), fail: () => reject(new Error()) }),
    );
  return { scans, answers, request: (flags?: Partial<QueuedList>) => refresh.request({ scan, flags }) };
}

it('answers a burst once, with every flag of the burst', async () => {
  const { scans, answers, request } = setUp();
  // The requests come 50 ms apart and each restarts the 200 ms timer, so it has not run out when
  // the loop ends.
  for (const flags of [svg, undefined, thumbs, {}]) {
    request(flags);
    await wait(QUIET_MS / 4);
  }
  expect(scans).toHaveLength(0);
  await wait(QUIET_MS * 2);
  expect(scans).toHaveLength(1);
  scans[0]!.end();
  await wait(QUIET_MS * 2);
  expect([scans.length, answers]).toEqual([1, ['svg+thumbs']]);
});

it('follows a scan with exactly one more for the requests that came meanwhile', async () => {
  const { scans, answers, request } = setUp();
  request(svg);
  await wait(QUIET_MS * 2);
  // Each round outlasts the quiet time, so the timer fires three times during the first scan, and
  // each time only marks that one more is due.
  for (let i = 0; i < 3; i++) {
    request(thumbs);
    await wait(QUIET_MS * 2);
  }
  expect(scans).toHaveLength(1);
  scans[0]!.end();
  // One millisecond is enough, as the follow-up scan starts without another quiet time.
  await wait(1);
  expect([scans.length, answers]).toEqual([2, ['svg']]);
  scans[1]!.end();
  await wait(QUIET_MS * 2);
  expect([scans.length, answers]).toEqual([2, ['svg', 'thumbs']]);
});

it('says nothing when a scan fails, and keeps its flags for the next answer', async () => {
  const { scans, answers, request } = setUp();
  request(svg);
  await wait(QUIET_MS * 2);
  scans[0]!.fail();
  await wait(1);
  expect(answers).toEqual([]);
  // Brings no flags, so the 'svg' in the answer can only come from the failed scan.
  request();
  await wait(QUIET_MS * 2);
  scans[1]!.end();
  await wait(1);
  expect(answers).toEqual(['svg']);
});
