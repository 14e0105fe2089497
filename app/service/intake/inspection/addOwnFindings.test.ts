/*
 * Checks how the application's own findings and the verdict come out for made-up inspection
 * results. The results are changed in place, so each case builds its own. The first two tests pass
 * no content, which keeps the search for the same file out of them; the last one passes real
 * content and an empty product option, which keeps the paper check out instead.
 */
import { mkdirSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { fileSha256 } from '../../../node/fileSha256.ts';
import type { GoodInspection } from '../../../shared/intake/inspection.ts';
import { intakeStage } from '../intakeStage.ts';
import { addOwnFindings } from './addOwnFindings.ts';
import { IntakeSameFileIndex } from './IntakeSameFileIndex.ts';

const stage = intakeStage();
const sameFiles = new IntakeSameFileIndex(join(stage.base, 'known'), stage.core.logger);
/**
 * Pages 1 and 2 are A4 and page 3 is A3, so against an order on A4 only page 3 differs.
 */
const A4_AND_A3 = {
  page_boxes: {
    pages: 3,
    groups: [
      { w: 210, h: 297, trim: false, count: 2, pages: [[1, 2]] },
      { w: 297, h: 420, trim: false, count: 1, pages: [[3, 3]] },
    ],
    groups_truncated: false,
  },
};

function inspected(verdict: string, findings: object[] = []): GoodInspection {
  return { ok: true, verdict, findings, ...A4_AND_A3 } as unknown as GoodInspection;
}

/**
 * The base for all tests: an order for a single product on A4, which the paper check needs before
 * it does anything.
 */
const file = {
  pdfPath: join(stage.base, 'b.pdf'),
  targetDir: stage.base,
  ref: { file: 'b.pdf' } as never,
  ...{ isOrder: true, bundle: [] as string[], productOption: '용지: A4 (210x297mm)', content: null },
};

const mix = { code: 'mixed_page_sizes', level: 'caution', kinds: 2 };

// The same level is used for both checks. With 'info' the caution from the mix is lowered and the
// verdict falls to ok; with 'off' the mix finding goes and the paper is not checked; danger stays
// danger when a caution is added.
test.each<[string, 'info' | 'caution' | 'off', GoodInspection, verdict: string, findings: object[]]>([
  [
    'a note',
    'info',
    inspected('caution', [mix]),
    'ok',
    [
      { level: 'info', lowered: true },
      { level: 'info', pages: [3] },
    ],
  ],
  [
    'a caution',
    'caution',
    inspected('ok', [mix]),
    'caution',
    [mix, { code: 'order_paper_mismatch', level: 'caution' }],
  ],
  ['nothing at all', 'off', inspected('caution', [mix]), 'ok', []],
  [
    'a caution beside something worse',
    'caution',
    inspected('danger', [{ code: 'image_missing', level: 'danger' }]),
    'danger',
    [{ level: 'danger' }, { level: 'caution' }],
  ],
])('sizes that differ among the pages and from the order count as %s', async (_, level, result, verdict, findings) => {
  const settings = { pageSizeMixLevel: level, orderPaperLevel: level };
  await addOwnFindings(stage.core, sameFiles, result, file, settings);
  expect(result).toMatchObject({ verdict, findings });
  expect(result.findings).toHaveLength(findings.length);
});

test('the paper is compared only where the order is for one product', async () => {
  const settings = { pageSizeMixLevel: 'info', orderPaperLevel: 'info' } as const;
  for (const other of [{ isOrder: false }, { bundle: ['a', 'b'] }, { productOption: '양면' }]) {
    const result = inspected('ok');
    await addOwnFindings(stage.core, sameFiles, result, { ...file, ...other }, settings);
    // Equal to a fresh result: there is neither a finding nor a record of the ordered paper.
    expect(result).toEqual(inspected('ok'));
  }
});

test('a file that was there before is named with its time', async () => {
  const folder = join(stage.base, '재접수_1105-1430');
  mkdirSync(folder);
  stage.put({ 'a.pdf': 'same', '재접수_1105-1430/b.pdf': 'same' });
  // Months count from 0, so this is 4 March, 09:05 local time, expected below as '3/4' and
  // '09:05'.
  const received = new Date(2026, 2, 4, 9, 5);
  utimesSync(join(stage.base, 'a.pdf'), received, received);
  const pdfPath = join(folder, 'b.pdf');
  const again = { ...file, targetDir: folder, pdfPath, content: await fileSha256(pdfPath), productOption: '' };
  const result = inspected('ok');
  // No list has been written, so a.pdf is found by scanning the parent folder; a scan knows no
  // submission time, hence 'received'.
  await addOwnFindings(stage.core, sameFiles, result, again, { pageSizeMixLevel: 'info', orderPaperLevel: 'info' });
  expect(result.verdict).toBe('caution');
  expect(result.findings).toEqual([
    {
      ...{ code: 'same_file_in_folder', level: 'caution', count: 1, earlier_name: 'a.pdf', earlier_where: 'parent' },
      ...{ earlier_date: '3/4', earlier_time: '09:05', earlier_kind: 'received' },
    },
  ]);
});
