/*
 * Checks the wording of the strip's messages and of the history's batch summaries against the real
 * English texts, so a change in `en.json` can fail these tests as well. Both tables give just the
 * fields that matter to a case and fill up the rest with defaults. The message cases go through
 * `messageOf` and `messageLine` in turn, as on the screen.
 */
import { beforeAll, expect, it } from 'vitest';
import en from '../../../../../locales/en.json' with { type: 'json' };
import { initI18n } from '../../../../../shared/i18n/i18n.ts';
import type { DirectAddResult, DirectBatchRow } from '../../../../../shared/intake/directIntake.ts';
import type { OutlineRemoteSummary } from '../../../../../shared/intake/remoteRows.ts';
import { historyParts } from './historyPieces.ts';
import { messageLine, messageOf } from './stripMessage.ts';

beforeAll(() => initI18n('en', { en: { translation: en } }));

/**
 * Tags become spaces and runs of whitespace shrink to one, so the label of a button follows the
 * text before it directly.
 */
const textOf = (markup: string) =>
  markup
    .replace(/<[^>]*>/g, ' ')
    .replace(/\s+/g, ' ')
    .trim();

// In every case the window has left out one more file with `no_path`. Where reasons are shown it
// is added in: `no_path: 1` becomes 2, and 2 + 1 + 2 gives "Not added 5". The cases for other
// errors than `none` expect no reasons at all.
it.each<[Partial<DirectAddResult> | null, string]>([
  [null, 'Could not add the files'],
  [{ blocked: 'login' }, 'Available after signing in with Google Sign in with Google'],
  [
    { accepted: 3, folder: 'C:\\a', id: 'x' },
    'Added 3 · Not added 1 (no path 1) · Saved to C:\\a Open folder View result',
  ],
  [
    { accepted: 3, rejected: { too_large: 1, format: 2, no_path: 1 } },
    'Added 3 · Not added 5 (format 2, size 1, no path 2)',
  ],
  [
    { error: 'none', rejected: { folder: 1 } },
    'No files could be added · Not added 2 (folder 1, no path 1) — open the folder, select all files (Ctrl+A) and drag them here',
  ],
  [
    { error: 'too_many', count: 1001, max: 1000, rejected: { too_many: 1001 } },
    'Up to 1000 files at a time — 1001 files were not added',
  ],
  [
    { error: 'disk', where: 'work', need: 3 * 1024 ** 3, free: 1024 ** 2 },
    'Not added — not enough disk space on the app data drive (outline work folder): 3.0GB needed (1MB free)',
  ],
  [
    { error: 'save_folder', why: 'no_permission' },
    'Not added — no folder could be made for them (no permission). Please check the save path in the settings',
  ],
  [{ error: 'expired' }, 'Not added — the confirmation timed out. Please add the files again'],
  [{ error: 'unavailable' }, 'Could not add the files'],
])('says what came of files that were put in: %j', (answer, text) => {
  // `null` passes through `&&` unchanged and stands for a failed request.
  const message = messageOf(answer && { accepted: 0, rejected: {}, ...answer }, { no_path: 1 });
  expect(textOf(messageLine(message).text)).toBe(text);
});

// The folder name goes into both an attribute and the text, and has to be escaped in both.
it('shows names of folders as they are', () => {
  const line = messageLine(messageOf({ accepted: 1, rejected: {}, folder: '<img src=x>' })).text;
  expect(line).not.toContain('<img');
});

/**
 * Wraps the outline in a partial row. Unless told otherwise it is running, in the first round,
 * with neither phase nor pages known.
 */
const outline = (given: Partial<OutlineRemoteSummary>): Partial<DirectBatchRow> => ({
  outline: {
    state: 'running',
    files: 1,
    finished: 0,
    not_created: 0,
    phase: null,
    pages_done: null,
    pages_total: null,
    round: 0,
    partial: 0,
    partial_pages: 0,
    ...given,
  },
});

// The batch is finished with 10 of 10 and without findings unless a case says otherwise, hence the
// "OK" before the outline texts. The first case has a finding too, which stays unsaid while the
// batch is running.
it.each<[Partial<DirectBatchRow>, string]>([
  [{ status: 'running', finished: 3, danger: 1 }, 'Processing 3/10'],
  [{ danger: 1, caution: 1 }, 'Critical 1 · Warning 1'],
  [{ status: 'interrupted', failed: 2 }, 'Failed 2 · Interrupted'],
  [{ fixed: 2 }, 'OK · Fixed 2'],
  [{ status: 'none' }, ''],
  [
    outline({ phase: 'gate', pages_done: 12, pages_total: 40, round: 1 }),
    'OK · Outline re-check · comparing 12/40 pages',
  ],
  [outline({ phase: 'scan' }), 'OK · Outline finding text'],
  [outline({}), 'OK · Outlining'],
  [
    outline({ state: 'ended', partial: 1, partial_pages: 3, not_created: 1 }),
    'OK · Outline partial · 3 pages left · Outline not made 1',
  ],
])('sums up a batch: %j', (given, text) => {
  const batch: DirectBatchRow = {
    id: 'x',
    at: 0,
    files: 10,
    entries: 10,
    folderExists: true,
    status: 'done',
    finished: 10,
    danger: 0,
    caution: 0,
    failed: 0,
    fixed: 0,
    doubira: null,
    outline: null,
    ...given,
  };
  // Joined in the order returned, so the order of the pieces is tested too.
  expect(
    historyParts(batch)
      .map((part) => part.text)
      .join(' · '),
  ).toBe(text);
});
