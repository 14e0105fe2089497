/*
 * Pins down the decisions that imposition takes without touching a file: what an output is called,
 * which warnings hold a job, which preset suits a size, and what is read from stored text. The
 * later tests share the default presets, an A4 size and a made-up detection result, and spread
 * these into copies instead of changing them. Most tests run small tables of input and expected
 * result, so a new rule is usually one more row. The hold test goes through the whole chain, from
 * size and cover detection to the final list of warnings.
 */
import { expect, test } from 'vitest';
import {
  autoWarnings,
  coverReasons,
  type DuplicateScope,
  fileSizeForMatch,
  normalizeAutoSettings,
  parseSidecar,
  pickPresetFor,
  sameDuplicateScope,
} from './autoRules.ts';
import { originalFitsPreset, presetSizeMismatch } from './bookSizes.ts';
import { copyName, outputFileName } from './outputNames.ts';
import { defaultPresets } from './preset.ts';
import { needsAck, needsChoice, warningLevel } from './warnings.ts';

/**
 * Tests below reach into this list by position: the first has to be the A4 preset for perfect
 * binding, and the fourth one with cutstack settings.
 */
const presets = defaultPresets('en');
const a4 = { w: 210, h: 297 };
/**
 * The visible box of 220 x 300 differs from the base sizes used below, so a result shows which of
 * the two was taken. Only `source` decides that; the code in `reason` stays the same in both
 * cases.
 */
const detected = (size: { w: number; h: number }, source = 'standard') => ({
  base: { ...size, source },
  reason: { code: 'fallback' as const, visible: [220, 300] as [number, number] },
});

test('Imposed files are called as the preset says, by names that every system takes', () => {
  // Months count from zero: this is 5 March, local time.
  const day = new Date(2026, 2, 5);
  const long = 'x'.repeat(200);
  // A source called "$&" shows that names are put in literally and not read as replacement
  // patterns. A pattern of dots and spaces leaves nothing, so the source's name is used. One "책"
  // has three bytes in UTF-8, so 60 of them fill the 180 bytes.
  const cases: [pattern: string | undefined, source: string | null, name: string][] = [
    ['{name}_imposed', 'Book.PDF', 'Book_imposed.pdf'],
    ['{date}-{preset}', 'Book.pdf', '20260305-A4.pdf'],
    ['{원래 이름}/{元の名前}', '$&.pdf', '$&_$&.pdf'],
    [undefined, null, 'file.pdf'],
    ['. .', 'a:b.pdf', 'a_b.pdf'],
    ['{name}. ', 'Book', 'Book.pdf'],
    [long, 'Book', `${long.slice(0, 180)}.pdf`],
    // Windows counts characters, others bytes.
    ['{name}', '책'.repeat(100), `${'책'.repeat(process.platform === 'win32' ? 100 : 60)}.pdf`],
  ];
  for (const [pattern, source, name] of cases) expect(outputFileName(pattern, source, 'A4', day)).toBe(name);
  // With their endings these have 204 and 255 characters. The first stays as it is, capitals
  // included; the second is cut to 236 and the ending, 240 in all.
  const own = [long, `${long}${long.slice(0, 51)}`].map((name) => `${name}.PDF`);
  expect(own.map(copyName)).toEqual([own[0], `${own[1]!.slice(0, 236)}.pdf`]);
});

test('What has to be confirmed follows from the warning, or from its code', () => {
  const warning = (code: string, rest = {}) => ({ code, ...rest });
  // The same code counts as "info" by itself, so this shows that a level given with the warning
  // goes first.
  expect(warningLevel(warning('marks_no_room', { level: 'review' }))).toBe('review');
  // A code that nobody has listed counts as "review", so that a new warning holds a file until it
  // is given a level.
  expect(
    ['marks_no_room', 'annots_merged', 'outer_bleed_cut', 'new_code'].map((code) => warningLevel({ code })),
  ).toEqual(['info', 'choice', 'review', 'review']);
  expect([needsAck(null), needsAck([warning('creep_bleed')]), needsAck([warning('x')])]).toEqual([false, false, true]);
  // The question is settled as soon as `values` has a choice; without one it stays open.
  const size = { needs_choice: true, values: { choice: 'fit' } };
  expect([needsChoice([warning('x', size)]), needsChoice([warning('x', { ...size, values: {} })])]).toEqual([
    false,
    true,
  ]);
});

test('A book finds the preset of its kind and size, and says when it has another one', () => {
  // 0.3 mm wider than A5, which is within the tolerance of 0.5 mm.
  const size = { w: 148.3, h: 210 };
  expect(pickPresetFor(presets, 'saddle', size)).toMatchObject({
    status: 'ok',
    preset: { id: 'builtin-saddle-a5-dup' },
  });
  // The first preset stands in the list twice here, so two of them suit and neither is picked.
  expect(pickPresetFor([...presets, presets[0]!], 'perfect', a4)).toMatchObject({ status: 'many', presets: [{}, {}] });
  expect(pickPresetFor(presets, 'perfect', { w: 297, h: 210 })).toEqual({ status: 'none' });
  // Single sheets have no method, so they end at "none" before the missing size matters.
  expect([pickPresetFor(presets, 'single', null), pickPresetFor(presets, 'spring', null)]).toEqual([
    { status: 'none' },
    { status: 'unknown' },
  ]);
  expect(fileSizeForMatch(detected(a4, 'fallback'))).toEqual({ w: 220, h: 300, size: null });

  // Off by 0.4 and exactly 0.5 mm: the limit itself still counts as the same size.
  expect(presetSizeMismatch(detected({ w: 210.4, h: 297.5 }), presets[0])).toBeNull();
  expect(presetSizeMismatch(detected({ w: 297, h: 210 }, 'fallback'), presets[0])).toBeNull();
  expect(presetSizeMismatch(detected({ w: 297, h: 210 }), presets[0], { trim: { auto: false } })).toBeNull();
  expect(presetSizeMismatch(detected({ w: 297, h: 210 }), presets[0])).toMatchObject({
    values: { w: 297, preset_w: 210 },
  });

  const stack = presets[3]!;
  // The gap alone still leaves room. A margin is taken off both edges, so 30 mm costs 60 mm of the
  // sheet's width and of its height.
  const withGap = { ...stack, cutstack: { ...stack.cutstack, gap: 20 } };
  const fits = [stack, withGap, { ...withGap, sheetMargin: 30 }].map((preset) => originalFitsPreset(preset, 148, 210));
  expect(fits).toEqual([true, true, false]);
});

test('The same file is held only where one job has it twice', () => {
  const intake: DuplicateScope = { source: 'intake', kind: 'perfect', day: '2026-03-05', orderKey: 'o', submitId: 's' };
  const folder: DuplicateScope = { ...intake, source: 'folder', orderKey: null, submitId: null };
  // The order of the two matters. A file from a folder is compared by kind and day, even with one
  // from intake; a file from intake is never the duplicate of one from a folder. The order key
  // decides where both have one, otherwise the submit id.
  const cases: [DuplicateScope, DuplicateScope, boolean][] = [
    [intake, { ...intake, submitId: 'later', day: '2026-04-01' }, true],
    [intake, { ...intake, orderKey: 'other' }, false],
    [{ ...intake, orderKey: null }, intake, true],
    [intake, folder, false],
    [folder, intake, true],
    [folder, { ...folder, day: '2026-03-06' }, false],
  ];
  for (const [current, earlier, same] of cases) expect(sameDuplicateScope(current, earlier)).toBe(same);
});

test('A file that goes out by itself is held when a person should see it', () => {
  // Nothing here gives cause for a hold: 96 pages are far above the 4 of a cover, the name has no
  // cover word, and the size is that of a preset. Each case below changes only what it tests.
  const run = {
    kind: 'perfect' as const,
    detect: detected(a4),
    stats: { pages: 96 },
    stops: [],
    fileName: 'a.pdf',
    presets,
  };
  const codesOf = (changes: object, warnings: Parameters<typeof autoWarnings>[0] = []) =>
    autoWarnings(warnings, { ...run, select: null, duplicate: null, ...changes }).map(({ code }) => code);
  const select = (status: string) => ({ status, w: null, h: null, size: null });
  // Two A4 pages and a spine of 6 mm: 2 x 210 + 6.
  const spread = detected({ w: 426, h: 297 });
  const mixed = { ...run.detect, groups: [{}, {}], scan: true };
  const mismatch = { code: 'preset_size_mismatch', level: 'info' as const };

  expect(codesOf({})).toEqual([]);
  // The mismatch warning disappears, because it speaks of a preset that was not found for this
  // file.
  expect(codesOf({ select: select('none') }, [mismatch])).toEqual(['auto_no_preset']);
  expect(codesOf({ select: select('none'), detect: spread })).toEqual(['auto_cover']);
  // A stop already keeps the file back, so the unknown size adds nothing.
  expect(codesOf({ select: select('unknown'), stops: [{ code: 'open_failed' }] })).toEqual([]);
  expect(codesOf({ select: select('many'), detect: mixed })).toEqual(['auto_preset_many', 'auto_mixed', 'auto_scan']);
  // A stop whose code begins with "mixed_" already asks about the sizes, and the hold for mixed
  // sizes is left out.
  expect(codesOf({ detect: { ...mixed, scan: false }, stops: [{ code: 'mixed_smaller' }] })).toEqual([]);
  expect(codesOf({ duplicate: { at: null, name: 'a.pdf' }, fileName: 'Cover.pdf' })).toEqual([
    'auto_cover',
    'auto_duplicate',
  ]);
  // With a preset chosen by hand the mismatch stays, and is raised from "info" to "review".
  const [raised] = autoWarnings([mismatch], { ...run, select: select('manual') as never, duplicate: null });
  expect(raised).toMatchObject({ level: 'review', values: { auto: true } });

  // No pages means that the count is unknown, not that the file is short. At 545 mm the spine
  // would be 125 mm, more than the 120 allowed.
  const cover = (pages: number, w: number) => coverReasons({ ...run, pages, size: { w, h: 297 } });
  expect([cover(4, 210), cover(0, 210), cover(8, 426), cover(8, 545)]).toEqual([['pages'], [], ['spread'], []]);
});

test('What lies beside a file is believed only when customer intake wrote it', () => {
  const intakeRef = { contentCode: 'c', submitId: null, orderKey: 'o' };
  // The content has a size but no hash, so all of it is read as null.
  const record = { v: 1, kind: 'perfect', product: 'A4', intakeRef, content: { size: 4 }, receivedAt: 't' };
  expect(parseSidecar(JSON.stringify(record))).toEqual({ product: 'A4', intakeRef, content: null, receivedAt: 't' });
  // The empty text fails as JSON, the others because their version is not 1.
  for (const text of ['', '[]', 'null', '{"v":2}']) expect(() => parseSidecar(text), text).toThrow();
  // The two switches lean different ways: `watch` is on only for a real true, `autoExport` is off
  // only for a real false.
  expect(normalizeAutoSettings({ watch: 'true', autoExport: null, folder: ' /a ' })).toEqual({
    watch: false,
    folder: '/a',
    autoExport: true,
    singleFolder: '',
  });
});
