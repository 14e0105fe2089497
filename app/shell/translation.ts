/*
 * Reads the language tables from `locales` side by side, starts the shared i18n module in Korean
 * with them, and returns its functions bundled as one translation object.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { changeLanguage, getCurrentLanguage, initI18n, t } from '../shared/i18n/i18n.ts';
import type { Translation } from './context.ts';

const LANGUAGES = ['ko', 'en', 'ja'] as const;

/** The texts that the main process shows: dialogs, notices, answers to the pages. */
export async function loadTranslation(appDir: string): Promise<Translation> {
  const tables = await Promise.all(
    LANGUAGES.map(async (language) => {
      // A missing or malformed file makes the whole load fail, as `Promise.all` rejects with the
      // first error.
      const texts = JSON.parse(await readFile(join(appDir, 'locales', `${language}.json`), 'utf8'));
      return [language, { translation: texts as Record<string, string> }] as const;
    }),
  );
  const resources = Object.fromEntries(tables);
  await initI18n('ko', resources);
  return { t, changeLanguage, currentLanguage: getCurrentLanguage };
}
