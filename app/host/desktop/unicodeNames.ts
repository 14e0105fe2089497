import { spawnSync } from 'node:child_process';

/**
 * The browser and the system's dialogs read and write file names in the letters of the user's locale. One that is not
 * installed counts as plain ASCII: files with Korean names are lost on their way. Then every program that is started
 * from here gets a locale with all letters, and keeps the user's language.
 */
export function useUnicodeNames(env: NodeJS.ProcessEnv = process.env): void {
  if (process.platform !== 'linux') return;
  const { error, stdout } = spawnSync('locale', ['charmap'], { env, encoding: 'utf8' });
  if (error || stdout.trim() === 'UTF-8') return; // Systems without this program know nothing but Unicode.
  const language = (env['LC_ALL'] || env['LC_MESSAGES'] || env['LANG'] || '').replace(/[.@].*/, '');
  if (language && language !== 'C' && language !== 'POSIX') env['LANGUAGE'] ||= language;
  env['LC_ALL'] = 'C.UTF-8';
}
