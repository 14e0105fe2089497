/*
 * Checks the way from the text of a product option to a paper, and from that paper and the page
 * sizes of a file to a verdict. The tables feed one case a row through `parseProductOption` and
 * `checkOrderPaper`. The last test covers files of which only sizes are known, and the labels.
 */
import { expect, test } from 'vitest';
import type { PageBoxes, PageBoxGroup } from './inspectCommand.ts';
import { checkOrderPaper, pageBoxesFromSizes, paperInfoKo, paperLabel, parseProductOption } from './orderPaper.ts';

// Sides come back sorted, so 420 X297 is expected as 297, 420. In the third row "단면 / 양면" is the
// name of the option and gives no sides, while its slash still splits the paper name. A closed
// bracket, as in "(색상)", gives no name, and a side of 0 gives no paper.
test.each<[string, paper: [string, number, number] | null, sides: string | null]>([
  ['용지 : 8절지(270x390mm) / 인쇄: 양면', ['8절지', 270, 390], 'double'],
  ['단면/양면 : 양면 | 420 X297mm', ['', 297, 420], 'double'],
  ['단면 / 양면, A4 (210.5*297 mm)', ['단면 / 양면, A4'.split('/').at(-1)!.trim(), 210.5, 297], null],
  ['수량 100 (색상) 100×150mm 단면', ['', 100, 150], 'single'],
  ['0x100mm', null, null],
  ['A4', null, null],
])('the option "%s"', (text, paper, sides) => {
  const option = parseProductOption(text);
  expect(option?.paper && [option.paper.name, option.paper.w, option.paper.h]).toEqual(paper);
  expect(option?.sides).toBe(sides);
});

const OCTAVO = { name: '8절지', w: 270, h: 390 };

/**
 * Each group defaults to one untrimmed page of exactly the ordered paper, so a case states only
 * what deviates. The page total is summed from the groups, as `partial` depends on it.
 */
function boxes(...groups: Partial<PageBoxGroup>[]): PageBoxes {
  const whole = groups.map((group) => ({ w: 270, h: 390, trim: false, count: 1, pages: [], ...group }));
  return { pages: whole.reduce((sum, { count }) => sum + count, 0), groups: whole, groups_truncated: false };
}

// For A4 pages on 270×390 the scale is the smaller of 270/210 = 1.285 and 390/297 = 1.313, hence
// 128. The shapes differ by about 2 %, which is within the 3 % allowed.
test.each<[string, PageBoxes, object]>([
  ['the paper itself, lying', boxes({ w: 392, h: 268 }), { status: 'same', bleed: false }],
  ['the paper with its bleed', boxes({ w: 276, h: 396 }), { status: 'same', bleed: true }],
  ['a trimmed page that is larger', boxes({ w: 276, h: 396, trim: true }), { status: 'differ', scalePct: 97 }],
  [
    'a smaller page of nearly the same shape',
    boxes({ w: 210, h: 297, count: 2 }),
    {
      status: 'differ',
      file: { w: 210, h: 297, name: 'A4' },
      scalePct: 128,
      ratioDiffers: false,
      partial: false,
      pages: [],
    },
  ],
  [
    'some pages of another size',
    boxes({ count: 7 }, { w: 100, h: 100, count: 1, pages: [[9, 9]] }, { w: 90, h: 50.04, count: 2, pages: [[3, 4]] }),
    {
      file: { w: 50, h: 90, name: '' },
      ratioDiffers: true,
      partial: true,
      pages: [3, 4, 9],
      diffCount: 3,
      total: 10,
      kinds: 2,
    },
  ],
  [
    'very many of them',
    boxes({}, { w: 100, h: 100, count: 300, pages: [[2, 301]] }),
    { pages: Array.from({ length: 200 }, (_, at) => at + 2) },
  ],
  [
    'more sizes than are listed',
    {
      ...boxes({}),
      ...{ pages: 9, groups_truncated: true },
      rest: { count: 8, short_min: 270, short_max: 300, long_min: 390, long_max: 400, trim_any: false },
    },
    { file: { w: 300, h: 400 }, partial: true, pages: [], diffCount: 8 },
  ],
  ['no page of any size', boxes({ w: 0 }), { status: 'skip', reason: 'no_pages' }],
])('%s', (_, pages, outcome) => {
  // `toMatchObject` compares only the listed fields, so a row may leave out those it is not about.
  expect(checkOrderPaper(OCTAVO, pages)).toMatchObject(outcome);
});

test('where only sizes are known, and what people read', () => {
  const sizes = pageBoxesFromSizes({
    kinds: 2,
    top: [
      [270, 390, 4],
      [210, 297, 2],
    ],
  });
  // Page numbers are unknown here, so `pages` is empty although only 2 of the 6 pages differ.
  expect(checkOrderPaper(OCTAVO, sizes)).toMatchObject({ partial: true, pages: [], diffCount: 2, total: 6 });
  expect(pageBoxesFromSizes({ kinds: 0, top: [] })).toBeNull();
  expect(paperLabel(OCTAVO)).toBe('8절(270×390)');
  expect(paperInfoKo({ name: '', w: 210.5, h: 297 }, 'single')).toBe('210.5×297 · 단면');
});
