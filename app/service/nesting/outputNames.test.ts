import { mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { runtime } from '../../node/runtime.ts';
import { claimOutputFolder, nextSequence, outputPdfNames, resolveOutputTarget } from './outputNames.ts';

const now = new Date(2026, 1, 12, 23, 59);

function outputWith(...folders: string[]): string {
  const output = mkdtempSync(join(runtime().userDataDir, 'output-'));
  for (const name of folders) mkdirSync(join(output, '2026/02/12', name), { recursive: true });
  return output;
}

it.each([
  [false, { print: 's_260212_007.pdf', cut: null }],
  [true, { print: 's_260212_007_print.pdf', cut: 's_260212_007_cut.pdf' }],
])('names the files of a sheet (cut PDF: %s)', (hasCutPdf, names) => {
  expect(outputPdfNames({ prefix: 's', yy: '26', mm: '02', dd: '12', seqStr: '007', hasCutPdf })).toEqual(names);
});

it.each([
  ['an empty day', [], undefined, '001'],
  ['the highest number', ['001', '002', '010'], undefined, '011'],
  ['names that only begin with a number', ['003abc', 'notes'], undefined, '004'],
  ['more than 999 sheets', ['999'], undefined, '1000'],
  ['a free number that the window showed', ['001', '003'], { dateKey: '20260212', seq: 2 }, '002'],
  ['a number taken meanwhile', ['001', '003'], { dateKey: '20260212', seq: 3 }, '004'],
  ['a number of yesterday', ['001'], { dateKey: '20260211', seq: 7 }, '002'],
  ['no number at all', ['001'], { dateKey: '20260212', seq: 2.5 }, '002'],
])('counts the sheets of a day: %s', async (_case, folders, hint, seqStr) => {
  const target = await resolveOutputTarget(outputWith(...folders), { now, ...(hint && { hint }) });
  expect(target).toMatchObject({ seqStr, dateKey: '20260212', yy: '26' });
});

it('gives sheets that come at the same moment different folders, whatever lies there', async () => {
  const output = outputWith();
  const first = await claimOutputFolder(output, null);
  writeFileSync(join(first.dateDirPath, '002'), 'a file');
  const { dateKey, seqNum } = first;
  const hint = { dateKey, seq: seqNum + 2 };
  const claims = await Promise.all([1, 2, 3, 4].map(() => claimOutputFolder(output, hint)));
  expect(claims.map(({ seqStr }) => seqStr).sort()).toEqual(['003', '004', '005', '006']);
  expect(readdirSync(first.dateDirPath).sort()).toEqual(['001', '002', '003', '004', '005', '006']);
  expect(await nextSequence(first.dateDirPath)).toBe(7);
});
