/*
 * Checks what the part list remembers of each queued part: which quantity it starts with, when a
 * known quantity survives a new list, and how the entries are grouped for nesting. The local
 * `entryOf` joins the two steps under test, taking the first quantity from the order or file name
 * and passing it on to build the entry.
 */
import { expect, it } from 'vitest';
import type { QueuedPartRow } from '../../../../shared/jobs.ts';
import { groupItems } from '../../../../shared/nest/groupedItems.ts';
import { sortEntries } from '../../../widgets/rowOrder.ts';
import type { PartQueueEntry } from '../common/PartList.ts';
import { entryOf as entryWith } from '../common/partEntry.ts';
import { firstQuantityOf, type QuantityRule, quantityFromFileName, quantityRuleOf } from './fileNameQuantity.ts';

const noRule = quantityRuleOf(null);
const byName = quantityRuleOf({ qtyRule: 'auto' });
/**
 * By default a ready local part whose fourth field is 3, so a result of 3 shows that the name was
 * read and 1 that it was not.
 */
const part = (more: Partial<QueuedPartRow> = {}) =>
  ({ file_name: 'a_b_c_3.pdf', folder_path: '/a', ready: true, origin: 'local', qty: 1, ...more }) as QueuedPartRow;
const entryOf = (row: QueuedPartRow, known: PartQueueEntry | undefined, rule: QuantityRule) =>
  entryWith(row, known, firstQuantityOf(row, rule));

// Positions count from 1. Only the last extension is removed, so `a_b_c_9.final.pdf` leaves
// '9.final' as its fourth field and still gives 9.
it.each([
  ['20250227_4224_50_1_minji.pdf', 4, 1],
  ['20250227_4224_50_1_minji.pdf', 3, 50],
  ['order_12_x_7pcs.pdf', 4, 7],
  ['A_B_C.pdf', 4, 1],
  ['x_y_z_0.pdf', 4, 1],
  ['x_y_z_-5.pdf', 4, 1],
  ['a_b_c_9.final.pdf', 4, 9],
  ['a_b_c_01012345678.pdf', 4, 1], // A telephone number.
])('reads the quantity in %s at place %i as %i', (name, position, quantity) => {
  expect(quantityFromFileName(name, { ...byName, position })).toBe(quantity);
});

it('begins with the quantity of the order, of the name, or 1, and keeps what the user typed', () => {
  expect(entryOf(part({ origin: 'web', qty: 12 }), undefined, byName).quantity).toBe(12);
  expect(entryOf(part(), undefined, byName).quantity).toBe(3);
  // 8 is neither the 3 of the name nor the default 1, so it can only come from the known entry.
  const typed = { ...entryOf(part(), undefined, noRule), quantity: 8 };
  expect(entryOf(part({ ready: false }), typed, byName)).toMatchObject({ quantity: 8, ready: false });

  const failed = entryOf(part({ verify_status: 'fail' }), typed, byName);
  expect(failed).toMatchObject({ quantity: 0, failed: true, ready: false });
  // A part that failed before has quantity 0. Once it passes it counts as new, or it would stay at
  // 0.
  expect(entryOf(part(), failed, byName)).toMatchObject({ quantity: 3, failed: false });
  const remaining = { ...typed, quantity: 4, locked: true };
  // A locked entry must come back as the same object, not as an equal copy.
  expect(entryOf(part(), remaining, byName)).toBe(remaining);
  const typedBefore = { origin: 'web', qty: 12, typed_qty: 7 };
  expect(entryOf(part(typedBefore), undefined, byName).quantity).toBe(7);
  expect(entryOf(part(typedBefore), failed, byName).quantity).toBe(7);
  // Copies still remaining win over both the typed 7 and the ordered 12, and lock the entry.
  const nestedBefore = entryOf(part({ ...typedBefore, remaining: 5 }), undefined, byName);
  expect(nestedBefore).toMatchObject({ quantity: 5, locked: true });
});

it('offers parts in the order of the rows, several copies first and the single ones together', () => {
  const entries = new Map(Object.entries({ a: 1, b: 1, c: 5, d: 0, e: 2 }));
  // Reads `entries` anew on each call, so the second call sees the sorted map.
  const groups = () => {
    const items = [...entries].map(([uuid, quantity]) => ({ uuid, quantity, folderPath: uuid, fileName: 'x.pdf' }));
    return Object.entries(groupItems(items)).map(([name, group]) => `${name} ${group.map(({ uuid }) => uuid)}`);
  };
  expect(groups()).toEqual(['Group_0 c', 'Group_1 e', 'Group_2 a,b']);
  // Rows that are named move to the front, an unknown one is ignored, and the rest keep their
  // order.
  sortEntries(entries, ['e', 'b', 'gone']);
  expect([...entries.keys()].join()).toBe('e,b,a,c,d');
  // e with 2 copies now precedes c with 5, so the groups follow the rows and not the counts.
  expect(groups()).toEqual(['Group_0 e', 'Group_1 c', 'Group_2 b,a']);
});
