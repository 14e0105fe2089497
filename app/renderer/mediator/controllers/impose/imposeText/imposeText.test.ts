/*
 * Checks the texts of the imposition screen against the real English, Japanese and Korean
 * translations. Most cases compare the exact English wording, so editing en.json can fail them
 * just as a change in code can. The helper said runs a text in every language first, to find
 * missing keys and unfilled places, and returns the English one. The language is state shared by
 * all tests and is set back to English before each. Tables of cases cover warnings, stops and
 * detection reasons; the rest test sizes, choices, creep and badges.
 */
import { beforeAll, beforeEach, expect, it } from 'vitest';
import en from '../../../../../locales/en.json' with { type: 'json' };
import ja from '../../../../../locales/ja.json' with { type: 'json' };
import ko from '../../../../../locales/ko.json' with { type: 'json' };
import { changeLanguage, initI18n } from '../../../../../shared/i18n/i18n.ts';
import { type Creep, normalizeCreep } from '../../../../../shared/impose/creep.ts';
import type {
  ImposeDetect,
  ImposeLayout,
  ImposeStop,
  ImposeWarning,
} from '../../../../../shared/impose/imposeCommand.ts';
import type { ImposeJobSummary } from '../../../../../shared/impose/imposeJobs.ts';
import { defaultPresets } from '../../../../../shared/impose/preset.ts';
import { creepCalcText, creepExamplesText, creepSummary } from './creep.ts';
import { detectText, visibleSizeGroups } from './detection.ts';
import { autoSizeName, statusBadge, whenText } from './jobs.ts';
import { mm, mm2, mm3 } from './numbers.ts';
import { pagesText, rangeText, sheetPagesText } from './pages.ts';
import { needsChoiceToast, objectParticleKey, sizeChoiceView, sizeDiffText } from './sizeChoice.ts';
import { pageSizeText, paperName, sizeShort } from './sizes.ts';
import { stopText } from './stops.ts';
import { warningLines, warningText } from './warnings.ts';

/**
 * English has to stay last: said leaves the last language set, and its result is compared with
 * English texts.
 */
const languages = ['ko', 'ja', 'en'];
beforeAll(() => initI18n('en', { en: { translation: en }, ko: { translation: ko }, ja: { translation: ja } }));
beforeEach(() => changeLanguage('en'));

/** Says it in the other languages, too: no key, no place for a value and no missing value may show. */
async function said(say: () => unknown): Promise<unknown> {
  for (const language of languages) {
    await changeLanguage(language);
    // JSON.stringify leaves out undefined properties and writes NaN as null, so the pattern finds
    // these words only where they were put into a text. An untranslated key shows up as "impose."
    // followed by its name.
    expect(JSON.stringify(say())).not.toMatch(/impose\.|\{\{|undefined|NaN/);
  }
  return say();
}

it('rounds lengths as the engine does', () => {
  // Halves go up, also below zero: 12.25 becomes 12.3 but -12.25 becomes -12.2. Null and an empty
  // string count as 0, whereas undefined gives no text.
  expect([12, 12.25, -12.25, null, '', undefined].map(mm)).toEqual(['12', '12.3', '-12.2', '0', '0', '']);
  // 6.505 and 8.545 have no exact binary form and are expected to go down, while 0.375 is an exact
  // half and goes up. Trailing zeros are dropped.
  expect([6.505, 8.545, 0.375, 2].map(mm2)).toEqual(['6.5', '8.54', '0.38', '2']);
  expect(mm3(0.125)).toBe('0.125');
});

it('names pages, sheets and sizes', () => {
  // Unsorted input with a 3 given twice: the pages are put in order, repeats vanish, and
  // neighbours join into a range.
  expect(rangeText([5, 3, 2, 3, 1])).toBe('1–3, 5');
  // The second argument is the number of pages in the book. A list that covers them all is not
  // spelled out, and an empty one gives no text.
  expect([pagesText([], 3), pagesText([1, 2, 3], 3), pagesText([2], 3)]).toEqual(['', 'all pages', 'p. 2']);
  const cells = (...pages: (number | null)[]) => pages.map((page) => ({ page }));
  // Sheet 2 is listed twice, with an empty cell and page 3 on both entries. The result has to
  // gather both, skip the null, name page 3 once and leave out sheet 1.
  const sheets = [
    { index: 1, cells: cells(1, 1) },
    { index: 2, cells: cells(3, null) },
    { index: 2, cells: cells(4, 3) },
  ];
  expect(sheetPagesText({ sheets } as ImposeLayout, 2)).toBe('p. 3–4');

  // Half a millimetre off still counts as A4, a whole one does not. The measured numbers are shown
  // in either case, not those of the standard.
  expect([sizeShort(297, 210), sizeShort(210.4, 297.5), sizeShort(211, 297)]).toEqual([
    'A4 landscape 297×210',
    'A4 210.4×297.5',
    '211×297',
  ]);
  expect([pageSizeText(148, 210), pageSizeText(200, 280)]).toEqual(['A5 portrait 148 × 210', '200 × 280']);
  // Paper is matched more closely than pages: 0.2 mm is enough to lose the name.
  expect([paperName(305, 430), paperName(305.2, 430)]).toEqual(['Indigo A3', '']);
  // A given size name wins over the bare numbers. Without a usable width and height, or without
  // any value, the text is empty.
  expect([{ size: 'A4', w: 297, h: 210 }, { w: 148, h: 210 }, { w: 0 }, null].map(autoSizeName)).toEqual([
    'A4 landscape',
    '148×210mm',
    '',
    '',
  ]);
  expect(whenText('not a time')).toBe('');
  // A date and time without a zone is read as local time in JavaScript, so the expected hour does
  // not depend on where the test runs.
  expect(whenText('2026-03-07T09:05:00')).toBe('3/7 09:05');
});

it('puts the right particle behind Korean names', async () => {
  // The object particle follows the sound at the end of the word: A3 is read with a final
  // consonant and takes Eul, A4 ends in a vowel and takes Reul. An empty name falls to Reul.
  expect(['A3', 'A4', '신국판', '프리셋 크기', 'Crown', ''].map(objectParticleKey)).toEqual([
    'Eul',
    'Reul',
    'Eul',
    'Reul',
    'Eul',
    'Reul',
  ]);
  await changeLanguage('ko');
  // sizeQuestion is declared further down. That works because this body runs only after the whole
  // module has been evaluated.
  const values = { ...sizeQuestion.values, preset_size: 'SHINGUK', same_shape: true, shape_pct: 103 };
  expect(sizeChoiceView({ ...sizeQuestion, values }).lines[1]).toBe('신국판을 103%로 확대한 크기로 보입니다.');
});

/**
 * The differences are file minus preset: 151 − 148 = 3 is cut, 1.5 mm on each side, and 163 − 210
 * = -47 leaves 23.5 mm white at each end. 148 / 151 gives the 98% for shrinking. Other tests
 * spread this object and change single values, so its numbers have to agree with each other.
 */
const sizeQuestion = {
  code: 'detect_fallback',
  level: 'review',
  needs_choice: true,
  pages: [1, 2, 3, 4],
  values: {
    preset_w: 148,
    preset_h: 210,
    w: 151,
    h: 163,
    dw: 3,
    dh: -47,
    scan: false,
    same_shape: false,
    preset_size: 'A5',
    shape_pct: 102,
    fit_pct: 98,
    recommended: 'original',
    original: { need_w: 604, need_h: 163, sheet_w: 320, sheet_h: 450, fits: false, fits_rotated: false },
  },
} satisfies ImposeWarning;

// Each row holds a warning, its headline and its detail in English. Codes that come twice or more
// differ in one value that changes the wording: the direction, the method, a choice already made,
// or an unreadable size. An unknown code has to give a text with the code in it instead of
// failing. In the row with 84 annotations, 2 are form fields, so 82 are named.
it.each<[ImposeWarning, head: string, detail: string]>([
  [
    { code: 'outer_bleed_cut', pages: [1, 2], values: { from: 3, to: 2.25, direction: 'lr', method: 'perfect' } },
    'Outer bleed is cut from 3 mm to 2.3 mm',
    'p. 1–2 · the sheet has room for 2.3 mm on the left and right. Spine edges need none.',
  ],
  [
    { code: 'outer_bleed_cut', pages: [1], values: { from: 3, to: 0, direction: 'tb', method: 'saddle' } },
    'Outer bleed is cut from 3 mm to 0 mm',
    'p. 1 · the sheet has room for 0 mm at the top and bottom.',
  ],
  [
    { code: 'inner_bleed_cut', pages: [1, 2], values: { from: 3, to: 1, direction: 'lr', method: 'perfect' } },
    'Bleed between the cells is cut from 3 mm to 1 mm',
    'p. 1–2 · the sheet has no room for more. A larger one would.',
  ],
  [
    { code: 'file_name_no_room', values: { space: 0 } },
    'No room for the file name: outer space 0 mm',
    'It is left out. A larger sheet would have room.',
  ],
  [
    { code: 'marks_no_room', values: { space: 1.5 } },
    'No room for crop marks: outer space 1.5 mm',
    'They are left out there. A larger sheet would have room.',
  ],
  [
    sizeQuestion,
    'Page size not recognised',
    'all pages · Preset 148×210 ↔ file 151×163 — content cut by 1.5 mm on the left and right, 23.5 mm white margin at the top and bottom.',
  ],
  [
    { ...sizeQuestion, values: { ...sizeQuestion.values, choice: 'fit', scan: true, same_shape: true } },
    'Scanned file — no trim/bleed — Chosen: Shrink to 98%',
    'all pages · Preset 148×210 ↔ file 151×163 — edges cut by 1.5 mm on the left and right, 23.5 mm white margin at the top and bottom. · Looks like A5 enlarged to 102%.',
  ],
  [{ code: 'size_mismatch', pages: [1], values: { w: 1 } }, 'Page size differs from the preset trim size', 'p. 1'],
  [
    { code: 'saddle_too_many', pages: [1, 2], values: { pages: 200, max: 80, auto: true } },
    'Too many pages for saddle stitching (200 pages). Perfect binding is recommended.',
    "The preset's limit is 80 pages — Auto link holds this for review",
  ],
  [
    { code: 'preset_size_mismatch', values: { w: 148, h: 210, size: 'A5', preset_w: 210, preset_h: 297 } },
    'The file size (A5 148×210) differs from the preset base size (A4 210×297). Pages were placed at their original size.',
    '',
  ],
  [
    { code: 'creep_bleed', pages: [7, 8], values: { shift: 3.505, bleed: 3 } },
    'If the creep is set larger than the actual creep, a white line may appear on the outer edge of the innermost pages (bleed 3 mm · creep 3.5 mm)',
    'p. 7–8',
  ],
  [
    { code: 'creep_not_applied' },
    'Creep compensation was not applied',
    "This engine can't do it yet. Update it and impose again, or switch creep compensation off.",
  ],
  [
    { code: 'annotations_dropped', pages: [4], values: { no_appearance: 1, failed: 0 } },
    'Some annotations could not be merged and are missing on the sheets',
    'p. 4 · 1 without a look of its own',
  ],
  [
    { code: 'annots_merged', pages: [1], values: { count: 84, kinds: { Ink: 75, Widget: 2, Stamp: 7 }, white: 0 } },
    'Imposed with 82 annotations (stamp 7·handwriting 75) and 2 form fields merged into the pages',
    'p. 1',
  ],
  [
    { code: 'annots_merged', values: { count: 2, kinds: { Redact: 1, Sound: 1 }, white: 1, choice: 'drop' } },
    'Imposed without 2 annotations (other 2)',
    '1 is white and may cover something',
  ],
  [
    { code: 'annotations_noprint', pages: [5], values: { count: 1 } },
    '1 annotation marked not to print was left out (it does not print from the original either)',
    'p. 5',
  ],
  [
    { code: 'bleed_limited', pages: [2], values: { from: 31, to: 3 } },
    'Bleed is limited to 3 mm; the file has 31 mm around the trim',
    'p. 2 · that much is more than bleed. Check that the 3 mm hold no marks or text.',
  ],
  [{ code: 'layers_differ', pages: [] }, 'Some layers may look different from the original', ''],
  [
    { code: 'layers_print_state' },
    'Some layers are set differently for screen and print',
    'The sheets show what the file prints. Compare the preview with what the customer wants.',
  ],
  [{ code: 'choice_applied', pages: [3], values: { choice: 'rotate90' } }, 'p. 3: rotated 90°', ''],
  [{ code: 'sheet_rotated', values: { w: 305, h: 430 } }, 'Imposed on a rotated sheet: 305 × 430 (this job only)', ''],
  [{ code: 'from_the_future', pages: [1] }, 'Check: from_the_future', 'p. 1'],

  [
    { code: 'auto_no_preset', values: { kind: 'spring', w: 148, h: 210, size: 'A5' } },
    'No Spiral A5 preset',
    'Auto link only uses a preset with the same method and size. Pick one above or create it on the Presets tab.',
  ],
  [
    { code: 'auto_no_preset', values: { kind: 'saddle', w: null, h: null, size: null } },
    "Couldn't read the page size, so no Saddle stitch preset was picked",
    'Auto link only uses a preset with the same method and size. Pick one above or create it on the Presets tab.',
  ],
  [
    { code: 'auto_preset_many', values: { kind: 'perfect', w: 150, h: 200, count: 2, names: ['one', 'two'] } },
    "2 Perfect bound 150×200mm presets — couldn't pick one",
    'one · two — pick a preset above',
  ],
  [
    { code: 'auto_scan', values: { kind: 'perfect' } },
    'Looks like a scanned file',
    "Auto link doesn't send scanned files straight out. Check the preview.",
  ],
  [{ code: 'auto_mixed', values: { sizes: 3 } }, '3 page sizes are mixed', 'Auto link holds this for review'],
  [
    { code: 'auto_cover', values: { why: ['pages', 'new', 'name'], pages: 1 } },
    'Looks like a cover',
    "1 page · 'cover' in the name — Covers aren't imposed automatically — check this is the body file",
  ],
  [
    { code: 'auto_duplicate', values: { name: 'book.pdf', at: '2026-03-07T09:05:00' } },
    'This file was already processed',
    'book.pdf (3/7 09:05)',
  ],
  [
    { code: 'auto_export_failed', values: { reason: 'copy_failed' } },
    "Couldn't send to the output folder — copy failed",
    '',
  ],
  [{ code: 'auto_export_failed', values: { reason: 'EIO' } }, "Couldn't send to the output folder — EIO", ''],
])('says what a warning means: $code', async (warning, head, detail) => {
  // The 4 is the length of the book, which is why the question about pages 1 to 4 reads "all
  // pages" and the one about pages 1 and 2 does not.
  expect(await said(() => warningText(warning, 4))).toEqual({ head, detail });
});

/**
 * Fills in the required fields, so each row below names only what matters to it.
 */
const stop = (given: Partial<ImposeStop>): ImposeStop => ({ code: '', page: null, options: [], values: {}, ...given });
const page = { w: 105, h: 148, base_w: 148, base_h: 210 };

// The expected text is flattened: headline, detail with hint, and options, parted by bars, with a
// star behind the recommended option. The base name is given only where the wording uses it; the
// landscape case takes its cell from base_w and base_h instead.
it.each<[ImposeStop, base: string, text: string]>([
  [
    stop({ code: 'mixed_smaller', page: 5, options: ['scale_up', 'center', 'skip'], values: page }),
    'A5 148 × 210',
    'p. 5 · A6 portrait 105 × 148 | Smaller than the A5 148 × 210 cell. | Enlarge to A5 148 × 210* / Original size, centred in the cell / Leave this page out',
  ],
  [
    stop({ code: 'mixed_landscape', page: 3, options: ['skip'], values: page }),
    '',
    "p. 3 · A6 portrait 105 × 148 | Doesn't fit the portrait cell (148 × 210). | Leave this page out",
  ],
  [
    stop({
      code: 'sheet_too_small',
      options: ['rotate_sheet'],
      values: { need_w: 296, need_h: 420, avail_w: 450, avail_h: 320, rotated_w: 320, rotated_h: 450 },
    }),
    '',
    "Doesn't fit the sheet | Needs 296 × 420 mm; the sheet has room for 450 × 320 mm. It fits when the sheet is rotated (320 × 450). | Rotate the sheet and impose",
  ],
  [stop({ code: 'open_failed' }), '', "Can't open the file | It is damaged or not a PDF. | "],
  [stop({ code: 'no_pages' }), '', 'Nothing to impose | Every page of the file is left out. | '],
  [stop({ code: 'from_the_future' }), '', 'from_the_future |  | '],
])('says why nothing was imposed, and what helps: $code', async (given, base, text) => {
  // Everything is joined into one string inside the callback, so the check in the other languages
  // covers the options and hints too.
  const said3 = await said(() => {
    const { head, detail, hint, options } = stopText(given, base);
    const choices = options.map(({ label, recommended }) => label + (recommended ? '*' : ''));
    // The filter keeps a missing hint from leaving a stray space. An empty detail still leaves its
    // place between the bars, as in the row with the unknown code.
    return [head, [detail, hint].filter(Boolean).join(' '), choices.join(' / ')].join(' | ');
  });
  expect(said3).toBe(text);
});

it('offers three ways for pages of unknown size, and none that leads nowhere', async () => {
  const [preset] = defaultPresets('en');
  // Without a choice in the values nothing is selected and the question stays open.
  const view = sizeChoiceView(sizeQuestion, preset);
  expect(view).toMatchObject({ choice: null, needsChoice: true });
  // toMatchObject compares the length of arrays, so this also proves that there are exactly three
  // options. The original size is recommended and yet disabled, because it needs 604 mm of a 320
  // mm sheet. Shrinking to 98% makes the height 163 × 0.98 = 159.74, which leaves 50.26 mm, or
  // 25.13 at each end.
  expect(view.options).toMatchObject([
    {
      id: 'original',
      recommended: true,
      selected: false,
      disabled: true,
      notes: [
        "Doesn't fit: needs 604 × 163, the sheet is 320 × 450",
        "Fits the 'A4 perfect · Indigo A3' preset (430 × 305)",
      ],
    },
    { id: 'center', disabled: false },
    { id: 'fit', label: 'Shrink to 98%', notes: ['25.13 mm white margin at the top and bottom'] },
  ]);
  // With null for the preset, the note says that none fits.
  expect(sizeChoiceView(sizeQuestion, null).options[0]!.notes[1]).toBe('No preset fits it');

  // Once the original size has been chosen it is no longer disabled, although it still does not
  // fit. The empty objects only ask that the other two options exist.
  const chosen = sizeChoiceView({ ...sizeQuestion, values: { ...sizeQuestion.values, choice: 'original' } });
  expect(chosen).toMatchObject({ needsChoice: false, options: [{ selected: true, disabled: false }, {}, {}] });
  // The 1 counts the further files that one message speaks for.
  expect(needsChoiceToast(sizeQuestion, 'book.pdf', 1)).toMatch(
    /^book.pdf and 1 more: Not exported — the file size \(151×163\) differs from the preset size \(148×210\)/,
  );
});

it('says what is cut and what stays white', () => {
  // The differences are for the whole page and the text is for each side: 13 becomes 6.5 and 18.3
  // becomes 9.15.
  expect(sizeDiffText(13, 18.3)).toBe('content cut by 6.5 mm left/right and 9.15 mm top/bottom');
  expect(sizeDiffText(-4.88, -17.08, true)).toBe('white margin of 2.44 mm left/right and 8.54 mm top/bottom');
  // With different signs the sentence splits, and the cut is named before the white margin
  // although the width was given first.
  expect(sizeDiffText(-3, 3)).toBe(
    'content cut by 1.5 mm at the top and bottom, 1.5 mm white margin on the left and right',
  );
  // Differences this small are not worth a word, in either direction.
  expect(sizeDiffText(0.4, -0.4)).toBe('');
});

type Reason = ImposeDetect['reason'];
/**
 * The visible size is the trim plus bleed on both sides: 148 + 2 × 3 = 154 and 210 + 2 × 3 = 216.
 */
const a5 = { visible: [154, 216], trim: [148, 210], size: 'A5', bleed: 3 } as const;

// Rows without a trim show that the visible size is used in its place, and rows with a size show
// that its name appears. The scale of 0.7048 has to read as 70.5%.
it.each<[Partial<Reason>, head: string]>([
  [{ ...a5, code: 'trimbox' } as Reason, 'A5 148 × 210 + 3 mm bleed'],
  [{ ...a5, code: 'standard_bleed' } as Reason, '154 × 216 → A5 148 × 210 + 3 mm bleed'],
  [{ code: 'standard', visible: [297, 210], trim: [297, 210], size: 'A4' }, '297 × 210 → A4 landscape 297 × 210'],
  [{ code: 'standard', visible: [148.5, 209.7], size: 'A5', scan: true }, 'Scanned file · A5 148.5 × 209.7'],
  [{ code: 'preset_size', visible: [150, 200] }, '150 × 200 → same as the preset size'],
  [{ code: 'preset', visible: [148, 210], trim: [148, 210], bleed: 3 }, '148 × 210 + 3 mm bleed'],
  [
    { code: 'preset', visible: [210, 297], trim: [148, 210], mismatch: true, choice: 'fit', scale: 0.7048 },
    '210 × 297 — differs from the preset values → scaled to 70.5% for 148 × 210',
  ],
  [
    { code: 'fallback', visible: [151, 163], trim: [148, 210] },
    '151 × 163 — not recognised → centred in 148 × 210 for now',
  ],
  [
    { code: 'fallback', visible: [151, 163], scan: true, choice: 'original' },
    'Scanned file · 151 × 163 (no trim/bleed) → original size',
  ],
])('says how the size of the pages was found: %j', async (reason, head) => {
  const base = { w: 148, h: 210, source: reason.code! };
  // Neither pages nor groups are given, so headline and detail come from the reason alone and no
  // text about mixed sizes can replace them.
  const found = (await said(() => detectText({ base, reason: reason as Reason }))) as { head: string; detail: string };
  expect(found.head).toBe(head);
  // The detail is checked only for ending like a sentence; its wording is free to change.
  expect(found.detail).toMatch(/\.$/);
});

it('asks about each warning once, and tells apart what begins alike', async () => {
  // The two cuts share their headline and differ only in the direction, which is told in the
  // detail.
  const cut = (direction: string) => ({ code: 'outer_bleed_cut', values: { from: 3, to: 1, direction } });
  const scan = { code: 'auto_scan', values: {} };
  const lines = (await said(() => warningLines([cut('tb'), cut('lr'), scan, scan]))) as string[];
  // Four warnings give three lines: the two scans are the same and become one.
  expect(lines).toHaveLength(3);
  // The first parts are equal, so both lines stay only because the detail is added behind the
  // dash. The scan, whose headline is like no other, stays without one.
  expect(lines[0]!.split(' — ')[0]).toBe(lines[1]!.split(' — ')[0]);
  expect(lines[2]).toBe('Looks like a scanned file');
});

it('tells a book of mixed sizes from scans that were cut by hand', async () => {
  // Numbers the pages from 1 straight through all sizes, as the index is what tells the first page
  // of a group.
  const pagesOf = (...sizes: [w: number, h: number, count: number][]) =>
    sizes
      .flatMap(([visible_w, visible_h, count]) => Array.from({ length: count }, () => ({ visible_w, visible_h })))
      .map((size, at) => ({ ...size, index: at + 1 }));
  const pages = pagesOf([220.8, 275, 60], [219.8, 275, 200], [221.8, 275, 36], [160.5, 207.3, 4]);
  // The first three sizes form one group of 60 + 200 + 36 = 296 pages. It is shown as 219.8, the
  // size of most of them, but begins at page 1, which is 220.8 wide. The four small pages follow
  // from 297.
  expect(visibleSizeGroups(pages)).toEqual([
    { w: 219.8, h: 275, count: 296, first: 1 },
    { w: 160.5, h: 207.3, count: 4, first: 297 },
  ]);
  // Only the length of these lists reaches the text, so the page numbers in them do not matter.
  const numbers = (count: number) => Array.from({ length: count }, (_, at) => at);
  const detect: Partial<ImposeDetect> = {
    base: { w: 148, h: 210, source: 'trimbox' },
    groups: [
      { w: 148, h: 210, pages: numbers(9) },
      { w: 200, h: 200, pages: numbers(1) },
    ],
    reason: { ...a5, code: 'trimbox', visible: [154, 216], trim: [148, 210] },
  };
  // The two sources are kept apart: the headline comes from the visible sizes, the detail from the
  // detected groups with 9 + 1 = 10 pages.
  expect(await said(() => detectText(detect, pages))).toEqual({
    head: 'Mixed page sizes — 219.8×275: 296 pages, 160.5×207.3: 4 pages',
    detail: '10 pages: A5 portrait 9 · 200×200 1. The base size is the most common one, A5 portrait.',
  });
  // No group is 210 × 297, so the sentence calling the base the most common size has to disappear.
  const ofPreset = { ...detect, base: { w: 210, h: 297, source: 'fallback' } } as typeof detect;
  expect(detectText(ofPreset).detail).toBe('10 pages: A5 portrait 9 · 200×200 1.');
  // Steps of 10 mm keep all five sizes apart, and with one page each their order follows the page
  // numbers. Three are listed, two are counted.
  const five = pagesOf([100, 100, 1], [110, 110, 1], [120, 120, 1], [130, 130, 1], [140, 140, 1]);
  expect(detectText(detect, five).head).toMatch(/120×120: 1 page and 2 more$/);
  expect(detectText({})).toEqual({ head: '—', detail: '' });
});

it('says how far creep moves the pages', () => {
  // The defaults are taken from normalizeCreep, so the 0.125 mm step below depends on its default
  // paper.
  const creep: Creep = { ...normalizeCreep({}), enabled: true };
  const manual = { ...creep, manual: 2 };
  // The three counts take the three branches: unknown, a single sheet that has nothing to shift
  // against, and several. 16 sheets of 4 pages make 64.
  expect([null, 1, 16].map((sheets) => creepCalcText(creep, sheets))).toEqual([
    '0.125 mm per sheet · outer sheet 0',
    '1 sheet (4 pp) · nothing to shift',
    '16 sheets (64 pp) · 0.125 mm per sheet · outer sheet 0',
  ]);
  expect(creepCalcText(manual, null)).toBe('Innermost 2 mm · outer sheet 0 · evenly in between');
  // One step fewer than there are sheets: 80 pages are 20 sheets, and 19 × 0.125 = 2.375 is shown
  // as 2.38.
  expect(creepExamplesText(creep)).toBe(
    'Innermost by page count — 16 pp 0.38 mm · 32 pp 0.88 mm · 48 pp 1.38 mm · 80 pp 2.38 mm',
  );
  // With 16 sheets the innermost moves 15 × 0.125 = 1.875, shown as 1.88. The manual total
  // replaces that number and is marked as manual.
  expect([creep, manual, { ...creep, enabled: false }].map((one) => creepSummary(one, 16))).toEqual([
    'On · innermost 1.88 mm',
    'On · innermost 2 mm · Manual',
    'Off',
  ]);
  // No count and no manual total means no distance to show, so the paper is named.
  expect(creepSummary(creep, null)).toBe('On · Uncoated 100 gsm');
});

it('labels jobs by their state', () => {
  // Joins the values of the badge in the order of its properties, class first and label second, so
  // changing that order would fail the test. The count of 2 is in every job but shows only for
  // review.
  const badge = (status: ImposeJobSummary['status'], ...stopCodes: string[]) =>
    Object.values(statusBadge({ status, stopCodes, counts: { review: 2 } } as ImposeJobSummary)).join(': ');
  // A stopped job without any code is labelled like one with mixed sizes; a known code such as
  // open_failed brings its own words.
  expect([
    badge('review'),
    badge('running'),
    badge('stopped'),
    badge('stopped', 'mixed_larger'),
    badge('stopped', 'open_failed'),
  ]).toEqual([
    'warn: Warning 2',
    'run: Processing',
    'stop: Stopped · mixed page sizes',
    'stop: Stopped · mixed page sizes',
    "stop: Stopped · can't open",
  ]);
});
