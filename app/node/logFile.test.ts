import { readFileSync, renameSync, statSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { appendToLog } from './logFile.ts';
import { runtime } from './runtime.ts';

test('a log names no whole phone number, and gives way to a new one when it has become large', () => {
  const log = join(runtime().userDataDir, 'a.log');
  appendToLog(log, 'ENOENT: /in/Kim (010-0000-1234)/a.pdf\n');
  expect(readFileSync(log, 'utf8')).toBe('ENOENT: /in/Kim (…1234)/a.pdf\n');

  const other = join(runtime().userDataDir, 'b.log');
  writeFileSync(other, '');
  truncateSync(other, 21 * 1024 * 1024); // As earlier runs have left it.
  for (const line of ['old', 'new ', 'newer']) appendToLog(other, line);
  expect(readFileSync(other, 'utf8')).toBe('new newer');
  expect(readFileSync(`${other}.1`).subarray(-3).toString()).toBe('old');
});

test('a new log that another thread has begun does not take the place of the large one', () => {
  const log = join(runtime().userDataDir, 'c.log');
  writeFileSync(log, '');
  truncateSync(log, 20 * 1024 * 1024 - 1);
  appendToLog(log, '1');
  renameSync(log, `${log}.1`);
  appendToLog(log, '2');
  expect([log, `${log}.1`].map((path) => statSync(path).size)).toEqual([1, 20 * 1024 * 1024]);
});
