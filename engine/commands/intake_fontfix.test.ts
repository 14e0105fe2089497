/*
 * Checks that fonts missing from a PDF are replaced by ones that look right, by running the built
 * engine on small PDFs made in memory. A test builds a page, fix writes and converts it in a fresh
 * home folder and returns the last result, and difference then compares the output with a page
 * that is known to look right, mostly one that writeWanted sets straight in the expected font
 * file. Agreement is judged by the picture, so letters, widths and positions count together. The
 * tests need the bundle in dist with its fonts.
 */
import { execFile } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import iconv from 'iconv-lite';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { readReply } from '../../app/shared/engineCommands.ts';
import type { FixOutcome } from '../../app/shared/intake/fixCommands.ts';
import type { FontFixes } from '../../app/shared/intake/fontfixCommand.ts';
import { tablesOf } from '../fonts/FontFile.ts';
import { writeTables } from '../fonts/writeTables.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { withPdf } from '../pdf/openPdf.ts';
import { comparePages } from '../rewrite/comparePages.ts';
import { openTypeFont } from '../testing/compactFont.ts';
import { inspectInMemory } from '../testing/inspectInMemory.ts';
import { SmallPdf } from '../testing/SmallPdf.ts';

const resources = resolve(import.meta.dirname, '../../dist/resources');
const fonts_dir = join(resources, 'assets/fonts');

let folder: string;
let userFonts: string;

// Each test gets its own folder, because the file names in it are the same throughout and an old
// output or font index would spoil the next result.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'fonts-'));
  // The engine is started with this folder as HOME and LOCALAPPDATA, so these are the places of
  // the user's own fonts on Windows and elsewhere.
  userFonts = join(folder, process.platform === 'win32' ? 'Microsoft/Windows/Fonts' : '.fonts');
  mkdirSync(userFonts, { recursive: true });
  onTestFinished(() => rmSync(folder, { recursive: true }));
});

/** Runs the built engine for a user whose home is the test's folder. */
async function fix(pdf: SmallPdf): Promise<FixOutcome & FontFixes> {
  const [input, output] = [join(folder, 'input.pdf'), join(folder, 'output.pdf')];
  writeFileSync(input, pdf.bytes());
  const font_index_cache = join(folder, 'cache/fonts.json');
  const payload = { type: 'intake_fontfix', input, output, fonts_dir, font_index_cache, deadline_s: 60 };
  // Emptying XDG_DATA_HOME keeps a real setting of it from reaching the engine. An exit code other
  // than zero rejects here and fails the test.
  const run = promisify(execFile)(
    process.execPath,
    [join(resources, 'python/engine.js'), 'convert', '--json', JSON.stringify(payload)],
    { env: { ...process.env, HOME: folder, XDG_DATA_HOME: '', LOCALAPPDATA: folder } },
  );
  const messages = (await run).stdout.split('\n').map(readReply);
  return messages.findLast((message) => message?.ok !== undefined) as unknown as FixOutcome & FontFixes;
}

const SIZE: [number, number] = [300, 60];

/**
 * The text argument may hold more operators, as long as it ends with the string for the last Tj.
 */
const page = (font: string, text: string) =>
  new SmallPdf().page({ content: `BT /F 30 Tf 10 20 Td ${text} Tj ET`, resources: `/Font<<${font}>>`, size: SIZE });

/** What the page looks like when the PDF library itself sets the text in a font file. */
function writeWanted(text: string, font: string, advance: number, start: [x: number, y: number] = [10, 20]): string {
  const pdf = new mupdf.PDFDocument();
  const source = new mupdf.Font(font, readFileSync(join(fonts_dir, `${font}.ttf`)));
  let [x, y] = start;
  // Array.from splits by code points, so a character beyond the basic plane such as 𠮷 stays one
  // letter.
  const letters = Array.from(text, (character) => {
    const glyph = source.encodeCharacter(character.codePointAt(0)!).toString(16).padStart(4, '0');
    const shown = `1 0 0 1 ${x} ${y} Tm <${glyph}> Tj `;
    // At 30 points a thousandth of the font size is 0.03 points, so an advance of 900 moves the
    // next letter by 27.
    x += 0.03 * advance;
    return shown;
  });
  const content = `BT /F 30 Tf ${letters.join('')}ET`;
  pdf.insertPage(-1, pdf.addPage([0, 0, ...SIZE], 0, { Font: { F: pdf.addFont(source) } }, content));
  const path = join(folder, 'wanted.pdf');
  writeFileSync(path, pdf.saveToBuffer('').asUint8Array());
  return path;
}

function difference(former: string, revised: string): number {
  let most = 0;
  comparePages({ former, revised }, [1], ({ mean }) => {
    most = mean;
  });
  return most;
}

const IDENTITY = '<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>';
const hex = (bytes: Uint8Array) => `<${Buffer.from(bytes).toString('hex')}>`;
/**
 * Builds a composite font with no font file in its descriptor, which is what leaves a gap to fill.
 * DW 1000 makes each character as wide as the font size.
 */
const composite = (name: string, encoding: string, order: string, more = '') =>
  `<</Type/Font/Subtype/Type0/BaseFont/${name}/Encoding/${encoding}${more}/DescendantFonts[<</Type/Font/Subtype/CIDFontType2` +
  `/BaseFont/${name}/CIDSystemInfo<</Registry(Adobe)/Ordering(${order})/Supplement 0>>/DW 1000/FontDescriptor<</FontName/${name}/Flags 4>>>>]>>`;

// In the first row Differences renames codes 65 and 66, so (AB) must show σé and not AB. The
// second row tells its look in the font's name, and the third states a FontWeight of 700.
test.each([
  [
    'Shopfont',
    'letters with names of their own',
    '/Differences[65/sigma/eacute]',
    '(AB)',
    'σé',
    'LiberationSans-Regular',
  ],
  ['Shopserif-BoldItalic', 'the look that its name tells', '', '(Ag)', 'Ag', 'LiberationSerif-BoldItalic'],
  ['Shopfont-Bd', 'the weight that it states', '', '(Ag)', 'Ag', 'LiberationSans-Bold', 700],
])('%s is embedded as one that looks alike: %s', async (name, _, differences, text, letters, font, weight = 400) => {
  const encoding = `<</BaseEncoding/WinAnsiEncoding${differences}>>`;
  // Codes 65 to 103 are 39 characters, one width each. All are 900, so the letters must keep this
  // spacing in the new font, and writeWanted is given the same advance.
  const widths = `/FirstChar 65/LastChar 103/Widths[${'900 '.repeat(39)}]/FontDescriptor<</FontWeight ${weight}>>`;
  const pdf = page(`/F<</Subtype/Type1/BaseFont/${name}/Encoding ${encoding}${widths}>>`, text);
  const { status, dicts, substituted } = await fix(pdf);
  expect(dicts).toMatchObject([{ name, form: 'Type1', status: 'fixed', rule: 'liberation', font }]);
  expect([status, substituted]).toEqual(['created', true]);
  const output = join(folder, 'output.pdf');
  expect(difference(output, writeWanted(letters, font, 900))).toBeLessThan(0.1);
  expect((await inspectInMemory(readFileSync(output))).findings).toEqual([]);
  withPdf(output, (mended) => {
    expect(mended.loadPage(0).toStructuredText('').asText().trim().replaceAll(/\s/g, '')).toBe(letters);
  });
});

// Each row writes its text in the bytes of its encoding. UniJIS-UTF16-H takes big-endian pairs, so
// swap16 turns Node's little-endian ones around. The Identity-H row gives character numbers of the
// Korea1 collection: 0022 is A and 043e is 가.
test.each([
  ['KSCms-UHC-H', 'Korea1', hex(iconv.encode('뷁a글', 'cp949')), '뷁a글', 'NotoSansKR-Regular'],
  ['90ms-RKSJ-H', 'Japan1', hex(iconv.encode('印刷ア', 'shift_jis')), '印刷ア', 'NotoSansJP-Regular'],
  ['UniJIS-UTF16-H', 'Japan1', hex(Buffer.from('𠮷a', 'utf16le').swap16()), '𠮷a', 'NotoSansJP-Regular'],
  ['Identity-H', 'Korea1', '<0022043e>', 'A가', 'NotoSansKR-Regular'],
])('fonts of many characters show the same ones: %s', async (encoding, order, text, letters, font) => {
  const { dicts } = await fix(page(`/F ${composite('Shopfont', encoding, order)}`, text));
  expect(dicts).toMatchObject([{ name: 'Shopfont', form: encoding, status: 'fixed', rule: 'noto', font }]);
  expect(difference(join(folder, 'output.pdf'), writeWanted(letters, font, 1000))).toBeLessThan(0.1);
});

test('the fonts of a form have letters for whatever will be typed into it', async () => {
  const pdf = new SmallPdf();
  const widths = `/FirstChar 32/LastChar 255/Widths[${'900 '.repeat(224)}]`;
  const latin = pdf.add(`<</Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding${widths}>>`);
  const korean = pdf.add(composite('Shopfont', 'KSCms-UHC-H', 'Korea1'));
  pdf.root = `/AcroForm<</Fields[]/DR<</Font<</Helv ${latin}/Ko ${korean}>>>>>>`;
  const text = `BT /F 30 Tf 10 20 Td (A) Tj /K 30 Tf ${hex(iconv.encode('글', 'cp949'))} Tj ET`;
  pdf.page({ content: text, resources: `/Font<</F ${latin}/K ${korean}>>`, size: SIZE });
  expect((await fix(pdf)).counts).toMatchObject({ liberation: 1, noto: 1 });

  const typed = join(folder, 'typed.pdf');
  withPdf(join(folder, 'output.pdf'), (mended) => {
    // The page's Korean font is replaced while the form's entry still names Shopfont, though both
    // began as one object.
    expect(mended.findPage(0).get('Resources', 'Font', 'K', 'BaseFont').asName()).toContain('NotoSansKR');
    const fonts = mended.getTrailer().get('Root', 'AcroForm', 'DR', 'Font');
    expect(fonts.get('Ko', 'BaseFont').asName()).toBe('Shopfont');
    // The form's fonts are put on the page to draw letters that weren't on it: Z, q and é, which
    // is octal 351 in WinAnsi.
    mended.findPage(0).get('Resources').put('Font', fonts);
    mended.findPage(0).put('Contents', mended.addStream('BT /Helv 30 Tf 10 20 Td (Zq\\351) Tj ET', {}));
    writeFileSync(typed, mended.saveToBuffer('').asUint8Array());
  });
  expect(difference(typed, writeWanted('Zqé', 'LiberationSans-Regular', 900))).toBeLessThan(0.1);
});

test('vertical text has its own forms of brackets and stops', async () => {
  const font = `/F ${composite('Shopfont', 'UniJIS-UCS2-V', 'Japan1')}`;
  // The page helper has moved to 10, 20 already, so the first sign starts at 30, 45. Vertical
  // writing puts that point half the width, 15, right of the letter's origin and 0.88 × 30 = 26.4
  // above it, which the wanted page takes off.
  const pdf = page(font, '20 25 Td <300c> Tj 30 0 Td <3002>'); // The second column stands beside the first.
  const { dicts } = await fix(pdf);
  expect(dicts).toMatchObject([{ status: 'fixed', font: 'NotoSansJP-Regular' }]);
  // A letter hangs from the middle of its upper edge.
  const wanted = writeWanted('﹁︒', 'NotoSansJP-Regular', 1000, [30 - 15, 45 - 26.4]);
  expect(difference(join(folder, 'output.pdf'), wanted)).toBeLessThan(0.1);
});

test('a font of that name on this computer is taken, unless its maker forbids it', async () => {
  const data = readFileSync(join(fonts_dir, 'LiberationMono-Regular.ttf'));
  const install = (name: string, rights: number) => {
    const text = Buffer.from(name, 'utf16le').swap16();
    // A name table with one record: 6 bytes of header and 12 of record make 18, where the text
    // starts. The eight values fill 16 of them, and the two left at zero are the text's offset.
    const names = Buffer.alloc(18);
    for (const [at, value] of [0, 1, 18, 3, 1, 0x409, 4, text.length].entries()) names.writeUInt16BE(value, 2 * at);
    // Buffer.from copies each table, so changing the rights of one font leaves the shared data as
    // it was.
    const tables = Object.fromEntries(
      Array.from(tablesOf(data, 0), ([table, [start, length]]) => [
        table,
        Buffer.from(data.subarray(start, start + length)),
      ]),
    );
    // Byte 8 of OS/2 holds the embedding rights: 0 allows it, 2 forbids it.
    tables['OS/2']!.writeUInt16BE(rights, 8);
    writeFileSync(join(userFonts, `${name}.ttf`), writeTables({ ...tables, name: Buffer.concat([names, text]) }));
  };
  install('Shop Mono', 0);
  install('가게체', 2);
  // Each cp949 byte becomes # and two hex digits, the escape for bytes in a PDF name.
  const encoded = Buffer.from(iconv.encode('가게체', 'cp949')).toString('hex').replace(/../g, '#$&');
  const font = (name: string) => `<</Subtype/TrueType/BaseFont/${name}/Encoding/WinAnsiEncoding>>`;
  const pdf = page(`/F ${font('ShopMono')}/G ${font(encoded)}`, '(agW) Tj /G 20 Tf (b)');
  const { counts, dicts } = await fix(pdf);
  expect(counts).toMatchObject({ pc: 1, liberation: 1 });
  expect(dicts).toMatchObject([
    { name: 'ShopMono', rule: 'pc', font: 'ShopMono' },
    { name: '가게체', rule: 'liberation', pc_note: 'PC 폰트는 임베드가 금지됨' },
  ]);
});

test.each([
  ['signs that no other font has', '/F<</Subtype/Type1/BaseFont/ZapfDingbats>>', '(ab)', { symbol: true }],
  [
    'codes of which nobody knows the letters',
    `/F ${composite('Shopfont', 'Identity-H', 'Identity')}`,
    '<00240025>',
    { missing: 2 },
  ],
])('a font is left as it is, with the reason: %s', async (_, font, text, facts) => {
  const { status, counts, dicts } = await fix(page(font, text));
  expect([status, counts.unfixed]).toEqual(['none', 1]);
  expect(dicts).toMatchObject([{ status: 'failed', reason: expect.stringMatching(/[가-힣]/), ...facts }]);
  // With nothing fixed, no output may be written.
  expect(readdirSync(folder)).not.toContain('output.pdf');
});

// Without a map, codes 1 to 3 mean the glyphs in their order, 200, 400 and 600 high; the map 0, 3,
// 2, 1 turns that round. The middle glyph is the same whether chosen by place or by number, which
// leaves two affected.
test.each([
  ['as its glyphs stand', [3, 2, 1], undefined, [200, 400, 600], 'A'],
  ['by a list of their places', [1, 2, 3], [0, 3, 2, 1], [600, 400, 200], 'B'],
])(
  'a wrongly declared font shows in every reader what only some have shown: %s',
  async (_, numbers, places, heights, method) => {
    const pdf = new SmallPdf();
    const program = pdf.stream('/Subtype/OpenType', openTypeFont(numbers));
    // The map has two bytes for each code, high byte first, beginning with code 0.
    const list = places && `/CIDToGIDMap ${pdf.stream('', Buffer.from(places.flatMap((place) => [0, place])))}`;
    const child = `<</Subtype/CIDFontType2/BaseFont/Shopfont/CIDSystemInfo${IDENTITY}${list ?? ''}/DW 600/FontDescriptor<</Flags 4/FontName/Shopfont/FontFile3 ${program}>>>>`;
    const font = `<</Subtype/Type0/BaseFont/Shopfont/Encoding/Identity-H/DescendantFonts[${child}]>>`;
    pdf.page({ content: 'BT /F 30 Tf 10 20 Td <000100020003> Tj ET', resources: `/Font<</F ${font}>>`, size: SIZE });
    const { status, dicts } = await fix(pdf);
    expect(status).toBe('created');
    expect(dicts).toMatchObject([{ rule: 'type_fix', status: 'fixed', method, affected: 2 }]);
    // The wanted page draws plain bars: DW 600 at 30 points is a step of 18, so they stand at 10,
    // 28 and 46, and 600 units of height become 18 points.
    const bars = heights.map((height, at) => `${10 + 18 * at} 20 12 ${0.03 * height} re`);
    writeFileSync(
      join(folder, 'wanted.pdf'),
      new SmallPdf().page({ content: `${bars.join(' ')} f`, size: SIZE }).bytes(),
    );
    expect(difference(join(folder, 'output.pdf'), join(folder, 'wanted.pdf'))).toBeLessThan(0.1);
  },
);
