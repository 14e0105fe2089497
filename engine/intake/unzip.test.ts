/*
 * Runs the unzip command inside the test process on archives that makeZip writes, and checks its
 * messages and the files it leaves. The first half lists archives: which names are kept, what is
 * skipped and which code tells a fault. The second half extracts chosen entries and looks at the
 * folder afterwards. All tests share one folder, one archive path and one target, so they have to
 * run one after another, and each must clear away what it unpacked.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { constants, crc32, deflateRawSync } from 'node:zlib';
import iconv from 'iconv-lite';
import { afterAll, expect, test } from 'vitest';
import type { EngineMessage } from '../../app/shared/engineCommands.ts';
import type { ArchiveListing } from '../../app/shared/intake/receivingCommands.ts';
import { runCommand } from '../runCommand.ts';
import { ENCRYPTED, makeZip, NAME_IS_UTF8, type ZipEntry } from '../testing/makeZip.ts';

const folder = mkdtempSync(join(tmpdir(), 'unzip-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

const input = join(folder, 'order.zip');
const target = join(folder, '.member-0.part');

/**
 * Collects all that the command reports, in order. The last message is the result; those before it
 * tell the progress.
 */
async function unzip(payload: object): Promise<EngineMessage[]> {
  const messages: EngineMessage[] = [];
  await runCommand({ type: 'intake_unzip', input, ...payload }, (message) => messages.push(message));
  return messages;
}

const list = async () => (await unzip({ mode: 'list' })).at(-1) as unknown as ArchiveListing & EngineMessage;

/**
 * The default deadline also holds where a row of a table has none, since an undefined argument
 * takes the default.
 */
const extract = async (items = [{ index: 0, out: target }], deadline_s = 120) =>
  unzip({ mode: 'extract', items, deadline_s });

const inCodePage949 = (name: string) => iconv.encode(name, 'cp949');

const namesKept = ({ entries }: ArchiveListing) => entries.filter(({ skip }) => !skip).map(({ name }) => name);

const SYMBOLIC_LINK = 0o120777;

function unicodePath(name: string, nameInHeader: string): Buffer {
  const field = Buffer.alloc(9);
  field.writeUInt16LE(0x7075);
  // The stated length leaves out the four bytes of the field's own head: for '명함.pdf', which takes
  // 10 bytes in UTF-8, it is 5 + 10 = 15.
  field.writeUInt16LE(5 + Buffer.byteLength(name), 2);
  field.writeUInt8(1, 4);
  // The checksum ties the added name to the one in the header. For 'renamed.pdf' the table passes
  // the checksum of '_.pdf', so the two do not belong together and the header's name is expected
  // to win.
  field.writeUInt32LE(crc32(nameInHeader), 5);
  return Buffer.concat([field, Buffer.from(name)]);
}

// Each row gives the raw names as a packer writes them and the names that must come out, in the
// same order. Backslashes become slashes, decomposed letters are joined, and steps upwards and
// leading slashes fall away: 'C:\Windows\..\win.ini' ends as 'C:/Windows/win.ini'. A name of which
// nothing remains, such as '..', counts as empty.
test.each<{ packer: string; entries: ZipEntry[]; names: string[]; skipped?: ArchiveListing['skipped'] }>([
  {
    packer: 'Windows',
    entries: [
      { name: '주문/', flags: NAME_IS_UTF8 },
      { name: '주문/명함 앞.pdf', flags: NAME_IS_UTF8 },
      { name: 'front.pdf' },
      { name: 'Thumbs.db' },
    ],
    names: ['주문/명함 앞.pdf', 'front.pdf'],
    skipped: { directory: 1, system: 1 },
  },
  {
    packer: 'macOS',
    entries: [
      { name: '주문/'.normalize('NFD'), mode: 0o040755 },
      { name: '주문/명함.pdf'.normalize('NFD'), mode: 0o100644 },
      { name: '주문/.DS_Store'.normalize('NFD'), mode: 0o100644 },
      { name: '__MACOSX/주문/._명함.pdf'.normalize('NFD'), mode: 0o100644 },
      { name: '._목록.txt'.normalize('NFD'), mode: 0o100644 },
    ],
    names: ['주문/명함.pdf'],
    skipped: { directory: 1, system: 1, macosx: 1, appledouble: 1 },
  },
  {
    packer: 'an old Korean one',
    // The second and the last name are valid UTF-8 too, as other letters.
    entries: ['똠방각하\\펲시콜라.pdf', '카키.pdf', 'A.pdf', '티.pdf'].map((name) => ({ name: inCodePage949(name) })),
    names: ['똠방각하/펲시콜라.pdf', '카키.pdf', 'A.pdf', '티.pdf'],
  },
  {
    packer: 'an old Korean one, of a single word that is valid UTF-8',
    entries: [{ name: inCodePage949('책.pdf') }],
    names: ['책.pdf'],
  },
  {
    packer: 'an old Japanese one',
    entries: ['デザイン.pdf', '表紙\\名刺 裏.pdf', 'A.pdf'].map((name) => ({ name: iconv.encode(name, 'cp932') })),
    names: ['デザイン.pdf', '表紙/名刺 裏.pdf', 'A.pdf'],
  },
  {
    packer: 'a European one',
    entries: [{ name: 'Café Ölmühle.pdf' }, { name: 'é.pdf', flags: NAME_IS_UTF8 }, { name: 'Меню.pdf' }],
    names: ['Café Ölmühle.pdf', 'é.pdf', 'Меню.pdf'],
  },
  {
    packer: 'one that adds the name in UTF-8',
    entries: [
      { name: '_.pdf', extra: unicodePath('명함.pdf', '_.pdf') },
      { name: 'renamed.pdf', extra: unicodePath('명함.pdf', '_.pdf') },
    ],
    names: ['명함.pdf', 'renamed.pdf'],
  },
  {
    packer: 'an attacker',
    entries: [
      { name: '../../../etc/cron.d/job' },
      { name: '/etc/passwd' },
      { name: 'C:\\Windows\\..\\win.ini' },
      { name: 'link.pdf', data: '/etc/passwd', mode: SYMBOLIC_LINK },
      { name: '..' },
      { name: '' },
    ],
    names: ['etc/cron.d/job', 'etc/passwd', 'C:/Windows/win.ini'],
    skipped: { symlink: 1, empty_name: 2 },
  },
])('names and skipped entries of an archive by $packer', async ({ entries, names, skipped = {} }) => {
  makeZip(input, entries);
  const listing = await list();
  expect(listing).toMatchObject({ ok: true, skipped });
  // The check of `ok` is not enough: a listing that finds a fault in the archive still has `ok:
  // true` and tells the fault by its code.
  expect(listing.code).toBeUndefined();
  expect(namesKept(listing)).toEqual(names);
});

/** Zeros that unpack at once, however many: the same packed block again and again. */
function zeros(size: number): Pick<ZipEntry, 'packed' | 'size'> {
  // The size must be a multiple of these 16 MiB, or the array below cannot be made. 5 GiB are 320
  // copies of one packed block.
  const block = 2 ** 24;
  // A full flush ends the output on a whole byte, refers to nothing before it and sets no end
  // mark, so copies can be joined. The packed empty string behind them brings the end mark.
  const packed = deflateRawSync(Buffer.alloc(block), { finishFlush: constants.Z_FULL_FLUSH });
  return { packed: Buffer.concat([...Array(size / block).fill(packed), deflateRawSync('')]), size };
}

const GIBIBYTE = 2 ** 30;

// Size alone does not condemn an archive: 1 GiB of zeros in one picture passes and 5 GiB do not.
// The 200 small entries hold 90 packed bytes each, 18,000 together, but state 200 GiB. The archive
// without a file does have two entries, yet both are of kinds that are skipped.
test.each<{ archive: string; entries: ZipEntry[]; code: string | undefined }>([
  { archive: 'without a file', entries: [{ name: 'empty/' }, { name: '__MACOSX/._a' }], code: 'archive_empty' },
  { archive: 'with a password', entries: [{ name: 'a.pdf', flags: ENCRYPTED }], code: 'archive_encrypted' },
  { archive: 'with a strong password', entries: [{ name: 'a', flags: ENCRYPTED | 0x40 }], code: 'archive_encrypted' },
  { archive: 'of another method', entries: [{ name: 'a.pdf', method: 9, size: 5 }], code: 'archive_unsupported' },
  { archive: 'that is a bomb', entries: [{ name: 'a.pdf', ...zeros(5 * GIBIBYTE) }], code: 'archive_suspicious' },
  {
    archive: 'whose files share their data',
    entries: Array.from({ length: 200 }, (_, at) => ({ name: `${at}`, packed: Buffer.alloc(90), size: GIBIBYTE })),
    code: 'archive_suspicious',
  },
  {
    archive: 'with a large white picture',
    entries: [{ name: 'banner.tif', ...zeros(GIBIBYTE) }],
    code: undefined,
  },
  {
    archive: 'with 2,001 files',
    entries: Array.from({ length: 2001 }, (_, at) => ({ name: `${at}.pdf` })),
    code: 'archive_too_many',
  },
])('an archive $archive', async ({ entries, code }) => {
  makeZip(input, entries);
  const listing = await list();
  expect(listing.ok).toBe(true);
  expect(listing.code).toBe(code);
});

test('an archive that is cut off, none at all, missing or too large for the packer of macOS', async () => {
  makeZip(input, [{ name: 'a.pdf', data: 'a'.repeat(1000) }]);
  const whole = readFileSync(input);
  // A ZIP is read from its end, where the record lies that leads to its directory; the cut takes
  // that away.
  writeFileSync(input, whole.subarray(0, -30));
  expect(await list()).toMatchObject({ ok: true, code: 'archive_damaged' });
  writeFileSync(input, '');
  expect(await list()).toMatchObject({ ok: true, code: 'archive_damaged' });
  // Its directory lies further away than any file can reach.
  makeZip(input, [{ name: 'a.pdf' }], { zip64: true });
  const misled = readFileSync(input);
  // `fill` changes the buffer in place and returns it, so the whole archive is written back with
  // just these eight bytes changed.
  writeFileSync(input, misled.fill(0xff, misled.length - 34, misled.length - 26));
  expect(await list()).toMatchObject({ ok: true, code: 'archive_damaged' });
  // Lengthens the file with zeros, and the archive is then appended behind them. Its offsets still
  // count from its own start, as they do when a packer keeps only 32 bits of them: 4 GiB + n
  // becomes n.
  truncateSync(input, 4 * GIBIBYTE);
  writeFileSync(input, whole, { flag: 'a' });
  expect(await list()).toMatchObject({ ok: true, code: 'archive_unsupported' });
  rmSync(input);
  // A file that cannot be opened is no fault of an archive: here `ok` is false and the error is
  // the system's code.
  expect(await list()).toEqual({ ok: false, error: 'ENOENT' });
});

test('the chosen files of an archive are unpacked', async () => {
  // A buffer keeps the lowest byte of each number, so 17 * 17 = 289 is stored as 33.
  const picture = Buffer.from(Array.from({ length: 100_000 }, (_, at) => at * at));
  for (const zip64 of [false, true]) {
    makeZip(
      input,
      [
        { name: 'a.pdf', data: picture },
        { name: 'stored.pdf', data: 'as it is', method: 0 },
        { name: 'inner.zip', data: 'an archive' },
        { name: 'empty.txt', method: 0 },
      ],
      { zip64 },
    );
    const { entries, total_size } = await list();
    expect(entries.map(({ nested }) => nested)).toEqual([false, false, true, false]);
    // 100,000 for the picture, 8 for 'as it is', 10 for 'an archive' and 0 for the empty file.
    expect(total_size).toBe(100_018);

    // Neither in the archive's order nor complete: entry 2 is left out, so the bytes unpacked are
    // 0 + 100,000 + 8.
    const items = [3, 0, 1].map((index) => ({ index, out: join(folder, `.member-${index}.part`) }));
    expect(await extract(items)).toEqual([
      { progress: true, phase: 'extract', done: 0, total: 3 },
      { progress: true, phase: 'extract', done: 1, total: 3 },
      { progress: true, phase: 'extract', done: 2, total: 3 },
      { ok: true, status: 'extracted', bytes: 100_008, elapsed_ms: expect.any(Number) },
    ]);
    const [empty, first, stored] = items.map(({ out }) => readFileSync(out));
    expect(empty).toHaveLength(0);
    expect(first?.equals(picture)).toBe(true);
    expect(stored?.toString()).toBe('as it is');
    // The second round unpacks to the same paths, and a file that is there already would make it
    // fail.
    for (const { out } of items) rmSync(out);
  }
});

// Each row changes the second entry of an archive whose first is good. 'some text' has 9 bytes, so
// a stated size of 20 is too much for it and far too little for 1 GiB of zeros.
test.each<{ fault: string; entry: Partial<ZipEntry>; code: string; deadline?: number }>([
  { fault: 'a wrong checksum', entry: { checksum: 1 }, code: 'archive_damaged' },
  { fault: 'packed data that are cut off', entry: { packed: Buffer.of(0x4b) }, code: 'archive_damaged' },
  { fault: 'packed data that are none', entry: { packed: Buffer.of(0xff, 0xff) }, code: 'archive_damaged' },
  { fault: 'more data than stated', entry: { ...zeros(GIBIBYTE), size: 20 }, code: 'archive_damaged' },
  { fault: 'less data than stated', entry: { size: 20 }, code: 'archive_damaged' },
  { fault: 'a password', entry: { flags: ENCRYPTED }, code: 'archive_encrypted' },
  { fault: 'another method', entry: { method: 14 }, code: 'archive_unsupported' },
  { fault: 'too much for the time limit', entry: zeros(8 * GIBIBYTE), code: 'archive_failed', deadline: 0.3 },
])('nothing is left of an archive with $fault', async ({ entry, code, deadline }) => {
  makeZip(input, [
    { name: 'good.pdf', data: 'good' },
    { name: '고객.pdf', data: 'some text', ...entry },
  ]);
  // The good file comes first, so it may be finished when the fault shows; it has to go as well.
  const items = [0, 1].map((index) => ({ index, out: join(folder, `.member-${index}.part`) }));
  const result = (await extract(items, deadline)).at(-1);
  expect(result).toMatchObject({ ok: false, code, reason: expect.any(String) });
  // The result must name neither the customer's file nor the folder, whose name begins with
  // 'unzip-'.
  expect(JSON.stringify(result)).not.toMatch(/고객|unzip-/);
  expect(readdirSync(folder)).toEqual(['order.zip']);
});

test('a file that is there already is not touched', async () => {
  makeZip(input, [{ name: 'a.pdf', data: 'new' }]);
  writeFileSync(target, 'old');
  // The target may belong to someone else, so the clean-up after a failure must spare what this
  // run did not create.
  expect((await extract()).at(-1)).toMatchObject({ ok: false, code: 'archive_failed', reason: 'EEXIST' });
  expect(readFileSync(target, 'utf8')).toBe('old');
  rmSync(target);
  expect(existsSync(target)).toBe(false);
});
