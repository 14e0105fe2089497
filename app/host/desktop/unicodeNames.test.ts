/*
 * Compares the environment before and after the change, leaving out PATH, which is passed along
 * only because the program `locale` must be found for the character set to be known.
 */
import { expect, it } from 'vitest';
import { useUnicodeNames } from './unicodeNames.ts';

it.runIf(process.platform === 'linux')('replaces only a locale that has no Korean letters', () => {
  const after = (env: NodeJS.ProcessEnv) => {
    const changed = { PATH: process.env['PATH'], ...env };
    useUnicodeNames(changed);
    const { PATH, ...rest } = changed;
    return rest;
  };
  expect(after({ LANG: 'C.UTF-8' })).toEqual({ LANG: 'C.UTF-8' });
  expect(after({ LANG: 'xx_XX.UTF-8' })).toEqual({ LANG: 'xx_XX.UTF-8', LANGUAGE: 'xx_XX', LC_ALL: 'C.UTF-8' });
  expect(after({ LC_ALL: 'POSIX' })).toEqual({ LC_ALL: 'C.UTF-8' });
});
