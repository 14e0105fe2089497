import library from 'i18next';
import type korean from '../../locales/ko.json';

/** The keys of the Korean table. `app/texts.test.ts` sees to it that the others have the same. */
export type TextKey = keyof typeof korean;

/** What the keys that begin and end so have in between: of 'impose.side.on', `KeyPart<'impose.side.'>` has 'on'. */
export type KeyPart<
  Start extends string,
  End extends string = '',
  Key = TextKey,
> = Key extends `${Start}${infer Part}${End}` ? Part : never;

/** Texts by language code, as the translation library takes them. */
export type TranslationResources = Record<string, { translation: Record<string, string> }>;

/** One of its own: the library’s is the same for all code of a process. */
const i18next = library.createInstance();

/** The first call loads the texts; every later call only switches the language. */
export async function initI18n(language = 'ko', resources: TranslationResources = {}): Promise<void> {
  if (i18next.isInitialized) return changeLanguage(language);
  await i18next.init({
    lng: language,
    fallbackLng: 'ko',
    resources,
    // The keys are flat texts with points in them, not paths into a table of tables.
    keySeparator: false,
    nsSeparator: false,
    // Pages put texts into the document as text, so escaping would show.
    interpolation: { escapeValue: false },
  });
}

/** The texts that need no values, by language and key: the library takes longer over one than a list over a row. */
const plainTexts = new Map<string, string>();

/** The text of a key in the current language, with `{{name}}` filled in from `values`. */
export function t(key: TextKey, values?: Readonly<Record<string, unknown>>): string {
  if (values || !i18next.isInitialized) return i18next.t(key, { ...values });
  const name = `${i18next.language} ${key}`;
  const known = plainTexts.get(name);
  if (known !== undefined) return known;
  const text = i18next.t(key);
  plainTexts.set(name, text);
  return text;
}

/** The key ends in a code of an engine or of the system, which may be one that nobody has put into words. */
export function textOfCode(key: string, otherwise: string, values?: Readonly<Record<string, unknown>>): string {
  const text = /^[\w.]+$/.test(key) ? t(key as TextKey, values) : key;
  return text === key ? otherwise : text;
}

export async function changeLanguage(language: string): Promise<void> {
  await i18next.changeLanguage(language);
}

export function getCurrentLanguage(): string {
  return i18next.language ?? 'ko';
}
