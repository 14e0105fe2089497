/*
 * Checks where a received file goes under each policy, when a discard policy is weakened to
 * keeping, and how subfolders are recognised and named. The table holds one file a row with its
 * expected action under the three policies defined first, in the order separate, held, discarded.
 */
import { expect, test } from 'vitest';
import { customerIntakeFields } from '../settings/customerIntake.ts';
import { valuesOf } from '../settings/fields.ts';
import { type HandledFile, isSubfolder, originalsPolicy, placementAction, subdirNameFor } from './originals.ts';

const separate = { mode: 'separate', retention: true } as const;
const held = { mode: 'discard', retention: true } as const;
const discarded = { mode: 'discard', retention: false } as const;

// The rows also fix which rule comes first. A damaged PDF goes to the problem folder even if a
// copy was just made, and an unpacked one with a copy is discarded under all three policies,
// because its archive is the original.
test.each<[string, HandledFile, string, string, string]>([
  [
    'a dangerous archive',
    { type: 'zip', archiveOutcome: 'danger' },
    'move_to_problem',
    'move_to_problem',
    'move_to_problem',
  ],
  ['an unpacked archive', { type: 'zip', archiveOutcome: 'extracted' }, 'move_to_originals', 'stash', 'discard'],
  ['an archive left to the staff', { type: 'zip', archiveOutcome: 'kept' }, 'stay', 'stay', 'stay'],
  [
    'a dangerous PDF',
    { type: 'pdf', damaged: true, fixedNow: true },
    'move_to_problem',
    'move_to_problem',
    'move_to_problem',
  ],
  [
    'an unpacked PDF with its copy',
    { type: 'pdf', fromArchive: true, fixedNow: true },
    'discard',
    'discard',
    'discard',
  ],
  ['another unpacked file', { type: 'pdf', fromArchive: true }, 'stay', 'stay', 'stay'],
  ['a PDF with its copy', { type: 'pdf', fixedNow: true }, 'move_to_originals', 'stash', 'discard'],
  ['an Illustrator file with its copy', { type: 'other', fixedNow: true }, 'copy_to_originals', 'stay', 'stay'],
])('%s', (_, file, ...actions) => {
  expect([separate, held, discarded].map((policy) => placementAction(policy, file).action)).toEqual(actions);
  // Mode 'keep' overrides everything else, so even a dangerous file stays.
  expect(placementAction({ mode: 'keep', retention: true }, file)).toEqual({ action: 'stay' });
});

// Only a copy made just now replaces the PDF; one that existed before doesn't.
test('a PDF whose copy is of unknown origin stays, and the report will say so', () => {
  expect(placementAction(held, { type: 'pdf', finalExisted: true })).toEqual({ action: 'stay', note: 'final_existed' });
});

test('nothing is deleted from a hot folder that stands in for the save folder', () => {
  // A save path of blanks counts as none, so 'discard' becomes 'keep' and `downgraded` is set.
  const settings = valuesOf(customerIntakeFields, { originalsMode: 'discard', savePath: ' ' });
  expect(originalsPolicy(settings, '/hot')).toMatchObject({ mode: 'keep', downgraded: true, baseDir: '/hot' });
  expect(originalsPolicy({ ...settings, savePath: '/intake' }, '/intake')).toMatchObject({
    mode: 'discard',
    retentionDays: 7,
  });
});

test('a subfolder is known in every language and named in that of the user', () => {
  // Case is ignored, and a name of the other kind of folder doesn't count.
  expect(['원본', 'ORIGINALS', '元データ', 'Problem'].map((name) => isSubfolder('originals', name))).toEqual([
    true,
    true,
    true,
    false,
  ]);
  // Only the first two letters of the language matter, in either case; an unknown one such as 'fr'
  // gets the Korean name.
  expect(['ja-JP', 'EN', 'fr'].map((language) => subdirNameFor('problem', language))).toEqual([
    '要確認',
    'Problem',
    '위험',
  ]);
});
