import { readFileSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { appendToLog } from './logFile.ts';
import { runtime } from './runtime.ts';

test('a log names no whole phone number, and gives way to a new one when it has become large', () => {
  const log = join(runtime().userDataDir, 'a.log');
  appendToLog(log, 'ENOENT: /in/Kim (010-0000-1234)/a.pdf\n');
  expect(readFileSync(log, 'utf8')).toBe('ENOENT: /in/Kim (…1234)/a.pdf\n');

  const other = join(runtime().userDataDir, 'b.log');
  appendToLog(other, '');
  truncateSync(other, 21 * 1024 * 1024); // As earlier runs have left it.
  const lines = Array.from({ length: 22 }, () => 'x'.repeat(1024 * 1024));
  for (const line of [...lines, 'last']) appendToLog(other, line);
  expect(readFileSync(other, 'utf8')).toBe('last');
  expect(readFileSync(`${other}.1`).length).toBeGreaterThan(40 * 1024 * 1024);
});
