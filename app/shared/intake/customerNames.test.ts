/*
 * Checks how a customer's name and phone number get into names and are recognised there.
 * orderIdentity builds tags and folder from an order, intakeReceiveName puts a tag into the name
 * of a received file, and the helpers for made files add marks and page counts or read them back.
 * The tests of identities and received files vary one shared order, so each shows just what
 * differs.
 */
import { describe, expect, test } from 'vitest';
import { nameLength } from './cleanNames.ts';
import {
  finalFixName,
  isDoubiraName,
  isQkOutputName,
  originalsOfFinalName,
  pageSuffixName,
  splitCopyIndex,
} from './madeNames.ts';
import { formatPhone, orderIdentity } from './orderIdentity.ts';
import { intakeReceiveName, phoneTokensOf } from './receivedNames.ts';

const order = { name: 'Park Jiwoo', tel4: '6789', buyerTel: '010-2345-6789' };

// Digits are grouped by prefix and length: 02 stands alone with nine or ten digits in all, but
// with eleven the first group is 021. The number with a country code gets no hyphens and keeps
// just its digits.
test.each([
  ['01023456789', '010-2345-6789'],
  ['0212345678', '02-1234-5678'],
  ['021234567', '02-123-4567'],
  ['02123456789', '021-2345-6789'],
  ['0311234567', '031-123-4567'],
  ['050412345678', '0504-1234-5678'],
  ['15881234', '1588-1234'],
  ['+82 10-2345-6789', '821023456789'],
  ['', ''],
])('the number %s is written %s', (digits, text) => expect(formatPhone(digits)).toBe(text));

describe('a customer', () => {
  test('has the full number in the folder only', () => {
    expect(orderIdentity(order)).toEqual({
      basis: 'buyer',
      nameOrder: 'prefix',
      name: 'Park Jiwoo',
      tel: '010-2345-6789',
      tel4: '6789',
      who: 'Park Jiwoo-6789',
      fileTag: 'Park Jiwoo_6789',
      folder: 'Park Jiwoo (010-2345-6789)',
      doubiraTitle: 'Park Jiwoo_6789',
    });
    expect(orderIdentity({ ...order, buyerTel: '' })?.folder).toBe('Park Jiwoo-6789');
    // Either part is enough for an identity; a blank name together with a `-` that holds no digit
    // gives none.
    expect(orderIdentity({ name: '', tel4: '6789' })?.who).toBe('unknown-6789');
    expect(orderIdentity({ name: ' ', tel4: '-' })).toBeNull();
  });

  test('is the one whom the shop goes by', () => {
    const both = { ...order, recvName: 'Lee', recvTel: '02 123 4567' };
    expect(orderIdentity({ ...both, basis: 'recipient' })?.folder).toBe('Lee (02-123-4567)');
    // The buyer's number fills in for a recipient without one, but not the other way round, as the
    // next line shows.
    expect(orderIdentity({ ...both, basis: 'recipient', recvTel: '' })?.folder).toBe('Lee (010-2345-6789)');
    expect(orderIdentity({ ...both, buyerTel: '' })?.folder).toBe('Park Jiwoo-6789');
  });

  test('with a name of 70 letters gets a folder of 60 and file names that still tell what is in them', () => {
    const long = orderIdentity({ ...order, name: '박'.repeat(70) })!;
    // The number with its brackets and blank takes 16 of the 60 characters, which leaves 44 for
    // the name.
    expect(long.folder).toBe(`${'박'.repeat(44)} (010-2345-6789)`);
    expect(intakeReceiveName(`${'가'.repeat(50)}.pdf`, long)).toMatch(/^박{30,}_6789_가{20,}\.pdf$/);
  });
});

describe('a received file', () => {
  const prefix = orderIdentity(order);
  const suffix = orderIdentity({ ...order, nameOrder: 'suffix' });

  test.each([
    ['poster.pdf', prefix, 'Park Jiwoo_6789_poster.pdf'],
    ['poster.pdf', suffix, 'poster_Park Jiwoo-6789.pdf'],
    ['poster.pdf', null, 'poster.pdf'],
    ['poster .pdf', suffix, 'poster_Park Jiwoo-6789.pdf'],
    // It comes back with the tag that it once got.
    ['poster_Park Jiwoo-6789_12p.pdf', prefix, 'Park Jiwoo_6789_poster_12p.pdf'],
    ['Park Jiwoo_6789_poster_12p (1).pdf', suffix, 'poster_Park Jiwoo-6789_12p (1).pdf'],
    // It must not look like one of ours.
    ['cover_보정.pdf', prefix, 'Park Jiwoo_6789_cover-보정.pdf'],
    ['menu_아웃라인_일부 (2).pdf', null, 'menu-아웃라인_일부 (2).pdf'],
    ['도비라_1.pdf', prefix, 'Park Jiwoo_6789_도비라-1.pdf'],
    ['_보정.pdf', null, '_보정(고객).pdf'],
    ['x'.repeat(150), null, 'x'.repeat(150)],
  ])('%s is stored as it should', (given, identity, stored) => {
    expect(intakeReceiveName(given, identity)).toBe(stored);
  });

  test('with a long name keeps tag, page count and extension', () => {
    const name = intakeReceiveName(`${'x'.repeat(150)}.pdf`, prefix);
    // Tag 16, stem 80 and extension 4 make 100 characters, well below the 180 that a file name may
    // have.
    expect(name).toBe(`Park Jiwoo_6789_${'x'.repeat(80)}.pdf`);
    const korean = intakeReceiveName(`${'가'.repeat(90)}_Park Jiwoo-6789_12p.pdf`, prefix);
    expect(korean).toMatch(/^Park Jiwoo_6789_가{45,}_12p\.pdf$/);
    expect(nameLength(korean)).toBeLessThan(181);
  });
});

test('names of files that were made lead to those that they were made from', () => {
  expect(pageSuffixName('x_12p.pdf', 12)).toBe('x_12p.pdf');
  // The copy number goes when the page count is added; a count that is already there is not
  // doubled.
  expect(pageSuffixName('x (1).pdf', 12)).toBe('x_12p.pdf');
  expect(finalFixName('card_1p.ai')).toBe('card_1p_보정.pdf');
  // The fixed copy of an .ai file is a .pdf, so its name no longer tells the original's type and
  // both candidates come back.
  expect(originalsOfFinalName('card_1p_보정.pdf')).toEqual(['card_1p.pdf', 'card_1p.ai']);
  expect(originalsOfFinalName('card_1p.pdf')).toEqual([]);
  expect(splitCopyIndex('a.b (3).pdf')).toEqual({ stem: 'a.b', index: ' (3)', ext: '.pdf' });
  // Eleven letters after the dot are too many to count as an extension.
  expect(splitCopyIndex('a.elevenchars').ext).toBe('');

  const cover = ['도비라_Kim-1234.PDF', 'menu_도비라 (1).pdf'];
  expect(cover.map(isDoubiraName)).toEqual([true, true]);
  const made = [...cover, 'a_보정 (1).pdf', 'a_아웃라인.pdf', 'a.pdf.part', 'a.TMP'];
  // Filtering for the misses makes a failing run list the names that were not recognised.
  expect(made.filter((name) => !isQkOutputName(name))).toEqual([]);
  expect(['a.pdf', '보정.pdf', '도비라_.txt'].filter(isQkOutputName)).toEqual([]);
});

test('a folder tells in which forms its phone number could be given away', () => {
  // The blank behind the bracket does no harm; a folder with just the last four digits, as below,
  // gives no form.
  expect(phoneTokensOf('Park (010-2345-6789) ')).toEqual(['010-2345-6789', '01023456789']);
  expect(phoneTokensOf('Park-6789')).toEqual([]);
});
