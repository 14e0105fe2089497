import { expect, test } from 'vitest';
import { editContent, readOperations } from './contentStream.ts';
import type { PdfValue } from './values.ts';

const bytes = (text: string) => Buffer.from(text, 'latin1');
const text = (content: Uint8Array) => Buffer.from(content).toString('latin1');
const operations = (content: string): [string, PdfValue[]][] =>
  [...readOperations(bytes(content))].map(({ operator, operands }) => [
    operator,
    operands.map((value) => (value instanceof Uint8Array ? `(${text(value)})` : value)),
  ]);

test.each<[string, string, [string, PdfValue[]][]]>([
  ['numbers in every notation', '1 -.5 +3. 0 0 100 cm', [['cm', [1, -0.5, 3, 0, 0, 100]]]],
  [
    'operators without a blank between',
    '(a)Tj(b)Tj/F1 9Tf[1]0 d',
    [
      ['Tj', ['(a)']],
      ['Tj', ['(b)']],
      ['Tf', ['/F1', 9]],
      ['d', [[1], 0]],
    ],
  ],
  [
    'strings with brackets, escapes and operators inside',
    String.raw`(a (Q) \) \101\n\q) Tj <48 6> ' 1 2 (x) "`,
    [
      ['Tj', ['(a (Q) ) A\nq)']],
      ["'", ['(H`)']],
      ['"', [1, 2, '(x)']],
    ],
  ],
  [
    'names with coded characters, comments, dictionaries',
    '% q\n/OC <</Name /A#20B /On true/M[/X null]>> BDC',
    [['BDC', ['/OC', { Name: '/A B', On: true, M: ['/X', null] }]]],
  ],
  [
    'keywords that begin like operands',
    'n f true false m null re',
    [
      ['n', []],
      ['f', []],
      ['m', [true, false]],
      ['re', [null]],
    ],
  ],
  [
    'content that breaks off',
    'q 1 0 0 rg (never closed',
    [
      ['q', []],
      ['rg', [1, 0, 0]],
    ],
  ],
])('reads %s', (_, content, expected) => {
  expect(operations(content)).toEqual(expected);
});

test.each([
  ['its length follows from its size', 'BI /W 4 /H 2 /BPC 8 /CS /G ID ab EI cd\nEI', ' Q'],
  ['its length is given', 'BI /W 9 /H 9 /F /Fl /L 8 ID x EI Q y\nEI', '\nQ'],
  ['it is compressed and holds the end mark', 'BI /W 9 /H 9 /F[/Fl] ID x EI \x01\xff y\nEI', ' Q'],
  ['it has no data', 'BI /W 0 /H 0 /IM true ID EI', ' Q'],
])('an inline image is one operation when %s', (_, image, rest) => {
  const [found, next] = readOperations(bytes(image + rest));
  expect([found?.operator, found?.start, found?.end]).toEqual(['BI', 0, image.length]);
  expect(next?.operator).toBe('Q');
});

test('an edit changes its own operations and no other byte', () => {
  const content = bytes('q  % note\r\n0 1 0 0\tk(a)Tj(b)Tj/Cs1 cs 1.000 scn\0f');
  expect(editContent(content, () => undefined)).toBe(content);
  const edited = editContent(content, ({ operator, operands }) => {
    if (operator === 'k') return `${operands.join(' ')} K`;
    if (operator === 'Tj') return '';
    return operator === 'cs' ? '/New cs' : undefined;
  });
  expect(text(edited)).toBe('q  % note\r\n 0 1 0 0 K /New cs 1.000 scn\0f');
});
