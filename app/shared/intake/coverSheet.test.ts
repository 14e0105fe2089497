/*
 * Checks the title and file name of a folder's cover sheet, and the report line about its size.
 * Most texts are compared whole, so separators and Korean wording count too.
 */
import { expect, test } from 'vitest';
import { nameLength } from './cleanNames.ts';
import { doubiraSizeLine, intakeDoubiraText } from './coverSheet.ts';
import { orderIdentity } from './orderIdentity.ts';

test('a cover sheet names the customer, and what a bundle holds', () => {
  const customer = orderIdentity({ name: 'Kim', tel4: '1234' });
  expect(intakeDoubiraText(customer, { product: '묶음', bundle: ['A', 'B'] }, '')).toEqual({
    title: 'Kim_1234 / 묶음: A · B',
    fileName: '도비라_Kim-1234.pdf',
  });
  expect(intakeDoubiraText(null, {}, ' Shop A ')).toEqual({ title: 'Shop A', fileName: '도비라_Shop A.pdf' });
  expect(intakeDoubiraText(null, {}, '').fileName).toBe('도비라_unknown.pdf');
  // Each sign is a surrogate pair and 4 bytes in UTF-8: the folder limit lets 60 of them through,
  // which is 240 bytes, so where bytes count the file name is cut once more.
  expect(nameLength(intakeDoubiraText(null, {}, '𠮷'.repeat(90)).fileName)).toBeLessThan(181);
});

test('the report tells how the size was chosen', () => {
  const choice = { mm: [257.1, 363.8], pages: 12, rule: 'larger_area', tie: [[182, 257]] } as const;
  const source = {
    choice: { ...choice, mm: [...choice.mm] as [number, number], tie: [[182, 257]] as [number, number][] },
    excluded: [{ reason: 'page_count_mismatch' }, { reason: 'page_count_mismatch' }],
    unreadable: 1,
  };
  // Two files left out for the same reason count as 2, but the reason is named once.
  expect(doubiraSizeLine(source)).toBe(
    '도비라 판형: 257×364mm (최다 12쪽, 182×257mm와 동률 → 큰 판형) · 뺀 파일 2개(페이지 수 불일치) · 읽지 못한 파일 1개',
  );
  expect(doubiraSizeLine({ choice: { mm: [210, 297], pages: 3, rule: null, tie: [] } })).toBe(
    '도비라 판형: 210×297mm (최다 3쪽)',
  );
  expect(doubiraSizeLine({})).toBeNull();
});
