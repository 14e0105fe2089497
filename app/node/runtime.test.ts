import { resolve } from 'node:path';
import { expect, it } from 'vitest';
import { resolveUserDataDir } from './runtime.ts';

it('keeps the user data where the application was started when the folder is given without its whole path', () => {
  expect(resolveUserDataDir(['--user-data-dir=data'], { QK_USER_DATA_DIR: '/other' })).toBe(resolve('data'));
  expect(resolveUserDataDir([], { QK_USER_DATA_DIR: 'data' })).toBe(resolve('data'));
});
