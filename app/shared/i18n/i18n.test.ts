import { expect, it } from 'vitest';
import { changeLanguage, getCurrentLanguage, initI18n, t } from './i18n.ts';

it('translates flat keys, with values as they are and Korean as the last resort', async () => {
  await initI18n('en', {
    ko: { translation: { 'main.saved': '저장됨', 'main.onlyKorean': '한국어' } },
    en: { translation: { 'main.saved': 'Saved: {{name}}' } },
  });
  expect(t('main.saved', { name: 'A&B <1>' })).toBe('Saved: A&B <1>');
  expect(t('main.onlyKorean')).toBe('한국어');

  await changeLanguage('ko');
  expect(t('main.saved')).toBe('저장됨');
  await initI18n('en', {});
  expect([getCurrentLanguage(), t('main.saved', { name: 1 })]).toEqual(['en', 'Saved: 1']);
});
