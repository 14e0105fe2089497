/*
 * Runs engine results through outlineSummary and then outlineBundle, so the tests cover both steps
 * together, and merges the bundles of several files. The cases turn on null against zero, and on
 * which status stands for a mixed group.
 */
import { expect, test } from 'vitest';
import type { OutlineResult } from './OutlineEngine.ts';
import { aggregateOutlineBundles, outlineBundle } from './outlineBundle.ts';
import { outlineSummary } from './outlineSummary.ts';

const FILE = { resultKey: 'S1', fileName: 'a.pdf', folder: '/Kim', substitute: false, deadlineS: 1200, maxPages: 1000 };

function bundleOf(result: OutlineResult, startedAt = 1_800_000_000_000) {
  const outcome = { type: 'done', result, waitMs: 1, attempts: 1, startedAt, endedAt: startedAt + 1000 } as const;
  return outlineBundle(outlineSummary(outcome, FILE, 'build'));
}

test('what the engine did not measure is not told as nothing', () => {
  expect(bundleOf({ status: 'created' })).toMatchObject({ glyph_checked: null, substitute_mismatch: null });
  // The two mismatch pages appear twice in the bundle: within the kind `gate`, and as a number of
  // their own.
  const kept = { 'substitute mismatch': 2, 'gate: page too large': 1 };
  expect(bundleOf({ status: 'partial', kept, kept_pages_total: 3, glyph_checked: 0 })).toMatchObject({
    ...{ glyph_checked: 0, substitute_mismatch: 2, kept_pages_total: 3 },
    kept: { large: 1, gate: 2, blank: 0, left: 0, unsupported: 0 },
  });
});

test('the copies of an archive’s files are told of as one', () => {
  expect(aggregateOutlineBundles([undefined])).toBeNull();
  const first = bundleOf({ status: 'created', pages: 2, elapsed_ms: 1260, peak_mb: 90.4, gate_hires_checked: 1 });
  const second = bundleOf({ status: 'failed', code: 'timeout', elapsed_ms: 2000, peak_mb: 70 }, 1_700_000_000_000);
  // 1260 ms become 1.3 s, and with 2 s that makes 3.3. 90.4 MB round to 90, which is more than 70.
  // The codes null and 'timeout' differ, so the common one is null. The second copy ran earlier,
  // so the start is its own and the end is the first one's.
  expect(aggregateOutlineBundles([first, undefined, second])).toMatchObject({
    ...{ status: 'partial', code: null, pages_total: 2, elapsed_s: 3.3, peak_mb: 90, files: 2 },
    ...{ gate_hires_checked: 1, glyph_checked: null, started_at: second.started_at, ended_at: first.ended_at },
  });
  const statuses = (...found: OutlineResult['status'][]) =>
    aggregateOutlineBundles(found.map((status) => bundleOf({ status })))?.status;
  expect([statuses('none', 'skipped'), statuses('created', 'created'), statuses('skipped', 'failed')]).toEqual([
    ...['none', 'created', 'failed'],
  ]);
});
