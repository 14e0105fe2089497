/*
 * Checks how a flat list of jobs becomes ordered rows, which fixes count as having left something
 * undone, and which places a row can open. Jobs are made by one helper with defaults for all that
 * a test doesn't care about, and a second helper reduces the rows to their keys, so that an
 * expected order reads as a plain list. No state is shared but a constant placement, so the tests
 * can run in any order.
 */
import { expect, test } from 'vitest';
import type { IntakeJobKind } from '../../../../../shared/intake/intakeJobs.ts';
import type { IntakeResultJob } from '../../../../../shared/intake/intakeResults.ts';
import { fileRows } from './fileRows.ts';
import { isPartial, placesOf } from './resultRow.ts';

/**
 * What is given in "about" is spread last and so overrides the defaults. The file has the same
 * name as its key, which is what lets "a.zip" in "fromArchive" find the row of that archive.
 */
const job = (fileKey: string, kind: IntakeJobKind, summary: object = {}, about: object = {}) =>
  ({
    ...{ fileKey, kind, summary, batchId: 'b9', state: 'done', queuedAt: 1, folder: '/shop', file: fileKey },
    ...about,
  }) as unknown as IntakeResultJob;

/**
 * The arrow marks a row that was put below its archive.
 */
const order = (...jobs: IntakeResultJob[]) => fileRows(jobs).map(({ key, child }) => (child ? `↳${key}` : key));

// Batch numbers are compared as numbers: as text, "b10" would stand before "b9" in rising order.
// Severity beats time: "waits" was queued first of all, but with no level it ranks 0 and comes
// last. "first" and "second" both rank 1, so there the earlier one leads.
test('the newest batch comes first, and in it what needs somebody most', () => {
  expect(
    order(
      job('waits', 'inspect', {}, { queuedAt: 0 }),
      job('second', 'inspect', { level: 'ok' }, { queuedAt: 3 }),
      job('first', 'inspect', { level: 'note' }, { queuedAt: 2 }),
      job('caution', 'inspect', { level: 'caution' }),
      job('lost', 'download', {}, { state: 'failed' }),
      job('new', 'inspect', {}, { batchId: 'b10' }),
    ),
  ).toEqual(['new', 'lost', 'caution', 'first', 'second', 'waits']);
});

// An archive is ranked by its own jobs, not by its members: "a.zip" with a note stays behind
// "other" with a caution, although "bad" inside it is in danger. The members keep their rank among
// themselves. Without the archive's jobs, "bad" leads the whole list.
test('files of an archive stand below it; without it they are rows like others', () => {
  const member = (name: string, level: string) => [
    job(name, 'download', { fromArchive: 'a.zip' }),
    job(name, 'inspect', { level }),
  ];
  const archive = [job('a.zip', 'download'), job('a.zip', 'unzip', { level: 'note' })];
  const files = [...member('good', 'ok'), ...member('bad', 'danger'), job('other', 'inspect', { level: 'caution' })];
  expect(order(...files, ...archive)).toEqual(['other', 'a.zip', '↳bad', '↳good']);
  expect(order(...files)).toEqual(['bad', 'other', 'good']);
});

// Having made a copy is not enough to be complete: a created copy still counts as partial if
// letters failed or a substitute was used. Nor does "none" always mean something was left, as the
// code "no_final" shows.
test.each<[IntakeJobKind, object, boolean]>([
  ['fontfix', { status: 'none' }, true],
  ['fontfix', { status: 'created' }, false],
  ['structfix', { status: 'none', code: 'no_final' }, false],
  ['structfix', { status: 'created', type3Failed: { code: 'timeout' } }, true],
  ['spot2cmyk', { status: 'created', type3Rgb: { status: 'none', code: 'unfixable' } }, true],
  ['outline', { status: 'created', substitute: true }, true],
])('%s that ended with %o has left something: %s', (kind, summary, expected) => {
  expect(isPartial(job('a', kind, summary) as Parameters<typeof isPartial>[0])).toBe(expected);
});

const moved = { placement: { ok: true, action: 'move_to_originals' } };

// The expected record has to match as a whole, so a place that is left out here must not be
// offered. Folders are cut from paths of both kinds, with slashes and with backslashes.
test.each<[string, IntakeResultJob[], object]>([
  [
    'a report only where somebody has to look',
    [job('a', 'inspect', { level: 'note', reportPath: '/r.txt' })],
    { openFolder: '/shop' },
  ],
  [
    'a report, the moved original and the outline copy',
    [
      job('a', 'download', moved, { path: '/shop/Originals/a.pdf' }),
      job('a', 'inspect', { level: 'caution', reportPath: '/r.txt' }),
      job('a', 'outline', { path: 'C:\\out\\a.pdf' }),
    ],
    { openFolder: '/shop', openReport: '/r.txt', openPlaced: '/shop/Originals', openOutline: 'C:\\out' },
  ],
  [
    'no place of an original that has gone',
    [job('a', 'download', { placement: { ...moved.placement, missing: true } }, { path: '/shop/Originals/a.pdf' })],
    { openFolder: '/shop' },
  ],
  [
    'no place of a copy',
    [job('a', 'download', { placement: { ok: true, action: 'copy_to_originals' } }, { path: '/else/a.pdf' })],
    { openFolder: '/shop' },
  ],
])('a row opens %s', (_, jobs, places) => {
  expect(placesOf(fileRows(jobs)[0]!)).toEqual(places);
});
