import { expect, test } from 'vitest';
import type { OrderIdentity } from '../../../shared/intake/receivedFile.ts';
import { archiveMemberName } from './archiveMemberName.ts';
import { type ArchiveFacts, aggregateArchiveRecord, type MemberRecord } from './archiveRecord.ts';
import { type ArchiveReport, archiveReportBlock } from './archiveReport.ts';

const identity = (nameOrder: 'prefix' | 'suffix') =>
  ({ fileTag: 'Kim_5678', who: 'Kim-5678', nameOrder }) as OrderIdentity;

test.each([
  // entry, customer's tag, name
  ['orders/명함.pdf'.normalize('NFD'), null, 'orders_명함.pdf'],
  ['CON.pdf', null, '_CON.pdf'],
  ['lpt1', null, '_lpt1'],
  ['../..', null, '.._'],
  [' . ', null, 'unnamed'],
  ['a.pdf', 'prefix', 'Kim_5678_a.pdf'],
  ['a.pdf', 'suffix', 'a_Kim_5678.pdf'],
] as const)('%j is unpacked (%s) as %j', (entry, order, name) => {
  expect(archiveMemberName(entry, order && identity(order), '/intake')).toBe(name);
});

test('a long name is shortened in its middle, and no character is cut in two', () => {
  const long = `${'a'.repeat(25)}${'😀'.repeat(20)}${'b'.repeat(30)}.pdf`;
  const name = archiveMemberName(long, null, `/${'f'.repeat(109)}`);
  expect(name.length).toBeLessThanOrEqual(200 - 111 - 14);
  expect(name).toMatch(/^a{25}(😀)+…(😀)+b{30}\.pdf$/u);

  const deep = `/${'f'.repeat(190)}`;
  expect(archiveMemberName(long, identity('prefix'), deep)).toBe('Kim_5678_aaaaaa…bbbbb.pdf');
  expect(archiveMemberName(long, identity('suffix'), deep)).toBe('aaaaaa…bbbbb_Kim_5678.pdf');
});

const facts: ArchiveFacts = {
  at: new Date(0),
  source: { channel: 'order', content_code: 'c1', submit_id: 's1', product_label: '' },
  local: {},
  zipSize: 1000,
  archive: { pdf: 3, other: 0, skipped: 0, nested: 0, code: null },
};

const member = (verdict: string, codes: readonly string[], more: Partial<MemberRecord> = {}): MemberRecord => ({
  result: {
    ok: true,
    verdict,
    findings: codes.map((code) => ({ code, level: verdict, pages: [1], images: [{ obj: '1 0', pages: [1] }] })),
    info: { pages: 2, elapsed_ms: 10 },
  },
  ...more,
});

test('the record of an archive takes after the worst of its files', () => {
  const record = aggregateArchiveRecord(facts, [
    member('note', ['spot_colors', 'hidden_text'], { print_copy: 'ok', fontfix: { status: 'created', files: 1 } }),
    member('danger', ['image_missing'], { print_copy: 'skipped_danger', final: { applied: ['fontfix'] } }),
    null, // It could not be read.
    member('danger', ['encrypted'], { fontfix: { status: 'partial' }, ai_pdf_sibling: { pdf: 'customer.pdf' } }),
  ]);
  expect(record.result).toEqual({
    ok: true,
    verdict: 'danger',
    findings: [
      { code: 'image_missing', level: 'danger', images: [{ obj: '1 0' }] },
      { code: 'spot_colors', level: 'note' },
      { code: 'hidden_text', level: 'note' },
      { code: 'encrypted', level: 'danger' },
    ],
    info: { pages: 6, pdfium_pages: 0, file_size: 1000, elapsed_ms: 30 },
  });
  expect(record).toMatchObject({
    fontfix: { status: 'partial' },
    spot2cmyk: null,
    final: { applied: ['fontfix'] },
    print_copy: 'skipped_danger',
    ai_pdf_sibling: { count: 1 },
    archive: { code: null, status: 'done' },
  });
});

test('what is said of the archive itself comes first, and can only make it worse', () => {
  const judge = (archive: Partial<ArchiveFacts['archive']>, ...members: MemberRecord[]) => {
    const { result, archive: counts } = aggregateArchiveRecord(
      { ...facts, archive: { ...facts.archive, ...archive } },
      members,
    );
    return [result.verdict, result.findings.map(({ code, level }) => `${code} ${level}`), counts.status];
  };
  const nested = 'archive_nested caution';
  expect(judge({ code: 'archive_no_pdf' })).toEqual(['note', ['archive_no_pdf info'], 'done']);
  expect(judge({ code: 'archive_no_pdf', nested: 1 })).toEqual(['caution', ['archive_no_pdf info', nested], 'done']);
  expect(judge({ nested: 2 }, member('danger', ['x']))).toEqual(['danger', [nested, 'x danger'], 'done']);
  expect(judge({ code: 'archive_no_space' })).toEqual(['caution', ['archive_no_space caution'], 'failed']);
});

test.each<[string, Partial<ArchiveReport>, string[]]>([
  [
    'files of every kind',
    { pdf: 2, other: 1, skippedBy: { macosx: 3, appledouble: 2, symlink: 0 }, nested: ['a', 'b', 'c', 'd'] },
    [
      '[주의] order.zip',
      '  - order.zip → PDF 2개(검사), 그 밖 1개, 건너뜀 5개(__MACOSX·._ 파일)',
      '  - 압축 안에 압축 파일 있음(a, b, c …) — 직접 확인',
    ],
  ],
  [
    'no PDF, with inspection off',
    { code: 'archive_no_pdf', other: 4, inspected: false },
    ['[참고] order.zip', '  - order.zip → PDF 0개(검사 안 함), 그 밖 4개, 건너뜀 0개'],
  ],
  [
    'more than the disk can hold',
    { code: 'archive_no_space', totalSize: 50 * 1024 ** 3 },
    ['[주의] order.zip', '  - QK가 풀지 못함(디스크 공간 부족) — 직접 풀어 주세요 (풀린 크기 50.0GB)'],
  ],
  [
    'what was unpacked before',
    { already: true, code: null },
    ['[참고] order.zip', '  - 같은 압축 파일을 이미 풀었음 — 다시 풀지 않음'],
  ],
])('the report of an archive with %s', (_, archive, lines) => {
  const sound = {
    code: null,
    pdf: 0,
    other: 0,
    skippedBy: {},
    nested: [],
    inspected: true,
    already: false,
    totalSize: 0,
  };
  expect(archiveReportBlock('order.zip', { ...sound, ...archive }).lines).toEqual(lines);
});
