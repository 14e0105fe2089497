/*
 * Checks that a row is reduced to its known fields as text, and that only rows from a page are
 * cut.
 */
import { expect, test } from 'vitest';
import { intakeRow, sanitizeIntakeRow } from './orderRow.ts';

const emptyRow = {
  submit_id: '',
  client_label: '',
  submitted_at: '',
  order_name: '',
  order_tel4: '',
  order_product_label: '',
};

test('a row carries its own fields as text and a re-acceptance field only when it is set', () => {
  // Covers a number, a null, an unknown field and an empty re-acceptance field, which has to
  // vanish.
  const row = { submit_id: 17, client_label: null, path: '/home', reaccept_notice_id: 17, reaccept_requested_at: '' };
  expect(intakeRow(row)).toEqual({ ...emptyRow, submit_id: '17', reaccept_notice_id: '17' });
  expect(intakeRow('no row')).toEqual(emptyRow);
});

test('a row from a page is cut to honest lengths', () => {
  // Longer than both limits, 200 for ordinary fields and 64 for re-acceptance ones.
  const long = 'x'.repeat(300);
  const row = sanitizeIntakeRow({ order_name: long, reaccept_base_submit_id: long });
  expect(row.order_name).toHaveLength(200);
  expect(row.reaccept_base_submit_id).toHaveLength(64);
});
