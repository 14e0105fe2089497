import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { checkCopyDest, copyErrorCode, createCopyDest } from './copyDestination.ts';
import { runtime } from './runtime.ts';

test('tells what stands at the path, and creates the folder only when asked', async () => {
  const folder = join(runtime().userDataDir, 'print', 'copies');
  const file = join(runtime().userDataDir, 'file.txt');
  writeFileSync(file, '');

  expect(await checkCopyDest('')).toEqual({ status: 'not_absolute' });
  expect(await createCopyDest('copies')).toEqual({ status: 'not_absolute' });
  expect(await checkCopyDest(folder)).toEqual({ status: 'missing' });
  expect(await createCopyDest(` ${folder} `)).toEqual({ status: 'ok' });
  expect(await checkCopyDest(file)).toEqual({ status: 'not_dir' });
  expect(await createCopyDest(join(file, 'below'))).toMatchObject({ status: 'error', error: 'not_dir' });
});

test('failures become short codes', () => {
  expect(copyErrorCode({ code: 'EPERM' })).toBe('no_permission');
  expect(copyErrorCode({ code: 'ETIMEDOUT' })).toBe('access_timeout');
  expect(copyErrorCode({ code: 'NAME_EXHAUSTED' })).toBe('name_exhausted');
  expect(copyErrorCode(new Error('/secret/path'))).toBe('unknown');
});
