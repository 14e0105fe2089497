/*
 * Checks which record comes out when typed fields are laid over a stored one, and which texts
 * count as retention days. Each row fills a form from the stored record, overwrites some fields as
 * a user would and looks at what would be saved.
 */
import { expect, it } from 'vitest';
import type { CustomerIntakeRecord } from '../../../../../shared/settingsRecords.ts';
import { formOf, type IntakeForm, isValidRetentionDays, recordOf } from './intakeForm.ts';

it.each<[typed: Partial<IntakeForm>, stored: CustomerIntakeRecord, saved: CustomerIntakeRecord]>([
  [{ savePath: ' /customers ' }, {}, { type: 'customer_intake', savePath: '/customers', cropmarks: false }],
  // As Windows copies a path.
  [{ printCopyPath: ' "C:\\rip hot" ' }, {}, { printCopyPath: 'C:\\rip hot' }],
  // What others write, and what no field shows.
  [{}, { directFolderName: '직접 접수', outlineGateWorkers: 3, later: 1 }, { directFolderName: '직접 접수', later: 1 }],
  // Days that don't count don't change.
  [{ originalsMode: 'discard', discardRetentionDays: '07' }, { discardRetentionDays: 9 }, { discardRetentionDays: 7 }],
  [{ originalsMode: 'keep', discardRetentionDays: '3' }, { discardRetentionDays: 9 }, { discardRetentionDays: 9 }],
  [
    { originalsMode: 'discard', discardRetention: false, discardRetentionDays: '' },
    { discardRetentionDays: 45 },
    { discardRetentionDays: 30 },
  ],
  // From before there was a switch.
  [{}, { outlinePath: '/copies' }, { outlinePath: '/copies', outlineSeparate: true }],
  [{}, { outlinePath: '/copies', outlineSeparate: false }, { outlineSeparate: false }],
])('saves %j over %j', (typed, stored, saved) => {
  // Only the members that a row lists are compared, so savedAt, which differs with each run, needs
  // no entry.
  expect(recordOf({ ...formOf(stored), ...typed }, stored, {})).toMatchObject(saved);
});

it('takes 1 to 30 whole days', () => {
  const typed = ['1', '07', ' 7 ', '30', '0', '31', '7.5', '100', ''];
  // ' 7 ' passes because it is trimmed first; '7.5' and '100' fail the pattern, '0' and '31' the
  // range.
  expect(typed.filter(isValidRetentionDays)).toEqual(['1', '07', ' 7 ', '30']);
});
