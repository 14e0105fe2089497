/*
 * Checks how names from outside become single file and folder names, and which source a download
 * takes its name from. Most tables expect an exact result, while cuts that depend on the system
 * are checked as bounds, since length is counted in characters on Windows and in UTF-8 bytes
 * elsewhere.
 */
import { describe, expect, test } from 'vitest';
import { getDownloadFileName, nameLength, sanitizeFileName, sanitizeFolderName } from './cleanNames.ts';

/**
 * An ideographic space goes with trim() but not with withoutEnd(), so only repeated rounds reach
 * the dots in front of it.
 */
const WIDE_BLANK = '\u3000';

test.each([
  ['a/b:c?.pdf', 'a_b_c_.pdf'],
  ['Aux.pdf', '_Aux.pdf'],
  ['/', ''],
  [null, ''],
  [' menu. . ', 'menu'],
  ['가.pdf'.normalize('NFD'), '가.pdf'],
  // Each would name the folder itself or the one above it.
  ['..', ''],
  [`..${WIDE_BLANK}`, ''],
  [`${WIDE_BLANK}. .${WIDE_BLANK}.`, ''],
  ['.\u2066.', ''],
  ['..\\..\\secret', '.._.._secret'],
  ['menu \u202Efdp.exe', 'menu fdp.exe'],
  ['x'.repeat(150), 'x'.repeat(150)],
])('the file name %j becomes %j', (given, clean) => expect(sanitizeFileName(given)).toBe(clean));

test('a name of 100 Korean letters can be stored, with its extension and room for more', () => {
  const name = sanitizeFileName(`${'가'.repeat(100)}.pdf`);
  // Counted in bytes, 58 letters of 3 bytes and `.pdf` make 178 of the 180 allowed; on Windows all
  // 100 letters stay.
  expect(name).toMatch(/^가{50,}\.pdf$/);
  expect(nameLength(`.${name}_9999p (9999)_보정_아웃라인_일부 (9999).pdf.moxtrel.json.part`)).toBeLessThan(256);
  // A hundred letters after the dot are too many for an extension, so the name is cut as a whole.
  expect(nameLength(sanitizeFileName(`a.${'나'.repeat(100)}`))).toBeLessThan(181);
});

test.each([
  ['CON', '_CON'],
  ['con.txt', '_con.txt'],
  ['LPT¹ .pdf', '_LPT¹ .pdf'],
  ['  .Shop. ', 'Shop'],
  ['..', ''],
  [`..${WIDE_BLANK}`, ''],
  ['Kim\u{1F469}\u200D\u{1F4BB} ★™ Lee\u{1F1F0}\u{1F1F7}❤️', 'Kim ★™ Lee'],
  ['\u202Egnp.exe\u0007', 'gnp.exe'],
  ['A\r\n\tB/C', 'A B_C'],
  ['가'.repeat(70), '가'.repeat(60)],
])('the folder %j becomes %j', (given, clean) => expect(sanitizeFolderName(given)).toBe(clean));

describe('a download is called by', () => {
  const message = { file_name: 'menu?.pdf', qk_id: 'f00' };
  // The first source that still gives a name after cleaning wins; 17 is passed in place of the
  // clock.
  test.each([
    ['its address', 'https://files.test/a/abc%20def.pdf?name=x.pdf', message, 'abc def.pdf'],
    ['its address as it stands, when that is no proper encoding', 'https://files.test/100%.pdf', message, '100%.pdf'],
    ['its announcement', 'no address', message, 'menu_.pdf'],
    ['the device', 'https://files.test/', { file_name: '..', qk_id: 'f00' }, 'download_f00'],
    ['the time', '', {}, 'download_17'],
  ])('%s', (_, address, announcement, name) => expect(getDownloadFileName(address, announcement, 17)).toBe(name));
});
