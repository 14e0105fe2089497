import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { APP_ORIGIN, localFileAddress } from '../../../shared/address.ts';
import { answerOwnAddress } from './OwnFiles.ts';

const dir = mkdtempSync(join(tmpdir(), 'moxtrel-own-'));
const appDir = join(dir, 'app');
const local = join(dir, '주문 #1 50%.pdf');
mkdirSync(join(appDir, 'renderer'), { recursive: true });
writeFileSync(join(appDir, 'renderer/index.html'), 'page');
writeFileSync(join(dir, 'secret.html'), 'secret');
writeFileSync(local, '0123456789');
afterAll(() => rmSync(dir, { recursive: true, force: true }));

test.each([
  ['/renderer/index.html?a#b', 200, 'page'],
  ['/renderer/none.html', 404, ''],
  ['/../secret.html', 404, ''],
  ['/..%2Fsecret.html', 404, ''],
  ['/%2e%2e/secret.html', 404, ''],
  ['/%', 404, ''],
  ['/local/%', 404, ''],
])('the application’s own address %s', async (path, status, content) => {
  const answer = await answerOwnAddress(appDir, APP_ORIGIN + path, undefined);
  expect([answer.status, answer.body.toString()]).toEqual([status, content]);
});

test.each([
  [undefined, 200, '0123456789', undefined],
  ['bytes=2-4', 206, '234', 'bytes 2-4/10'],
  ['bytes=7-', 206, '789', 'bytes 7-9/10'],
  ['bytes=-2', 206, '89', 'bytes 8-9/10'],
  ['bytes=5-99', 206, '56789', 'bytes 5-9/10'],
  ['bytes=10-', 416, '', 'bytes */10'],
  ['lines=1-2', 200, '0123456789', undefined],
])('the range %s of a local file', async (range, status, content, contentRange) => {
  const answer = await answerOwnAddress(appDir, localFileAddress(local), range);
  expect([answer.status, answer.body.toString(), answer.headers['content-range']]).toEqual([
    status,
    content,
    contentRange,
  ]);
});
