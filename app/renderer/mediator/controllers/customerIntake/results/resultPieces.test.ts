/*
 * Runs made-up jobs through `fileRows` and then `resultPieces`, and compares the lines that come
 * out with the English texts a user would read. The `told` helper builds the jobs of one file from
 * a short description and puts the tone before each text, so wording, tone and order are checked
 * at once. The tables go from failures and archives through inspections and fixes to deliveries
 * and outline copies. They share the real `en.json` and a clock held at `NOW`, so a reworded
 * translation breaks them as much as a change in the code does.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import en from '../../../../../locales/en.json' with { type: 'json' };
import { initI18n } from '../../../../../shared/i18n/i18n.ts';
import type { IntakeJobKind } from '../../../../../shared/intake/intakeJobs.ts';
import type { IntakeResultJob, ResultState } from '../../../../../shared/intake/intakeResults.ts';
import type { JobSummaries } from '../../../../../shared/intake/jobSummaries.ts';
import { fileRows } from './fileRows.ts';
import { resultPieces } from './resultPieces.ts';

/**
 * Milliseconds. `told` starts its jobs 42,000 before this, which is where "0:42" comes from.
 */
const NOW = 1_000_000;

// The texts have to be loaded before the first call of `told`. The clock is faked because a
// running job shows the time since it started, which would otherwise differ from run to run.
beforeAll(async () => {
  await initI18n('en', { en: { translation: en } });
  vi.useFakeTimers({ now: NOW });
});

/**
 * A kind of job is given either by what its summary holds or by its state. Rows with both spread
 * `failed` or `skipped` into the summary.
 */
type Steps = { [Kind in IntakeJobKind]?: Partial<JobSummaries[Kind]> | { state: ResultState } };

/** Each piece with its tone before it. A step is done where nothing else is said. */
function told(steps: Steps, about: Partial<IntakeResultJob> = {}): string[] {
  // The jobs have the same `fileKey` and `batchId`, so they form one row, the one read below.
  // `about` is spread last and goes into each job, which lets a test add a phase or override a
  // default.
  const jobs = Object.entries(steps).map(([kind, step]) => {
    // The state belongs to the job itself and the rest to its summary, so the two are taken apart
    // here.
    const { state = 'done', ...summary } = step as { state?: ResultState };
    return { kind, state, fileKey: 'j1', batchId: 'b1', file: 'a.pdf', startedAt: NOW - 42_000, summary, ...about };
  });
  const [row] = fileRows(jobs as unknown as IntakeResultJob[]);
  return resultPieces(row!).map(({ text, tone }) => (tone ? `${tone}: ${text}` : text));
}

const failed = { state: 'failed' } as const;
const skipped = { state: 'skipped' } as const;

test('jobs that wait, run or were interrupted', () => {
  // Two queued jobs of one file give a single line.
  expect(told({ download: { state: 'queued' }, inspect: { state: 'queued' } })).toEqual(['Waiting']);
  // Phase and progress are fields of the job and not of its summary, hence the second argument of
  // `told`.
  const progress = { phase: 'scan_used', progress: { done: 120, total: 184 } };
  expect(told({ fontfix: { state: 'running' } }, progress)).toEqual(['Font fix(reading used characters 120/184) 0:42']);
  // Interrupted jobs are gathered into one line that names them both, and `outlinePieces` adds
  // nothing of its own.
  expect(told({ unzip: { state: 'interrupted' }, outline: { state: 'interrupted' } })).toEqual([
    'muted: Stopped (Unzip·Outline) — the app was closed',
  ]);
});

// A known `code` gives the text, with the `reason` in brackets where there is one. An unknown code
// is not shown raw. Without a code, a readable reason such as "no line" is passed on, an `EACCES`
// message becomes "no permission", and a bare `EXDEV` ends as an unknown error.
test.each<[Steps, string]>([
  [
    { inspect: { ...failed, code: 'unsupported' } },
    'Check failed: The processing engine on this PC lacks this feature',
  ],
  [{ inspect: { ...failed, code: 'inspect_failed', reason: 'gone' } }, 'Check failed: Check did not finish (gone)'],
  [{ inspect: { ...failed, code: 'brand_new' } }, 'Check failed: Unknown error'],
  [{ download: { ...failed, reason: 'no line' } }, 'Download failed: no line'],
  [{ download: failed }, 'Download failed: Unknown error'],
  [{ unzip: { ...failed, reason: "EACCES: permission denied, mkdir 'X:'" } }, 'Unzip: no permission'],
  [{ download: { ...failed, reason: 'EXDEV' } }, 'Download failed: Unknown error'],
  [
    { download: { ...failed, code: 'copy_failed', reason: 'ENOSPC' } },
    'Download failed: The file could not be copied (disk full)',
  ],
])('%j says why it failed', (steps, text) => {
  // Looks for the text within the first line, so words after the reason and further lines are left
  // open.
  expect(told(steps)[0]).toContain(`err: ${text}`);
});

// The tone follows `level` even for a failed job, so `archive_failed` is a caution here and not an
// error. `already` outranks the code: the last row has `archive_no_pdf` too, yet tells just that
// the archive was extracted before.
test.each<[Steps['unzip'], string[]]>([
  [{ code: 'archive_encrypted', level: 'danger' }, ['lv-danger: Password-protected archive — not extracted']],
  [
    { ...failed, code: 'archive_failed', level: 'caution' },
    ['lv-caution: QK could not extract it — please extract it manually'],
  ],
  [{ code: 'archive_no_pdf', other: 2 }, ['0 PDF · 2 other · 0 skipped']],
  [{ pdf: 3, nested: 1 }, ['3 PDF · 0 other · 0 skipped', 'lv-caution: 1 archive(s) inside — check manually']],
  [{ already: true, code: 'archive_no_pdf' }, ['muted: Already extracted — not extracted again']],
])('an archive with %j', (unzip, texts) => {
  expect(told({ unzip: unzip! })).toEqual(texts);
});

// Many rows hold two findings of which one must stay silent: `structure` beside 3 damaged pages,
// `repaired` beside ungraded images, mismatches beside a font error. Others fix the edges of a
// number or name: a share of 0.4 reads "1%", pages 9, 3, 7, 8 become "p3, 7–9", and a name of 30
// letters keeps its last 27. The row with `level: 'danger'` shows the verdict ahead of the
// findings.
test.each<[Partial<JobSummaries['inspect']>, string[]]>([
  [{ damagedPages: 3, structure: true }, ['lv-danger: 3 damaged pages']],
  [{ damagedPages: 1 }, ['lv-danger: 1 damaged page']],
  [{ orphanRefs: 0, orphanRefsMinor: 2 }, ['muted: Links point to deleted pages (no print impact)']],
  [{ imagePages: [2, 5, 9, 11], repaired: true }, ['lv-caution: Damaged image p2, 5, 9 …']],
  [
    { imageGraded: true, imagePages: [2], imageDamagePages: [2], imageDamagePct: 0.4, repaired: true },
    ['lv-caution: Partly damaged image p2 · up to bottom 1%', 'lv-caution: Structure auto-repaired'],
  ],
  [
    { imagesPartial: { checked: 7, total: 10, unsupported: 1, notReached: 2 } },
    ['muted: Images partly checked (7/10): 1 in formats that cannot be checked, 2 not reached (time limit)'],
  ],
  [{ typeErrors: 1, typeMismatch: 2 }, ['lv-danger: Font format error: 1 character']],
  [{ typeErrors: 0, typeMismatch: 2 }, ['2 font format mismatches (no effect)']],
  [{ sizes: 2, sizesLevel: 'info' }, ['lv-info: 2 page sizes']],
  [{ sizes: 2 }, ['2 page sizes']],
  [
    { illustrator: { format: '24', creator: '26.0', bytes: 1 } },
    ['muted: PDF with Illustrator editing data (format CC (2020+), saved by 26.0)'],
  ],
  [
    { hiddenLayers: { count: 2, complex: false, pages: [] }, aiPdfSibling: true },
    [
      'lv-caution: Content on 2 hidden layer(s) — not removed (file not sent for printing)',
      'muted: A PDF with the same name is in this submission — Illustrator file not sent for printing',
    ],
  ],
  [
    { orderPaper: { name: '8절지', w: 270, h: 390, sides: 'double', status: 'same' } },
    ['muted: 8절 270×390 · double-sided'],
  ],
  [
    {
      orderPaper: {
        ...{ name: '', w: 210, h: 297, sides: null, status: 'differ', level: 'caution' },
        ...{ fileW: 148, fileH: 210.5, fileSize: 'A5', scalePct: 141, partial: true, pages: [9, 3, 7, 8] },
      },
    },
    [
      'lv-caution: Differs from the ordered paper 210×297 — file A5(148×210.5) · about 141% enlargement to fit · pages p3, 7–9',
    ],
  ],
  [
    { sameFile: { name: 'a'.repeat(30), time: '15:04', date: '3/1', kind: 'received', where: 'parent' } },
    [`lv-caution: The same file is already in this order — …${'a'.repeat(27)} (received 3/1 15:04, parent folder)`],
  ],
  [
    { sameFile: { name: 'a.pdf', time: '15:04', date: '3/1', kind: 'submitted' } },
    ['lv-caution: The same file is already in this order — a.pdf (submitted 15:04)'],
  ],
  [
    { level: 'danger', encrypted: 'open', incomplete: ['fonts'] },
    [
      'lv-danger: Critical',
      'Open password',
      'lv-caution: Part of the check could not finish (steps: checking fonts) — check before printing',
    ],
  ],
  [{ level: 'note' }, ['OK']],
])('an inspection that found %j', (found, texts) => {
  // The whole list is compared, so an extra line or a changed order fails as well as a wrong text.
  expect(told({ inspect: found })).toEqual(texts);
});

/**
 * A step whose work went into the fixed file. Its rows expect the single changes and no line about
 * a copy.
 */
const fixed = { inFinal: true, status: 'created' } as const;
/**
 * The fixed file as an inspection reports it; one row empties `applied` and sets `exists` for a
 * file that was there before.
 */
const final = { name: 'a_fixed.pdf', path: '/a_fixed.pdf', applied: ['structfix' as const], exists: false };

// With two copies, "[final]" moves to the later one: the structure copy has it alone and loses it
// to the font copy. A place named twice in `where` is told once. The row with three steps shows
// them working together: the outlined Type3 text changes the wording of the inspection, and its 4
// is used again in the colour line beside the 1,200 glyphs.
test.each<[Steps, string[]]>([
  [
    { structfix: { ...fixed, inFinal: false, actions: [{ kind: 'permissions_removed' }, { kind: 'annot_p' }] } },
    ['Print/edit restriction removed · Structure fixed (not in the fixed file)'],
  ],
  [
    { structfix: { ...fixed, actions: [{ kind: 'type3_outlined', glyphs: 1234 }], orphansLeft: 2 } },
    ['1,234 Type3 characters to outlines', 'lv-caution: 2 deleted page objects remain — check in Acrobat'],
  ],
  [
    { structfix: { inFinal: false, status: 'none', code: 'no_final' } },
    ['muted: Links not cleaned — no font-fixed or spot-converted copy'],
  ],
  [
    {
      structfix: {
        ...{ inFinal: false, status: 'none', hiddenFailed: 'new_code' },
        type3Failed: { code: 'remaining', where: ['annotation', 'annotation', 'pattern'] },
      },
    },
    [
      'lv-caution: Could not convert the Type3 fonts (Type3 left in annotation appearance·pattern)',
      'lv-caution: Could not remove the hidden layer content (fix error) — please check',
    ],
  ],
  [{ structfix: { status: 'created', outPath: '/s.pdf' } }, ['Structure-fixed copy created [final]']],
  [
    { structfix: { status: 'created', outPath: '/s.pdf' }, fontfix: { status: 'created', fixedMissing: true } },
    ['Structure-fixed copy created', 'Fixed copy created [final]', 'missing: File missing'],
  ],
  [
    { fontfix: { ...fixed, status: 'partial', counts: { type_fix: 3, noto: 1 }, unfixed: 2 } },
    ['Fonts fixed', '3 font formats fixed', 'lv-caution: 2 fonts could not be fixed'],
  ],
  [{ fontfix: { ...skipped, status: 'skipped_damaged', code: 'damaged' } }, ['Not fixed (damaged file)']],
  [{ fontfix: { ...failed, status: 'failed', code: 'timeout' } }, ['err: Font fix stopped (timed out)']],
  [
    {
      inspect: { type3Rgb: 4 },
      structfix: { ...fixed, actions: [{ kind: 'type3_outlined', glyphs: 9 }] },
      spot2cmyk: {
        ...fixed,
        type3Rgb: { status: 'applied', fixed: 1200, unfixed: 0, method: 'icc', profile: 'Press' } as never,
      },
    },
    [
      'lv-caution: RGB outlined text: 4',
      '9 Type3 characters to outlines',
      'Outlined text color → CMYK: 4 (1,200 glyphs · Press)',
    ],
  ],
  [
    { spot2cmyk: { inFinal: false, status: 'none', spotOn: false, type3Rgb: { code: 'render_mismatch' } as never } },
    ['lv-caution: Type3 text color change dropped (before/after compare)'],
  ],
  [{ spot2cmyk: { status: 'created', fromFontfix: true } }, ['Spot→CMYK copy created (includes font fix) [final]']],
  [{ inspect: { final } }, ['Fixed file a_fixed.pdf [final]']],
  [
    { inspect: { final: { ...final, applied: [], exists: true, missing: true } } },
    ['Fixed file already exists (a_fixed.pdf)', 'missing: File missing'],
  ],
])('fixes with %j', (steps, texts) => {
  expect(told(steps)).toEqual(texts);
});

/**
 * 1,234 pages are enough to show the thousands separator, and `8JEOL` has to come out as a
 * readable name.
 */
const sizes = [
  { key: 'A4', count: 1234, pages: '1-1234' },
  { key: '8JEOL', count: 2, pages: '1235,1236' },
];
/**
 * A move that worked; the rows add the action and override what differs.
 */
const moved = { mode: 'separate', ok: true } as const;

// `retry` decides how a failed copy ends: "will retry" with it, "copy it manually" without. A
// skipped copy still tells of its page sizes. A deleted original is muted after `stash`, while a
// file gone from the problem folder gets a line of its own. The mode `keep` gives an empty list
// even with an action set.
test.each<[Steps, string[]]>([
  [
    { printcopy: { ...failed, status: 'failed', error: 'no_space', retry: true } },
    ['err: Copy to print folder failed (disk full) — will retry'],
  ],
  [
    { printcopy: { ...failed, status: 'failed', error: 'EIO' } },
    ['err: Copy to print folder failed (EIO) — copy it manually'],
  ],
  [
    {
      printcopy: {
        ...{ ...skipped, status: 'skipped_ai_pdf_sibling', code: 'ai_pdf_sibling' },
        norm: { status: 'applied', sizes, changed: 1234, nonstandard: 1 },
      },
    },
    ['Print file: A4 1,234 pp. · 8-jeol 2 pp. (1,234 pp. resized)', 'muted: 1 non-standard pages sent as they are'],
  ],
  [
    { printcopy: { status: 'ok', norm: { status: 'failed', code: 'odd' } } },
    ['Copied to print folder', 'lv-caution: Could not fit page sizes (error) — sent the file without fitting'],
  ],
  [
    { download: { placement: { ...moved, action: 'stay', ok: false, code: 'missing' } } },
    ['lv-caution: Could not move'],
  ],
  [
    { download: { placement: { ...moved, action: 'stash', keepUntil: '2026-12-01' } } },
    ['muted: Original kept temporarily (until 12/1)'],
  ],
  [
    { download: { placement: { ...moved, action: 'stash', missing: true } } },
    ['muted: Temporarily kept original has been deleted'],
  ],
  [
    { download: { placement: { ...moved, action: 'move_to_problem', missing: true } } },
    ["lv-danger: Moved to 'Problem' folder", 'missing: File missing'],
  ],
  [{ download: { placement: { ...moved, mode: 'keep', action: 'move_to_problem' } } }, []],
  [{ doubira: { size: '210×297mm' } }, ['Separator created (210×297mm)']],
  [{ doubira: { ...skipped, code: 'exists' } }, ['Separator already exists']],
])('deliveries with %j', (steps, texts) => {
  expect(told(steps)).toEqual(texts);
});

/**
 * Two neighbours with one reason, so that the row using them can show the shared bracket.
 */
const keptPages = [3, 4].map((page) => ({ page, reason: 'gate: differs' }));

// The retry row has the status `created`, which shows that the delivery code is looked at first.
// In the partial row 3 pages are listed of 25, hence "22 more". The last row adds 2 and 5 blank
// glyphs to 7 and orders their characters by count, 4 for U+AC00 before the single ones. Where "?"
// is the one entry, the brackets go too. Four fonts give three pairs and "1 more".
test.each<[Steps['outline'], string[]]>([
  [{ state: 'queued' }, ['muted: Outline waiting']],
  [{ status: 'created', outlined: 4, textPages: 4, sizeOut: 2_200_000 }, ['Outline 4/4 pages · 2.1MB']],
  [
    { ...failed, status: 'created', code: 'deliver_retry', error: 'not_found', outlined: 1, textPages: 2 },
    ["err: Outline 1/2 pages made — couldn't put it in the folder, will retry (folder not found)"],
  ],
  [
    {
      ...{
        status: 'partial',
        outlined: 1,
        textPages: 4,
        left: 3,
        keptKinds: { gate: 2, blank: 1 },
        keptPagesTotal: 25,
      },
      keptPages: [...keptPages, { page: 9, reason: 'visible blank' }],
    },
    [
      'lv-caution: Outline 1/4 pages — 3 pages keep text (differed from the original)',
      'muted: Pages left as text: 3·4(differed from the original)·9(blank glyphs) and 22 more',
    ],
  ],
  [
    { ...skipped, status: 'skipped', code: 'too_many_pages', pages: 1200 },
    ['muted: Outline skipped — 1200 pages (over 1000)'],
  ],
  [
    { ...skipped, status: 'skipped', code: 'source_missing', error: 'no_space' },
    ['muted: Outline skipped (disk full)'],
  ],
  [{ ...failed, status: 'failed', code: 'timeout', deadlineS: 600 }, ['err: Outline failed — timed out (limit 600 s)']],
  [
    {
      ...{ status: 'created', outlined: 1, textPages: 1, sizeOut: 10, substitute: true },
      glyphNotes: {
        blank_empty: { count: 2, unicode: { '?': 1, 'U+302E': 1 } },
        notdef_blank: { count: 5, unicode: { 'U+AC00': 4, 'U+0007': 1 } },
        notdef_drawn: { count: 1, unicode: { '?': 1 } },
      },
      fontSubst: ['A', 'B', 'C', 'D'].map((from) => ({ from, to: 'Noto', rule: '' })),
    },
    [
      'Outline 1/1 pages · 1KB',
      'lv-caution: Outlines were made from substitute font shapes',
      'lv-info: Note: characters with no shape in the font were left blank — 7 chars (가 U+AC00 · 〮 U+302E · U+0007)',
      "lv-info: Note: characters missing from the font were drawn with that font's shape (box etc.) — 1 chars",
      'lv-caution: Caution: non-embedded fonts outlined with substitute fonts (A → Noto, B → Noto, C → Noto and 1 more)',
    ],
  ],
])('an outline copy with %j', (outline, texts) => {
  expect(told({ outline: outline! })).toEqual(texts);
});
