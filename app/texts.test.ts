import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, it } from 'vitest';

const app = fileURLToPath(new URL('.', import.meta.url));
const languages = ['ko', 'en', 'ja'] as const;
const tables = Object.fromEntries(
  languages.map((language) => [language, JSON.parse(readFileSync(join(app, 'locales', `${language}.json`), 'utf8'))]),
) as Record<(typeof languages)[number], Record<string, string>>;

const EMPTY_ON_PURPOSE = new Set([
  'en sheetNest.unit', // English writes no counter word behind the number
]);

/** Only English has forms for one and for several; in the other languages the bare key stands for both. */
const bare = (key: string) => key.replace(/_(one|other)$/, '');
const keysOf = (table: Record<string, string>) => [...new Set(Object.keys(table).map(bare))].sort();
const namesIn = (text = '') => text.match(/(?<=\{\{)\w+(?=\}\})/g) ?? [];

const sources = readdirSync(app, { recursive: true })
  .map(String)
  .filter((file) => /\.(ts|html)$/.test(file) && !/test\w*\.ts$/i.test(file))
  .map((file) => ({ file, code: readFileSync(join(app, file), 'utf8') }));

it('has every text in all three languages, with the same places for values', () => {
  expect(keysOf(tables.en)).toEqual(keysOf(tables.ko));
  expect(keysOf(tables.ja)).toEqual(keysOf(tables.ko));
  const differing = Object.entries(tables.en).filter(([key, text]) =>
    [tables.ko, tables.ja].some((table) => String(namesIn(table[bare(key)]).sort()) !== String(namesIn(text).sort())),
  );
  expect(differing.map(([key]) => key)).toEqual([]);

  const empty = languages.flatMap((language) =>
    Object.keys(tables[language]).filter(
      (key) => tables[language][key] === '' && !EMPTY_ON_PURPOSE.has(`${language} ${key}`),
    ),
  );
  expect(empty).toEqual([]);
});

it('has every text that the code and the pages ask for', () => {
  const known = keysOf(tables.ko);
  const groups = [...new Set(known.map((key) => key.split('.')[0]))].join('|');
  // Keys also travel through tables and parameters: every literal that begins like a known key counts as one.
  const key = new RegExp(
    `(?<=\\bt\\(['"\`]|data-i18n=")([\\w.]+)(["'\`]|\\$\\{)|(?<=["'\`])((?:${groups})\\.[\\w.]*)(["'\`]|\\$\\{)`,
    'g',
  );
  const isFileOrHost = (text: string) =>
    /\.(c?js|m?ts|json|pdf|png|svg|css|html|log|worker|child|invalid|localhost)$/.test(text);
  const isKnown = (text: string, isBeginning: boolean) =>
    isBeginning ? known.some((other) => other.startsWith(text)) : known.includes(text);

  const missing = sources.flatMap(({ file, code }) =>
    [...code.matchAll(key)]
      .map(([, call, callEnd, literal, literalEnd]) => ({
        text: call ?? literal ?? '',
        end: callEnd ?? literalEnd,
      }))
      .filter(({ text, end }) => !isFileOrHost(text) && !isKnown(text, end === '${' || text.endsWith('.')))
      .map(({ text }) => `${file}: ${text}`),
  );
  expect(missing).toEqual([]);
});

it('is given every value that it names, as far as the call writes them out', () => {
  const call = /\bt\(\s*'([\w.]+)'(?:,\s*\{(.*?)\},?\s*)?\)/gs;
  const missing = sources.flatMap(({ file, code }) =>
    [...code.matchAll(call)].flatMap(([, key = '', values = '']) =>
      namesIn(tables.ko[key])
        .filter((name) => !values.includes('...') && !new RegExp(`(^|,)\\s*${name}\\s*(:|,|$)`).test(values))
        .map((name) => `${file}: ${key} without ${name}`),
    ),
  );
  expect(missing).toEqual([]);
});
