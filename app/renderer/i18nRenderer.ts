import {
  getCurrentLanguage,
  initI18n,
  changeLanguage as switchLanguage,
  type TextKey,
  t,
  textOfCode,
} from '../shared/i18n/i18n.ts';

export type { KeyPart, TextKey } from '../shared/i18n/i18n.ts';
export { getCurrentLanguage, t, textOfCode };

const LANGUAGES = ['ko', 'en', 'ja'];
let ready = false;

/** Loads the three tables and starts in the given language; later calls only switch it. */
export async function initRendererI18n(language = 'ko'): Promise<void> {
  if (ready) return changeLanguage(language);
  const tables = await Promise.all(LANGUAGES.map(async (code) => [code, { translation: await loadTable(code) }]));
  await initI18n(language, Object.fromEntries(tables));
  document.documentElement.lang = language;
  ready = true;
}

async function loadTable(code: string): Promise<Record<string, string>> {
  const response = await fetch(`../locales/${code}.json`);
  if (!response.ok) throw new Error(`The texts of "${code}" could not be loaded (${response.status})`);
  return response.json();
}

export async function changeLanguage(language: string): Promise<void> {
  await switchLanguage(language);
  // Typeface, line breaks and word breaks follow the language of the page.
  document.documentElement.lang = language;
}

/** The language of this computer when the application speaks it, else English. */
export function systemLanguage(): string {
  const [language = ''] = navigator.language.toLowerCase().split('-');
  return LANGUAGES.includes(language) ? language : 'en';
}

/** Puts the current language's texts into every element that names a key, with the count that it speaks of. */
export function translateStaticDOM(): void {
  for (const element of document.querySelectorAll<HTMLElement>('[data-i18n]')) {
    const { i18n: key = '', i18nCount: count } = element.dataset;
    const text = t(key as TextKey, count === undefined ? undefined : { count: Number(count) });
    const attributes = element.dataset['i18nAttr'];
    if (!attributes) element.textContent = text;
    else for (const attribute of attributes.split(' ')) element.setAttribute(attribute, text);
  }
}
