/*
 * Checks lookup, fallback and switching on one shared translation instance, so the steps build on
 * each other.
 */
import { expect, it } from 'vitest';
import { changeLanguage, getCurrentLanguage, initI18n, t } from './i18n.ts';

it('translates flat keys, with values as they are and Korean as the last resort', async () => {
  await initI18n('en', {
    ko: { translation: { 'impose.export.saved': '저장됨', 'common.close': '한국어' } },
    en: { translation: { 'impose.export.saved': 'Saved: {{name}}' } },
  });
  expect(t('impose.export.saved', { name: 'A&B <1>' })).toBe('Saved: A&B <1>');
  // English lacks this key, so the Korean text answers.
  expect(t('common.close')).toBe('한국어');

  await changeLanguage('ko');
  expect(t('impose.export.saved')).toBe('저장됨');
  // Already initialized: the empty resources are ignored and the texts loaded first remain.
  await initI18n('en', {});
  expect([getCurrentLanguage(), t('impose.export.saved', { name: 1 })]).toEqual(['en', 'Saved: 1']);
});
