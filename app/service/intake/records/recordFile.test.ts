/*
 * Writes a record of 2000 files to disk and checks that the text there is exactly what
 * JSON.stringify gives.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { writeRecord } from '../../../node/recordFile.ts';
import { runtime } from '../../../node/runtime.ts';

test('a large record is written as a small one, indented by one space', async () => {
  const path = join(runtime().userDataDir, 'new', 'record.json');
  const file = { path: 'C:\\a\n한.pdf', jobs: { inspect: { summary: null, pages: [1, [2]], none: undefined } } };
  const files = Object.fromEntries(Array.from({ length: 2000 }, (_, index) => [`한 ${index}.pdf`, file]));
  const record = { schema: 1, none: undefined, files, pending: {}, notes: ['a', {}], intake: null, folder: '' };
  const length = await writeRecord(path, record);
  const text = await readFile(path, 'utf8');
  expect(text).toBe(JSON.stringify(record, null, 1));
  // Counted in UTF-16 units of the text, not in bytes: 한 counts as one, though it takes three
  // bytes in UTF-8.
  expect(length).toBe(text.length);
});
