import { appendFileSync, existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { runtime } from '../../node/runtime.ts';
import type { ReceivedFile } from './steps.ts';
import { UnfinishedFiles } from './UnfinishedFiles.ts';

const fileOf = (fileKey: string) => ({ filePath: `/in/${fileKey}.pdf`, ref: { fileKey } }) as ReceivedFile;

test('a killed application leaves what it had not finished, with what was known of it by then', async () => {
  const path = join(runtime().userDataDir, 'intake-unfinished.jsonl');
  const first = new UnfinishedFiles('run1', console);
  const files = ['j1', 'j2', 'j3', 'j4'].map(fileOf);
  await Promise.all(files.map((file) => first.begin(file)));
  first.end('run1:j1');
  await first.change(files[1]!.ref, { tries: 1 });
  await first.change(files[3]!.ref, { tries: 5 });
  appendFileSync(path, '\n["run1:j3",nu');

  const second = new UnfinishedFiles('run2', console);
  await second.begin(fileOf('j1'));
  const givenUp: unknown[] = [];
  const left = await second.left(async (hopeless) => givenUp.push(...hopeless));
  expect(givenUp).toEqual([{ ...files[3], tries: 5 }]);
  expect([...left]).toEqual([
    ['run1:j3', files[2]],
    ['run1:j2', { ...files[1], tries: 1 }],
  ]);

  for (const key of [...left.keys(), 'run2:j1']) second.end(key);
  await second.begin(fileOf('j2'));
  second.end('run2:j2');
  expect(await second.left(async () => expect.fail('Told twice'))).toEqual(new Map());
  expect(existsSync(path)).toBe(false);
});
