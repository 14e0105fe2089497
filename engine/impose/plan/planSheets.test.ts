import { expect, test } from 'vitest';
import { type ImposeOverrides, toEnginePreset } from '../../../app/shared/impose/enginePreset.ts';
import type { ImposeFace, PageChoice } from '../../../app/shared/impose/imposeCommand.ts';
import { foldSheets, type PrintedPage } from '../../testing/foldSheets.ts';
import type { Book, BookPage } from '../book.ts';
import { planSheets } from './planSheets.ts';

const A5 = [148, 210] as const;

/** With a trim box and bleed around it, unless there is none. */
function page([w, h]: readonly [number, number], around = 3, more: Partial<BookPage> = {}): BookPage {
  const visible = { w: w + 2 * around, h: h + 2 * around };
  const trim = around ? { x: around, y: around, w, h } : null;
  return { visible, trim, whole: { x: 0, y: 0, ...visible }, isScan: false, ...more };
}

function book(pages: BookPage[]): Book {
  const noPrint = { count: 0, pages: [] };
  return {
    pages,
    annotations: { count: 0, kinds: {}, white: 0, pages: [], noPrint },
    layers: { differ: false, printState: false },
  };
}

const pagesOf = (count: number, ...form: Parameters<typeof page>) => Array.from({ length: count }, () => page(...form));

interface Wanted {
  preset?: object;
  overrides?: ImposeOverrides;
  choices?: Record<string, PageChoice>;
}

function plan(pages: BookPage[], { preset = {}, overrides = {}, choices = {} }: Wanted = {}) {
  return planSheets(book(pages), toEnginePreset(preset, overrides), choices, 'book');
}

function printed({ cells }: ImposeFace): PrintedPage[] {
  return cells.flatMap(({ page, place, rotate = 0 }) =>
    page === null ? [] : { page, x: place!.x + place!.w / 2, y: place!.y + place!.h / 2, head: rotate },
  );
}

const SHEET = { w: 640, h: 450 };
const creep = { enabled: true, paper: 'thickness', thickness: 0.1 };

test.each([
  { method: 'perfect', copies: 2 },
  { method: 'perfect', copies: 2, duplex: false },
  { method: 'saddle', copies: 1 },
  { method: 'saddle', copies: 2, saddle: { duplicate: true, creep } },
  {
    method: 'saddle',
    copies: 2,
    saddle: { duplicate: true, blankPosition: 'before_back_cover' },
    sheet: { w: 320, h: 450 },
  },
  { method: 'cutstack', copies: 1, cutstack: { cols: 3, rows: 2, gap: 4 } },
  { method: 'cutstack', copies: 1, cutstack: { auto: true }, duplex: false },
])('a folded, cut and stacked dummy is the book: %o', ({ copies, ...preset }) => {
  for (const flipAxis of ['vertical', 'horizontal']) {
    for (const rotate1 of [true, false]) {
      for (const count of [4, 5, 7, 16, 30, 64, 200]) {
        const { layout } = plan(pagesOf(count, A5), { preset: { sheet: SHEET, flipAxis, rotate1, ...preset } });
        expect(layout.stops).toEqual([]);
        const books = foldSheets(layout.sheets.map(printed), layout);
        expect(books).toHaveLength(copies);
        for (const pages of books) {
          expect(pages.filter((page) => page !== null)).toEqual(Array.from({ length: count }, (_, at) => at + 1));
        }
      }
    }
  }
});
