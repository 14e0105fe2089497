/*
 * Runs the whole planning on made-up pages and checks the layout and additions that come out.
 * Helpers build pages and turn short presets into engine presets; a folding model then reads the
 * sheets back as books, or single cells are compared in millimetres. Later tables go through how
 * the book size is found, which warnings appear and which stops are raised. The default sheet
 * measures 430 by 305, which explains most of the positions expected here.
 */
import { expect, test } from 'vitest';
import { type ImposeOverrides, toEnginePreset } from '../../../app/shared/impose/enginePreset.ts';
import type { ImposeFace, ImposeLayout, PageChoice, SizeChoice } from '../../../app/shared/impose/imposeCommand.ts';
import { foldSheets, type PrintedPage } from '../../testing/foldSheets.ts';
import type { BookPage } from '../book.ts';
import { planSheets } from './planSheets.ts';

const A5 = [148, 210] as const;

/** With a trim box and bleed around it, unless there is none. */
function page([w, h]: readonly [number, number], around = 3, more: Partial<BookPage> = {}): BookPage {
  // A5 with 3 around it is 154 by 216, with its trim box at 3, 3.
  const visible = { w: w + 2 * around, h: h + 2 * around };
  // Without a trim box the size has to be found from what is visible, so passing 0 tests a
  // different path through the size detection.
  const trim = around ? { x: around, y: around, w, h } : null;
  // What is in more comes last, so a case can replace the trim box or the whole page set here.
  return { visible, trim, whole: { x: 0, y: 0, ...visible }, isScan: false, ...more };
}

const pagesOf = (count: number, ...form: Parameters<typeof page>) => Array.from({ length: count }, () => page(...form));

interface Wanted {
  preset?: object;
  overrides?: ImposeOverrides;
  choices?: Record<string, PageChoice>;
}

/**
 * Presets are written with names like flipAxis and pass through toEnginePreset, so the tests cover
 * that translation too. The label 'book' is what the file name mark prints.
 */
function plan(pages: BookPage[], { preset = {}, overrides = {}, choices = {} }: Wanted = {}) {
  return planSheets({ pages }, toEnginePreset(preset, overrides), choices, 'book');
}

/**
 * Only the middle of each page and the direction of its head are handed on. Blank cells are
 * dropped, so the folding has to find the gaps itself.
 */
function printed({ cells }: ImposeFace): PrintedPage[] {
  return cells.flatMap(({ page, place, rotate = 0 }) =>
    page === null ? [] : { page, x: place!.x + place!.w / 2, y: place!.y + place!.h / 2, head: rotate },
  );
}

/**
 * Wide enough for four A5 pages side by side, 592 of 640, and two rows of them, 420 of 450.
 */
const SHEET = { w: 640, h: 450 };
/**
 * Thin paper, for cases where creep should be on without mattering much. The creep test raises the
 * thickness to 1 to get whole millimetres.
 */
const creep = { enabled: true, paper: 'thickness', thickness: 0.1 };

// Each case runs with both flip axes, both values of rotate1 and seven page counts, 28 plans per
// case. The copies entry is what the folding must yield; it isn't part of the preset.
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
      // 5, 7 and 30 are no multiples of four, so a stitched book needs blanks for them. 200 makes
      // many sheets.
      for (const count of [4, 5, 7, 16, 30, 64, 200]) {
        const { layout } = plan(pagesOf(count, A5), { preset: { sheet: SHEET, flipAxis, rotate1, ...preset } });
        expect(layout.stops).toEqual([]);
        const books = foldSheets(layout.sheets.map(printed), layout);
        expect(books).toHaveLength(copies);
        for (const pages of books) {
          // Blanks are left out because only the reading order matters here; where they go is
          // tested next.
          expect(pages.filter((page) => page !== null)).toEqual(Array.from({ length: count }, (_, at) => at + 1));
        }
      }
    }
  }
});

test('pages that fill the last sheet are blank where the preset wants them', () => {
  // Gives the first book as it reads after folding, nulls for blanks, and the number of blanks
  // that the plan reports.
  const read = (count: number, preset: object) => {
    const { layout } = plan(pagesOf(count, A5), { preset: { sheet: SHEET, ...preset } });
    return [foldSheets(layout.sheets.map(printed), layout)[0], layout.stats.blanks];
  };
  const beforeCover = { method: 'saddle', saddle: { blankPosition: 'before_back_cover' } };
  expect(read(6, { method: 'saddle' })).toEqual([[1, 2, 3, 4, 5, 6, null, null], 2]);
  expect(read(6, beforeCover)).toEqual([[1, 2, 3, 4, 5, null, null, 6], 2]);
  // A single page is first and last at once. It stays in the right cell, where the front cover is,
  // and isn't pushed behind the blanks.
  expect(plan([page(A5)], { preset: beforeCover }).layout.sheets[0]!.cells).toMatchObject([
    { page: null },
    { page: 1 },
  ]);
  // A leaf has two sides, so 5 pages need one blank here, while stitching would fill up to 8.
  expect(read(5, { method: 'perfect' })).toEqual([[1, 2, 3, 4, 5, null], 1]);
  // Two cells printed on both sides hold 4 pages a sheet, so 5 pages take two sheets and leave 3
  // blanks.
  expect(read(5, { method: 'cutstack', cutstack: { cols: 2, rows: 1 } })).toEqual([
    [1, 2, 3, 4, 5, null, null, null],
    3,
  ]);
});

/**
 * The last match counts: where two copies lie side by side, that is the right one. With A5 on the
 * default sheet its cell starts at x 215, the middle of the sheet.
 */
const cellWith = ({ sheets }: ImposeLayout, wanted: number) =>
  sheets.flatMap(({ cells }) => cells).findLast(({ page }) => page === wanted)!;

test('a page lies with its trim line on the cell and shows the bleed that cutting needs', () => {
  // Two books, spine to spine: nothing bleeds into the other one.
  const [left, right] = plan(pagesOf(2, [210, 297])).layout.sheets[0]!.cells;
  // Two A4 pages take 420 of 430 by 297 of 305, so the block starts at 5, 4. The page with its
  // bleed starts 3 before that; the clip is 213 wide, not 216, because it ends at the spine at x
  // 215.
  expect(left).toEqual({
    ...{ x: 5, y: 4, w: 210, h: 297 },
    ...{ page: 1, rotate: 180, spine: 'r' },
    place: { x: 2, y: 1, w: 216, h: 303 },
    clip: { x: 2, y: 1, w: 213, h: 303 },
  });
  expect(right).toMatchObject({ spine: 'l', clip: { x: 215, y: 1, w: 213, h: 303 } });

  // Only the trimmed page is visible; what bleeds differs from side to side. The pages within don't bleed.
  const whole = { x: 0, y: -2, w: 160, h: 222 };
  // The file has 2 above the trim line, 12 to its right, 10 below it and nothing to its left.
  const cover = page(A5, 0, { trim: { x: 0, y: 0, w: 148, h: 210 }, whole });
  const saddle = { method: 'saddle', sheet: { w: 400, h: 300 } };
  const { layout } = plan([cover, ...pagesOf(7, A5, 0)], { preset: saddle });
  // Bleed is held to 3 where the file has more: 210 + 2 + 3 gives a height of 215, and 148 + 3 a
  // width of 151. The left side is the fold and gets none.
  const expected = { place: { x: 200, y: 45, w: 148, h: 210 }, clip: { x: 200, y: 43, w: 151, h: 215 } };
  expect(cellWith(layout, 1)).toMatchObject(expected);
  expect(cellWith(layout, 3)).toMatchObject({ clip: { x: 200, y: 45, w: 148, h: 210 } });

  // The same bleed must be found when the preset fixes the size and the pages have no trim box:
  // the visible size matches the preset, and the bleed is measured out to the whole page.
  const fixed = { ...saddle, trim: { auto: false, w: 148, h: 210 } };
  expect(cellWith(plan(pagesOf(4, A5, 0, { whole }), { preset: fixed }).layout, 1)).toMatchObject(expected);
});

// The middle of the cell is at 289, 152.5, and each page is laid around it. Centred, 105 by 148
// ends inside the cell and shows no bleed. Scaled up, 74 by 105 doubles, its bleed of 3 becomes 6,
// and 3 of that is printed. Turned and scaled, 210 by 297 grows by 210 / 297 to a width of
// 148.485, which goes 0.24 past the cell on either side.
test.each<[choice: PageChoice, page: BookPage, expected: object]>([
  // Turned clockwise, its bleed with it.
  [
    'rotate90',
    page([210, 148]),
    { rotate: 90, place: { x: 212, y: 44.5, w: 154, h: 216 }, clip: { x: 215, y: 44.5, w: 151, h: 216 } },
  ],
  // Sizes of one series differ a little in shape: no white edge for that.
  ['rotate', page([297, 210], 0), { rotate: 90, place: { x: 214.758, y: 47.5, w: 148.485, h: 210 } }],
  [
    'center',
    page([105, 148]),
    { place: { x: 233.5, y: 75.5, w: 111, h: 154 }, clip: { x: 236.5, y: 78.5, w: 105, h: 148 } },
  ],
  ['scale_up', page([74, 105]), { place: { x: 209, w: 160 }, clip: { x: 215, w: 151, h: 216 } }],
  ['scale_down', page([296, 210], 0), { place: { x: 215, y: 100, w: 148, h: 105 } }],
])('a page unlike the others goes where the user wants it: %s', (choice, other, expected) => {
  // Four A5 pages settle the usual size, so the fifth is the one that needs a choice. Choices are
  // keyed by page number, counted from 1.
  const { layout } = plan([...pagesOf(4, A5), other], { choices: { 5: choice } });
  expect(layout.stops).toEqual([]);
  // The cell stays the same for each choice; only the place and the clip within it change.
  expect(cellWith(layout, 5)).toMatchObject({ x: 215, y: 47.5, w: 148, h: 210, ...expected });
});

// A page of 178 by 155 is 30 wider than the preset's cell. Without a choice the clip ends at the
// cell, 148 wide; once 'center' is chosen, 3 of what hangs over is printed as bleed, 151. With
// 'original' the cell takes the size of the page instead.
test.each<[choice: SizeChoice | undefined, expected: object]>([
  [
    undefined,
    {
      w: 148,
      h: 210,
      place: { x: 200, y: 75, w: 178, h: 155 },
      clip: { x: 215, y: 75, w: 148, h: 155 },
      overflow: true,
    },
  ],
  ['center', { w: 148, h: 210, clip: { x: 215, y: 75, w: 151, h: 155 } }],
  ['fit', { w: 148, h: 210, place: { x: 215, w: 148 }, clip: { x: 215, w: 148 } }],
  ['original', { w: 178, h: 155, place: { x: 215, w: 178 }, clip: { x: 215, w: 178 } }],
])('pages of a size that nobody knows bleed only once they are to be cut: %s', (sizeChoice, expected) => {
  const { layout } = plan(pagesOf(2, [178, 155], 0), {
    preset: { trim: { w: 148, h: 210 } },
    overrides: sizeChoice ? { sizeChoice } : {},
  });
  // A size that nobody knows only leads to a warning, so the sheets are planned even before the
  // user has chosen.
  expect(layout.stops).toEqual([]);
  expect(cellWith(layout, 1)).toMatchObject(expected);
});

test('inner sheets of a stitched book move towards the spine, and their numbers with them', () => {
  // Two A5 pages take 296 by 210 of this sheet, which leaves 12 at the sides and 10 above and
  // below. The numbers expected further down build on these margins.
  const preset = { method: 'saddle', sheet: { w: 320, h: 230 }, saddle: { creep: { ...creep, thickness: 1 } } };
  const numbers = { enabled: true, format: '{page}/{total}', marginX: 8, marginY: 5 };
  const { layout, additions } = plan(pagesOf(12, A5), { preset: { ...preset, numbers } });
  expect(layout.creep).toMatchObject({ max_shift_mm: 2 });
  // Three sheets with two faces each: every sheet further in moves by one more thickness of 1, and
  // both of its faces share the shift.
  expect(layout.sheets.map((face) => face.creep)).toEqual([0, 0, 1, 1, 2, 2]);
  expect(cellWith(layout, 1)).toMatchObject({ place: { x: 157 }, clip: { x: 160, w: 151 } });
  // Page 5 is on the innermost sheet. Its cell stays at 160 while the page moves 2 towards the
  // spine, from 157 to 155, so the clip loses 2 at the outer edge, 151 to 149.
  expect(cellWith(layout, 5)).toMatchObject({ x: 160, place: { x: 155 }, clip: { x: 160, w: 149 } });
  // Index 4 is the front of the third sheet, with pages 8 and 5. Both numbers move 2 towards the
  // fold, to the right on the left page and to the left on the right one.
  expect(additions[4]!.texts).toMatchObject([
    { text: '8/12', x: 12 + 8 + 2, y: 10 + 210 - 5, align: 'left' },
    { text: '5/12', x: 308 - 8 - 2, align: 'right' },
  ]);
  // With a single sheet nothing lies inside anything else. Creep is still reported, with a shift
  // of 0.
  const one = plan(pagesOf(4, A5), { preset }).layout;
  expect([one.creep, one.sheets[0]!.creep]).toMatchObject([{ max_shift_mm: 0 }, 0]);
});

test('page numbers count as the preset says, also past pages without one', () => {
  const read = (numbers: object, choices = {}) => {
    // The eighth page is smaller, so it can be left out by a choice. Without that choice the plan
    // has a stop, but the additions are still made and can be read.
    const pages = [...pagesOf(7, A5), page([105, 148])];
    // Printed on one side, each face shows a single page, so the first text of each face gives the
    // numbers in page order.
    const { additions } = plan(pages, { preset: { duplex: false, numbers: { enabled: true, ...numbers } }, choices });
    return additions.map(({ texts }) => texts[0]?.text);
  };
  const none = undefined;
  expect(read({ startPage: 3, start: 1, format: '{page}/{total}' })).toEqual([
    none,
    none,
    '1/6',
    '2/6',
    '3/6',
    '4/6',
    '5/6',
    '6/6',
  ]);
  // The range may be written backwards. Pages without a number still count, so page 3 keeps its 3.
  expect(read({ exclude: '2, 5~4' })).toEqual(['1', none, '3', none, none, '6', '7', '8']);
  // Here the excluded pages don't count: page 3 gets 2 and page 6 gets 3.
  expect(read({ exclude: '2, 4-5', excludeFromCount: true })).toEqual(['1', none, '2', none, none, '3', '4', '5']);
  // Leaving out page 8 removes its face but not its count, so the total stays 8.
  expect(read({ format: '{page}/{total}' }, { 8: 'skip' })).toEqual(['1/8', '2/8', '3/8', '4/8', '5/8', '6/8', '7/8']);
});

test('a number stands where the leaf has its outside, whichever way the leaf lies', () => {
  const numbers = { enabled: true, position: 'top-outside', marginX: 8, marginY: 5, size: 10 };
  const { additions } = plan(pagesOf(2, [210, 297]), { preset: { numbers, flipAxis: 'horizontal' } });
  // The height of the digits in millimetres, about 2.6: 10 points at 72 to the inch, times the
  // share that digits have of the text size.
  const digits = (10 / 72) * 25.4 * 0.73;
  // Two copies lie spine to spine, so the outside is at the sheet's left and right edges, x 13 and
  // 417, on both faces. One copy lies upside down: its top is at the bottom of the sheet, 301, and
  // its text is turned by 180. On the back the two swap, as the sheet is flipped over its
  // horizontal axis.
  expect(
    additions.map(({ texts }) => texts.map(({ x, y, align, rotate }) => [x, Math.round(y * 10) / 10, align, rotate])),
  ).toEqual([
    [
      [5 + 8, Math.round((301 - 5 - digits) * 10) / 10, 'right', 180],
      [425 - 8, Math.round((4 + 5 + digits) * 10) / 10, 'right', 0],
    ],
    [
      [5 + 8, Math.round((4 + 5 + digits) * 10) / 10, 'left', 0],
      [425 - 8, Math.round((301 - 5 - digits) * 10) / 10, 'left', 180],
    ],
  ]);
});

test('marks lie outside the bleed, at every cut but not at the fold', () => {
  const preset = { method: 'saddle', sheet: { w: 320, h: 230 }, marks: { crop: true, bleed: false, fileName: true } };
  const [face] = plan(pagesOf(4, A5), { preset }).additions;
  // The block runs from 12 to 308 and from 10 to 220. Marks start 3 outside it, past the bleed,
  // and are 5 long. None stands at x 160, where the sheet is folded.
  expect(face!.lines).toEqual([
    { from: [12, 7], to: [12, 2] },
    { from: [12, 223], to: [12, 228] },
    { from: [308, 7], to: [308, 2] },
    { from: [308, 223], to: [308, 228] },
    { from: [9, 10], to: [4, 10] },
    { from: [311, 10], to: [316, 10] },
    { from: [9, 220], to: [4, 220] },
    { from: [311, 220], to: [316, 220] },
  ]);
  expect(face!.texts).toMatchObject([{ text: 'book', rotate: 0 }]);
  // The lower trim line is at 220 and the bleed ends at 223, so the name must start below that.
  expect(face!.texts[0]!.y).toBeGreaterThan(223);
});

/**
 * Neither a standard size nor one with even bleed around it, so the detection has to fall back to
 * the preset.
 */
const ODD = [230, 280] as const;
const scan = (w: number, h: number) => page([w, h], 0, { isScan: true });
/**
 * The trim box is as large as the page itself, so it says nothing about bleed.
 */
const framed = (w: number, h: number) => page([w, h], 0, { trim: { x: 0, y: 0, w, h } });
const fixed = { trim: { auto: false, w: 148, h: 210, bleed: 2 } };

// 216 by 303 is A4 with 3 on each side, so a trim box of that size is passed over, unless the
// preset names 216 by 303 itself. A box of 200 by 260 has no standard size within and counts as it
// is. Small differences are evened out: 147.8 by 210.1 is taken as A5.
test.each<[code: string, size: string | null, pages: BookPage[], preset: object, base: object]>([
  ['trimbox', 'A5', pagesOf(2, [147.8, 210.1], 5), {}, { w: 148, h: 210, bleed: 5 }],
  ['standard', 'A4', [page([297.3, 209.8], 0)], {}, { w: 297, h: 210, bleed: 0 }],
  ['standard', 'A5', [scan(148.5002, 210), scan(149, 209), scan(148.9, 211)], {}, { w: 148, h: 210 }],
  ['preset_size', null, [page([216, 303], 0)], { trim: { w: 216, h: 303 } }, { w: 216, h: 303, bleed: 0 }],
  ['standard_bleed', 'A4', [page([216, 303], 0)], {}, { w: 210, h: 297, bleed: 3 }],
  // Some programs write the whole page as its trim box, whatever they add around it.
  ['standard_bleed', 'A4', [framed(216, 303)], {}, { w: 210, h: 297, bleed: 3 }],
  ['trimbox', null, [framed(216, 303)], { trim: { w: 216, h: 303 } }, { w: 216, h: 303, bleed: 0 }],
  ['trimbox', null, [framed(200, 260)], {}, { w: 200, h: 260, bleed: 0 }],
  ['preset', 'A5', pagesOf(2, [152, 214], 0), fixed, { w: 148, h: 210, bleed: 2 }],
  ['preset', 'A5', pagesOf(2, A5, 5), fixed, { w: 148, h: 210, bleed: 2 }],
  ['fallback', 'A4', [page(ODD, 0), page(ODD, 0), page(A5)], {}, { w: 210, h: 297, bleed: 0 }],
])('finds the size of the book by its %s: %s', (code, size, pages, preset, base) => {
  const { detect } = plan(pages, { preset }).layout;
  expect(detect).toMatchObject({ base: { ...base, size, source: code }, reason: { code, size } });
  expect(detect.reason.mismatch).not.toBe(true);
  // The groups together must hold as many pages as the book.
  expect(detect.groups.flatMap((group) => group.pages)).toHaveLength(pages.length);
});

/**
 * Two A4 pages fill this sheet exactly, which leaves no room for outer bleed, marks or a file
 * name.
 */
const A4_SADDLE = { method: 'saddle', sheet: { w: 420, h: 297 } };

// Some numbers, worked out: 20 stitched pages make 5 sheets, so the innermost, pages 9 to 12,
// moves by 4, more than the bleed of 3. A page of 230 by 280 is 20 wider and 17 lower than A4, and
// fits at 210 / 230, 91.304 percent. Leaving out page 1 isn't reported as a choice, because it has
// the usual size.
test.each<[code: string, pages: BookPage[], wanted: Wanted, expected: object]>([
  [
    'outer_bleed_cut',
    pagesOf(8, [210, 297]),
    { preset: A4_SADDLE },
    { level: 'review', values: { from: 3, to: 0, direction: 'lr', method: 'saddle' }, faces: [0, 1, 2, 3] },
  ],
  [
    'inner_bleed_cut',
    pagesOf(4, [210, 297]),
    { preset: { rotate1: false } },
    { level: 'review', values: { from: 3, to: 1, direction: 'lr' }, faces: [0, 1, 2, 3] },
  ],
  ['marks_no_room', pagesOf(8, [210, 297]), { preset: A4_SADDLE }, { level: 'info', values: { space: 0 } }],
  [
    'file_name_no_room',
    pagesOf(8, [210, 297]),
    { preset: { ...A4_SADDLE, marks: { fileName: true } } },
    { level: 'info', values: { space: 0 } },
  ],
  ['bleed_limited', pagesOf(8, A5, 31), {}, { level: 'review', values: { from: 31, to: 3 } }],
  [
    'saddle_too_many',
    pagesOf(84, A5),
    { preset: { method: 'saddle' } },
    { level: 'info', values: { pages: 84, max: 80 } },
  ],
  [
    'creep_bleed',
    pagesOf(20, A5),
    { preset: { method: 'saddle', saddle: { creep: { ...creep, thickness: 1 } } } },
    { level: 'info', pages: [9, 10, 11, 12], values: { shift: 4, bleed: 3 } },
  ],
  [
    'sheet_rotated',
    pagesOf(8, A5),
    { overrides: { sheetRotated: true } },
    { level: 'choice', values: { w: 305, h: 430 } },
  ],
  [
    'choice_applied',
    [...pagesOf(3, A5), page([210, 148])],
    { choices: { 1: 'skip', 4: 'rotate90' } },
    { level: 'choice', pages: [4], values: { choice: 'rotate90' } },
  ],
  [
    'detect_fallback',
    pagesOf(8, ODD, 0),
    {},
    {
      level: 'review',
      needs_choice: true,
      values: {
        preset_w: 210,
        preset_h: 297,
        w: 230,
        h: 280,
        dw: 20,
        dh: -17,
        same_shape: false,
        preset_size: 'A4',
        fit_pct: 91.304,
        recommended: 'fit',
        original: { need_w: 460, need_h: 280, sheet_w: 430, sheet_h: 305, fits: false, fits_rotated: false },
      },
    },
  ],
  [
    'detect_fallback',
    pagesOf(8, ODD, 0),
    { overrides: { sizeChoice: 'fit' } },
    { level: 'choice', values: { choice: 'fit' } },
  ],
  [
    'size_mismatch',
    pagesOf(8, A5, 0),
    { preset: { trim: { auto: false } } },
    { level: 'review', needs_choice: true, values: { same_shape: true, shape_pct: 70.476, recommended: 'fit' } },
  ],
  ['size_mismatch', pagesOf(8, [158, 220], 0), { preset: fixed }, { values: { recommended: 'center' } }],
])('warns of %s', (code, pages, wanted, expected) => {
  const { layout } = plan(pages, wanted);
  expect(layout.stops).toEqual([]);
  // A warning that is absent gives undefined, which fails the match.
  expect(layout.warnings.find((warning) => warning.code === code)).toMatchObject(expected);
});

// Options depend on what helps. A5 on its side fits exactly once turned, so 'rotate' with scaling
// isn't offered. Upright A4 gains nothing by turning, so a 'rotate90' chosen for it is ignored and
// the stop remains. A sheet of 280 by 220 is too small for 296 by 210 either way, so nothing is
// offered.
test.each<[code: string, pages: BookPage[], wanted: Wanted, expected: object]>([
  [
    'mixed_landscape',
    [...pagesOf(3, A5), page([210, 148])],
    {},
    {
      page: 4,
      options: ['rotate90', 'scale_down', 'skip'],
      values: { w: 210, h: 148, base_w: 148, base_h: 210 },
      faces: [3],
    },
  ],
  ['mixed_smaller', [...pagesOf(3, A5), page([105, 148])], {}, { page: 4, options: ['scale_up', 'center', 'skip'] }],
  [
    'mixed_larger',
    [...pagesOf(3, A5), page([210, 297])],
    { choices: { 4: 'rotate90' } },
    { page: 4, options: ['scale_down', 'center', 'skip'] },
  ],
  [
    'sheet_too_small',
    pagesOf(4, A5),
    { preset: { sheet: { w: 220, h: 305 } } },
    {
      page: null,
      options: ['rotate_sheet'],
      values: { need_w: 296, need_h: 210, avail_w: 220, avail_h: 305, rotated_w: 305, rotated_h: 220 },
      faces: [0, 1, 2, 3],
    },
  ],
  // Turned for another preset.
  [
    'sheet_too_small',
    pagesOf(4, A5),
    { preset: { sheet: { w: 305, h: 220 } }, overrides: { sheetRotated: true } },
    { options: ['rotate_sheet'] },
  ],
  ['sheet_too_small', pagesOf(4, A5), { preset: { sheet: { w: 280, h: 220 } } }, { options: [] }],
  ['no_pages', pagesOf(2, A5), { choices: { 1: 'skip', 2: 'skip' } }, {}],
])('stops for %s', (code, pages, wanted, expected) => {
  const { layout } = plan(pages, wanted);
  // Matching against a list of one also checks that no other stop is raised.
  expect(layout.stops).toMatchObject([{ code, ...expected }]);
});
