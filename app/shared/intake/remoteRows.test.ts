/*
 * Checks that rows for the manager page carry only known fields with usable values, and that
 * moments become local time text. The fixtures hold '/secret' paths and a customer's file name,
 * none of which may turn up in the results.
 */
import { expect, test } from 'vitest';
import { directListForRemote, intakeOutlineForRemote, intakeResultForRemote, localStamp } from './remoteRows.ts';

const id = '0b8f1c52-3c4d-4e5f-8a9b-0c1d2e3f4a5b';

test('a result row for the manager page holds numbers and codes, whatever the summary carries', () => {
  // 'queued' is a state of outlines but not of results, so it becomes 'none'. The text '3' and NaN
  // both turn into 0, while 2.5 and -1 in the outline are no counts and turn into null.
  const summary = {
    submit_id: 5,
    status: 'queued',
    files: '3',
    finished: 2,
    danger: Number.NaN,
    doubira: { done: 1 },
    outline: { state: 'running', phase: 'scan', pages_done: 2.5, pages_total: 8, round: -1, path: '/secret' },
    folder: '/secret',
    jobs: [{ name: 'customer.pdf' }],
  };
  expect(intakeResultForRemote(summary)).toEqual({
    submit_id: '5',
    key: null,
    status: 'none',
    files: 0,
    finished: 2,
    danger: 0,
    caution: 0,
    failed: 0,
    fixed: 0,
    doubira: { done: 1, total: 0 },
    outline: {
      state: 'running',
      phase: 'scan',
      files: null,
      finished: null,
      not_created: null,
      pages_done: null,
      pages_total: 8,
      round: null,
      partial: null,
      partial_pages: null,
    },
  });
  expect(intakeOutlineForRemote({ state: 'done' })).toBeNull();
  // An unknown phase is lost, but the outline stays, since its state alone decides whether there
  // is one.
  expect(intakeOutlineForRemote({ state: 'ended', phase: 'C:\\customer.pdf' })?.phase).toBeNull();
});

test('the direct list drops rows without a proper id before it is cut to 100', () => {
  // The bad row stands first: cutting to 100 before filtering would leave 99.
  const rows = [{ id: '../..' }, ...Array.from({ length: 130 }, () => ({ id, at: 1, folder: '/secret' }))];
  const sent = directListForRemote(rows);
  expect(sent).toHaveLength(100);
  expect(sent[0]).toMatchObject({ direct_id: id, status: 'none' });
  expect(JSON.stringify(sent)).not.toContain('secret');
  expect(directListForRemote(null)).toEqual([]);
});

test('a time is written as local time', () => {
  // Built from local parts, so the expected text does not hang on the time zone.
  expect(localStamp(new Date(2031, 0, 5, 7, 8, 9).getTime())).toBe('2031-01-05 07:08:09');
  for (const none of [0, -5, '12', Number.NaN, 1e300]) expect(localStamp(none)).toBe('');
});
