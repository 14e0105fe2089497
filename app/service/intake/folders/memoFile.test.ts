import { readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import { intakeStage } from '../intakeStage.ts';
import { intakeMemoContent, writeIntakeMemo } from './memoFile.ts';

process.env['TZ'] = 'Asia/Seoul';

test.each([
  ['0', ''],
  [' \u0007\r\n ', ''],
  ['a\nb\r\nc\rd\t\u0000e', '\uFEFFa\r\nb\r\nc\r\nd\te'],
  ['😀'.repeat(10_001), `\uFEFF${'😀'.repeat(10_000)}\r\n…(이하 생략)`],
])('the note %j is written for every editor', (memo, content) => expect(intakeMemoContent(memo)).toBe(content));

test('a note is written once for a submission, beside those of others', async () => {
  const { core, base, log, put } = intakeStage();
  const write = (memo: string, folder = join(base, 'new', 'Kim')) =>
    writeIntakeMemo(core, folder, memo, '2026-11-04 23:30:05');

  const paths = await Promise.all([write('Two copies'), write('Two copies'), write('Three'), write('Two copies')]);
  expect(paths.map((path) => basename(path!))).toEqual([
    '_memo_083005.txt',
    '_memo_083005.txt',
    '_memo_083005 (1).txt',
    '_memo_083005.txt',
  ]);
  expect(readFileSync(paths[0]!)).toEqual(Buffer.from('\uFEFFTwo copies'));
  expect(readdirSync(join(base, 'new', 'Kim'))).toHaveLength(2);

  put({ file: '' });
  expect(await write('Lost', join(base, 'file'))).toBeNull();
  expect(log.join()).toContain('메모 기록 실패');
});
