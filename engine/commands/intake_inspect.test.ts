/*
 * Checks what an inspection finds in sound and broken files, by running the built engine as a
 * process of its own. Each test writes its file, if it has one, into a shared temporary folder,
 * and inspect passes the path on and collects the messages that have an ok field; the last is the
 * answer, the ones before are partial. An exit code other than zero would reject, so even a
 * missing or broken file must be answered with findings.
 */
import { execFile } from 'node:child_process';
import { closeSync, cpSync, mkdtempSync, openSync, rmSync, writeFileSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { deflateSync } from 'node:zlib';
import { afterAll, expect, test } from 'vitest';
import { type EngineMessage, readReply } from '../../app/shared/engineCommands.ts';
import type { Inspection } from '../../app/shared/intake/inspectCommand.ts';
import { SmallPdf } from '../testing/SmallPdf.ts';

const engine = resolve(import.meta.dirname, '../../dist/resources/python/engine.js');
const folder = mkdtempSync(join(tmpdir(), 'intake-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/** All results of a run of the built engine, the last one as the answer. */
async function inspect(file: string, program = engine): Promise<{ answer: Inspection; results: EngineMessage[] }> {
  const payload = { type: 'intake_inspect', input: join(folder, file), deadline_s: 60, deep_check_s: 5 };
  const run = promisify(execFile)(process.execPath, [program, 'convert', '--json', JSON.stringify(payload)]);
  const messages = (await run).stdout.split('\n').map(readReply);
  const results = messages.filter((message) => message?.ok !== undefined) as EngineMessage[];
  return { answer: results.at(-1) as unknown as Inspection, results };
}

/**
 * Latin-1 writes a string's characters up to 0xff as single bytes, which the picture's head needs.
 */
const write = (name: string, content: Uint8Array | string) => writeFileSync(join(folder, name), content, 'latin1');

test('an inspection tells on the way what it knows already', async () => {
  const pdf = new SmallPdf().page().page();
  write('whole.pdf', pdf.bytes());
  const { answer, results } = await inspect('whole.pdf');
  // The final result carries neither partial nor stage, which tells it from the two before it.
  expect(results.map(({ partial, stage }) => [partial, stage])).toEqual([
    [true, 'pages'],
    [true, 'before_deep'],
    [undefined, undefined],
  ]);
  expect(answer).toMatchObject({
    verdict: 'ok',
    findings: [],
    info: { pages: 2, pdfium_pages: 2, file_size: pdf.bytes().length, engine: { pdfium: expect.any(String) } },
    structure: { deep_check: 'done' },
  });
});

const NOTICE =
  'This is an Adobe Illustrator File that was saved without PDF Content. To place or open this file in other applications, save it again';

/**
 * Both kinds show the notice on the page. Only the native one has Illustrator's private data in
 * PieceInfo, and this is what turns a suspicion into a certain finding. The 700 bytes come back as
 * private_bytes.
 */
function illustratorFile(isNative: boolean): Buffer {
  const pdf = new SmallPdf();
  const header = '%%Creator: Adobe Illustrator(R) 24.0\r%%AI8_CreatorVersion: 28.7.7\r';
  const data = `/AIMetaData ${pdf.stream('', header)}/AIPrivateData1 ${pdf.rawStream('', Buffer.alloc(700))}`;
  const more = isNative ? `/PieceInfo<</Illustrator<</Private<<${data}>>>>>>` : '';
  const resources = '/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>';
  return pdf.page({ content: `BT /F 5 Tf 9 300 Td (${NOTICE}) Tj ET`, resources, more }).bytes();
}

// toMatchObject wants arrays of equal length, so each list is complete and in order, while a
// finding may hold more fields than are named. bytes(3) promises three pages where one was added.
test.each<[string, Uint8Array | string, object[]]>([
  ['empty', '', [{ code: 'not_pdf', zero_filled: true, size: 0 }]],
  ['zeros', Buffer.alloc(3_000_000), [{ code: 'not_pdf', zero_filled: true }]],
  ['a picture', '\xff\xd8\xff\xe0 JFIF', [{ code: 'not_pdf', zero_filled: false }]],
  ['a head without a body', '%PDF-1.4\nnothing', [{ code: 'open_failed', engine: 'mupdf' }]],
  ['no pages', new SmallPdf().bytes(), [{ code: 'open_failed' }]],
  [
    'more pages promised than there are',
    new SmallPdf().page().bytes(3),
    [{ code: 'page_count_mismatch', qpdf: 1, pdfium: 3 }],
  ],
  [
    'an old Illustrator file',
    '%!PS-Adobe-3.0 \r%%Creator: Adobe Illustrator(R) 8.0\r',
    [{ code: 'ai_legacy_format', creator_version: '8.0' }],
  ],
  [
    'an Illustrator file without its content',
    illustratorFile(true),
    [
      { code: 'fonts_not_embedded' },
      { code: 'ai_no_pdf_content', level: 'danger' },
      { code: 'illustrator_native', format_version: '24.0', creator_version: '28.7.7', private_bytes: 700 },
    ],
  ],
  ['the notice alone', illustratorFile(false), [{ code: 'fonts_not_embedded' }, { code: 'ai_no_pdf_content_suspect' }]],
])('a file that is not as it should be is a finding: %s', async (name, content, expected) => {
  write(`${name}.pdf`, content);
  expect((await inspect(`${name}.pdf`)).answer.findings).toMatchObject(expected);
});

test('the pages are counted twice wherever the application is installed, or the count is told to be unchecked', async () => {
  // The path has Hangul, kana, spaces, #, %, & and a quote, which break a file address that isn't
  // encoded with care.
  const installed = join(folder, "홍길동 ユーザー #1 50% & Co's");
  // The model and its runtime aren't needed to count pages, so the copy leaves them out.
  cpSync(dirname(engine), installed, { recursive: true, filter: (file) => !/background\.onnx$|ort-wasm/.test(file) });
  write('promise.pdf', new SmallPdf().page().bytes(3));
  const check = async () => (await inspect('promise.pdf', join(installed, 'engine.js'))).answer;
  expect(await check()).toMatchObject({ verdict: 'danger', findings: [{ code: 'page_count_mismatch' }] });

  // Without the second reader the wrong count can't be seen: the same file drops from danger to
  // caution, and the phase that wasn't done is named.
  rmSync(join(installed, 'pdfium.wasm'));
  const findings = [{ code: 'inspect_incomplete', level: 'caution', phases: ['page_count'] }];
  expect(await check()).toMatchObject({ verdict: 'caution', findings });
});

test('a file that is gone is told so', async () => {
  const { answer } = await inspect('gone.pdf');
  expect(answer).toMatchObject({ verdict: 'danger', findings: [{ code: 'open_failed', error: '파일 없음' }] });
});

test('what is too much for the readers is no fault of the file', async () => {
  // Packed twice, 300 million spaces become a small stream that grows to its full size only when a
  // reader unpacks it.
  const blanks = deflateSync(deflateSync(Buffer.alloc(300_000_000, ' ')));
  const pdf = new SmallPdf();
  pdf.page().page({ content: pdf.rawStream('/Filter[/FlateDecode/FlateDecode]', blanks) });
  write('endless.pdf', pdf.bytes());
  const { answer } = await inspect('endless.pdf');
  // The number of pages doesn't depend on their content, so it's still given.
  expect(answer.info.pages).toBe(2);
  expect(answer.findings).toEqual([{ code: 'inspect_incomplete', level: 'caution', phases: ['content_streams'] }]);
});

test('a file of three gigabytes is still measured', async () => {
  const small = new SmallPdf()
    .page()
    .page({ size: [595, 842] })
    .bytes()
    .toString('latin1');
  // The objects stay where they are, so their offsets in the table hold; the table and what
  // follows it move behind the hole. 3 × 1024³ is 3,221,225,472, more than a signed 32-bit number
  // can hold.
  const tableStart = small.indexOf('xref\n');
  const file = openSync(join(folder, 'large.pdf'), 'w');
  writeSync(file, small.slice(0, tableStart), 0, 'latin1');
  // Between them is a hole, which takes no place on the disk.
  const end = 3 * 1024 ** 3;
  // The replacement makes startxref name the table's new place, without which a reader would look
  // into the hole.
  writeSync(file, small.slice(tableStart).replace(String(tableStart), String(end)), end, 'latin1');
  closeSync(file);
  const { answer } = await inspect('large.pdf');
  expect(answer).toMatchObject({
    verdict: 'caution',
    info: { pdfium_pages: 2, file_size: expect.any(Number) },
    page_sizes: { kinds: 2 },
    findings: [{ code: 'mixed_page_sizes' }, { code: 'inspect_incomplete' }],
  });
});
