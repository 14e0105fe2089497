/*
 * Checks that every listed fault code has its own words in Korean, English and Japanese, and that
 * system messages about a full or absent folder are translated too. The one test shares the
 * language held by the translation module, so the order counts: the loop ends on Japanese, and the
 * later lines compare with that table.
 */
import { expect, test } from 'vitest';
import en from '../locales/en.json' with { type: 'json' };
import ja from '../locales/ja.json' with { type: 'json' };
import ko from '../locales/ko.json' with { type: 'json' };
import { translateFailReason } from './failReasons.ts';
import { changeLanguage, initI18n } from './i18n/i18n.ts';
import { PDF_FAULTS, PICTURE_FAULTS } from './partFaults.ts';
import { TimeLimitExceeded } from './timeLimit.ts';

test('every fault of a PDF or picture has words in each language, also behind the name of its file', async () => {
  await initI18n('ko', { ko: { translation: ko }, en: { translation: en }, ja: { translation: ja } });
  const faults = [...PDF_FAULTS, ...PICTURE_FAULTS];
  const languages = ['ko', 'en', 'ja'];
  const texts = new Set<string>();
  for (const language of languages) {
    await changeLanguage(language);
    for (const fault of faults) texts.add(translateFailReason(fault));
  }
  // A text missing in English or Japanese would fall back to Korean and shrink the set, as would
  // two faults worded alike.
  expect(texts.size).toBe(languages.length * faults.length);
  expect([...texts].filter((text) => /ERR_|thumb\.|main\./.test(text))).toEqual([]);
  expect(translateFailReason('ERR_BACKGROUND_MODEL|u2netp')).toContain('u2netp');
  expect(translateFailReason("ENOSPC: no space left on device, copyfile 'a.pdf' -> 'b.pdf'")).toBe(
    ja['folderFault.full'],
  );
  for (const reason of ['ENOSPC: no space left on device, write', 'database or disk is full'])
    expect(translateFailReason(reason)).toBe(ja['folderFault.full']);
  expect(translateFailReason(new TimeLimitExceeded(5000).message)).toBe(ja['folderFault.away']);
  expect(translateFailReason('menu: A.pdf: ERR_NO_PDF')).toBe(`menu: A.pdf: ${translateFailReason('ERR_NO_PDF')}`);
});
