/*
 * Checks how stored or typed presets are brought into their limits, handed to the engine and
 * judged before saving. Reading a preset is lenient and puts a default or a limit in place of a
 * bad value, while validating reports the same kind of value as an error code. The creep cases
 * follow one setting from its stored form to the shift of each sheet.
 */
import { expect, test } from 'vitest';
import { creepPlan, creepThickness, effectiveCreep, normalizeCreep, sameCreep } from './creep.ts';
import { toEnginePreset } from './enginePreset.ts';
import { baseDefaults, defaultPresets, normalizeNumbers, normalizePreset } from './preset.ts';
import { isValidPageList, validateNumbers, validatePreset } from './presetErrors.ts';

test('Whatever is stored reads as a whole preset within its limits', () => {
  expect(normalizePreset(undefined)).toEqual(baseDefaults('ko'));
  expect(normalizePreset(['no record'], 'ja').output.namePattern).toBe('{name}_面付け');
  // Numbers outside the limits move to the nearest one, and null counts as 0, so it ends at 10.
  // Text without a number, a record and infinity give no usable number and leave the default of
  // 430.
  const widths = new Map<unknown, number>([
    ['no number', 430],
    [-5, 10],
    [5000, 3000],
    [' 25 ', 25],
    [null, 10],
    [{ w: 9 }, 430],
    [Number.POSITIVE_INFINITY, 430],
  ]);
  for (const [w, read] of widths)
    expect(normalizePreset({ sheet: { w } }).sheet, String(w)).toEqual({ w: read, h: 305 });

  // Flags must be real booleans and methods match by exact case, so 'false' and 'Saddle' both fall
  // back to the defaults. The 2.5 columns are rounded to 3.
  const preset = normalizePreset({
    name: 'n'.repeat(100),
    duplex: 'false',
    method: 'Saddle',
    cutstack: { cols: 2.5 },
    output: { namePattern: '', folder: '' },
    unknown: 1,
  });
  expect(preset).toMatchObject({ duplex: true, method: 'perfect', cutstack: { cols: 3 }, output: { folder: '' } });
  expect(preset.name).toHaveLength(80);
  // An empty pattern gives way to the default, though an empty folder stays empty.
  expect(preset.output.namePattern).toBe('{원래 이름}_조판');
  expect(preset).not.toHaveProperty('unknown');
  // The built-in presets must already be in normal form, or merely reading one back would change
  // it.
  for (const preset of defaultPresets('en')) expect(normalizePreset(preset, 'en')).toEqual(preset);
});

test('One distance of older page numbers serves for both directions', () => {
  expect(normalizeNumbers({ margin: 5, marginX: null })).toMatchObject({ marginX: 5, marginY: 5 });
  // Null has to count as missing here: read as a number it would become the lower limit, 0,
  // instead of the default 10.
  expect(normalizeNumbers({ marginX: null })).toMatchObject({ marginX: 10 });
  const overrides = { numbers: { margin: 4, exclude: '2' }, rotate1: 'no' as never, trim: { auto: false } };
  const given = toEnginePreset({ method: 'saddle', duplex: false, numbers: { marginX: 12, marginY: 7 } }, overrides);
  expect(given).toMatchObject({ duplex: true, rotate1: true, trim: { auto: false, w: 210, h: 297, bleed: 3 } });
  // The override's single 4 replaces both 12 and 7, although the preset has separate distances.
  expect(given.numbers).toMatchObject({ margin: 4, margin_x: 4, margin_y: 4, exclude: '2' });
  expect(toEnginePreset({ numbers: { marginX: 12, marginY: 7 } }).numbers).toMatchObject({ margin: 7, margin_x: 12 });
});

test('A preset is saved only with values that make sense', () => {
  // The spread is shallow: a case that names `trim` or `saddle` replaces that whole part, and
  // fields it omits are really missing.
  const errorsOf = (changes: object) =>
    validatePreset({ ...baseDefaults('en'), name: 'A4', ...changes }).map(({ code }) => code);
  // The codes are compared in order, so they follow the order of checks in `validatePreset`.
  // Settings that aren't in use raise nothing: zero columns pass with `auto`, and a bad creep
  // weight passes unless the method is saddle.
  const cases: [changes: object, codes: string[]][] = [
    [{}, []],
    [{ name: ' ', sheet: { w: 30, h: 300 }, sheetMargin: '' }, ['nameRequired', 'sheetSize', 'margin']],
    [{ method: 'cutstack', cutstack: { auto: true, cols: 0, gap: 101 } }, ['gap']],
    [{ method: 'cutstack', cutstack: { cols: 2.5, rows: 21, gap: 0 } }, ['grid']],
    [{ method: 'saddle', saddle: { maxPages: 0 } }, []],
    [
      { method: 'saddle', saddle: { maxPages: 1.5, creep: { enabled: true, gsm: 20, manual: '' } } },
      ['saddleMax', 'creepGsm', 'creepTotal'],
    ],
    [{ saddle: { creep: { enabled: true, gsm: 20 } } }, []],
    [{ numbers: { enabled: false, format: '' } }, []],
    [
      { trim: { w: 210, h: 5, bleed: 11 }, output: { namePattern: '', folder: '  ' } },
      ['trimSize', 'bleed', 'namePattern', 'folderRequired'],
    ],
  ];
  for (const [changes, codes] of cases) expect(errorsOf(changes), JSON.stringify(changes)).toEqual(codes);
  expect(
    validateNumbers({ format: '-', margin: 5, size: 3, startPage: 0, exclude: 'a' }).map(({ code }) => code),
  ).toEqual(['numFormat', 'numSize', 'numStartPage', 'numStart', 'pageList']);
  // Empty items between separators are allowed, and a range may run backwards.
  for (const list of ['', ' ', '1, 3-4', '1,,2', '5–2', '5~9 12']) expect(isValidPageList(list), list).toBe(true);
  for (const list of ['3 - 4', '1a', '-3', '1-']) expect(isValidPageList(list), list).toBe(false);
});

test('Creep reads in its first form, and moves the inner sheets by the paper that lies around them', () => {
  // In this older form `total` becomes `manual`, and the missing paper weight is filled in as 100.
  const older = { enabled: true, mode: 'total', total: 2, thickness: 0.08 };
  expect(normalizeCreep(older)).toEqual({ enabled: true, paper: 'thickness', gsm: 100, thickness: 0.08, manual: 2 });
  // Switched off with a thickness of 0.1, an older record reads like none at all; 0.2 is kept as a
  // thickness of its own.
  expect(normalizeCreep({ enabled: false, mode: 'thickness', thickness: 0.1 })).toEqual(normalizeCreep(undefined));
  expect(normalizeCreep({ enabled: false, thickness: 0.2 })).toMatchObject({ paper: 'thickness', thickness: 0.2 });
  for (const [manual, read] of [
    ['', null],
    ['thick', 0.01],
    [25, 20],
  ] as const) {
    expect(normalizeCreep({ paper: 'coated', manual }).manual).toBe(read);
  }

  expect([creepThickness({ paper: 'uncoated' }), creepThickness({ paper: 'coated' })]).toEqual([0.125, 0.095]);
  // Twelve sheets have eleven steps between them: 11 × 0.125 = 1.375. The first shift is 0.
  const plan = creepPlan({ enabled: true, paper: 'uncoated' }, 12)!;
  expect(plan).toMatchObject({ sheets: 12, total: 1.375, max: 1.375, step: 0.125 });
  expect(plan.shifts.slice(0, 3)).toEqual([0, 0.125, 0.25]);
  // A single sheet has nothing around it, so it stays in place even with a manual total of 1.
  expect(creepPlan({ enabled: true, paper: 'coated', manual: 1 }, 1)).toMatchObject({ total: 1, max: 0, shifts: [0] });
  expect([creepPlan({}, 12), creepPlan({ enabled: true }, 0)]).toEqual([null, null]);

  const preset = { enabled: true, paper: 'coated', gsm: 150 };
  expect(effectiveCreep(preset, { manual: 0.5 })).toMatchObject({
    enabled: true,
    paper: 'coated',
    gsm: 150,
    manual: 0.5,
  });
  // While creep is off on both sides, a different weight makes no difference.
  expect(sameCreep({ enabled: false, gsm: 80 }, {})).toBe(true);
  expect(sameCreep({ enabled: true, gsm: 80 }, { enabled: true })).toBe(false);
});
