import { expect, test } from 'vitest';
import { buildInspectPayload } from './inspectPayload.ts';
import { mergeSendReasons, resendReasonFor, type SendReason } from './sendReasons.ts';

const sender = { qkId: 'a'.repeat(32), qkVersion: '1.2.0', qkBuild: null, intakeRoot: '/shop/in', resendReason: null };
const folder = '/shop/in/2026/03/05/Business card/박지우 (010-2345-6789)';

const record = {
  inspected_at: '2026-03-05T01:02:03.000Z',
  source: { channel: 'order', content_code: 'c1', submit_id: 's1', product_label: 'Business card' },
  local: {
    file_path: `${folder}/박지우_6789_mixed.pdf`,
    file_name: '박지우_6789_mixed.pdf',
    folder,
    final_output: null,
  },
  result: {
    ok: true,
    verdict: 'caution',
    info: { pages: 12, elapsed_ms: 40, engine: { moxtrel_tool: '1.2.0', secret: '/shop' } },
    findings: [
      { code: 'mixed_page_sizes', level: 'caution', kinds: 2, top: [[210, 297, 7, 1, 1], 'x'] },
      {
        code: 'fonts_not_embedded',
        level: 'caution',
        fonts: [
          { name: 'ABCDEF+Batang', forms: ['Type0'], identity: true, examples: ['박지우'] },
          { name: '박지우체' },
        ],
      },
      { code: 'open_failed', level: 'danger', engine: 'pdfium', error: `cannot open ${folder}` },
      { code: 'content_tail_cut', level: 'caution', pages: Array.from({ length: 250 }, (_, page) => page) },
      { code: 'Not a code' },
    ],
    fonts: [{ embedded: false, identity: true, to_unicode: false }],
  },
  structurefix: {
    status: 'created',
    actions: [
      { fix: 'permissions', kind: 'permissions_removed', count: 1 },
      { fix: 'illustrator_strip', kind: 'ai_private_removed', count: 1, bytes: 900, path: folder },
    ],
  },
  spot2cmyk: {
    status: 'created',
    converted: [{ name: '박지우 Red', cmyk: [0, 1, 1, 0], uses: 2 }],
    excluded: ['White'],
  },
  final: { applied: ['structfix'], exists: false },
  print_copy: 'ok',
  ai_pdf_sibling: { pdf: '박지우.pdf' },
  server: { sent_at: null },
};

test('the web service learns numbers and codes, and nothing of the customer', () => {
  const { payload, dropped } = buildInspectPayload(record, sender);

  expect(JSON.stringify(payload)).not.toMatch(/박지우|6789|shop/);
  expect(dropped).toEqual(['$.result.findings[1].fonts[1].name', '$.spot2cmyk.converted[0].name']);
  expect(payload).toMatchObject({
    ...{
      v: 1,
      qk_id: sender.qkId,
      content_code: 'c1',
      submit_id: 's1',
      channel: 'order',
      product_label: 'Business card',
    },
    ...{ perm_removed: true, ai_private_removed: 900, print_copy: 'ok', ai_pdf_sibling: true },
    result: { level: 'caution', page_count: 12, fonts: { total: 1, not_embedded: 1, identity: 1, no_to_unicode: 1 } },
  });
  expect((payload['result'] as { findings: unknown }).findings).toEqual([
    { code: 'mixed_page_sizes', level: 'caution', kinds: 2, top: [[210, 297, 7, 1]] },
    { code: 'fonts_not_embedded', level: 'caution', fonts: [{ name: 'Batang', forms: ['Type0'], identity: true }, {}] },
    { code: 'open_failed', level: 'danger', engine: 'pdfium' },
    {
      ...{ code: 'content_tail_cut', level: 'caution', pages_truncated: true, pages_total: 249 },
      pages: Array.from({ length: 200 }, (_, index) => index + 1),
    },
  ]);
});

test.each(['Kim Lee Red', '박지우 금박'.normalize('NFD'), '010.2345.6789', '+82 10-2345-6789', '/home/shop/logo'])(
  'a spot colour called "%s" stays without its name',
  (name) => {
    const local = { folder: `/shop/in/박지우-6789/Kim Lee (010-2345-6789)` };
    const { payload } = buildInspectPayload({ local, spot2cmyk: { converted: [{ name, uses: 2 }] } }, sender);
    expect(payload['spot2cmyk']).toMatchObject({ converted: [{ cmyk: null, uses: 2, process_only: false }] });
    expect(JSON.stringify(payload)).not.toContain('name');
  },
);

test('a summary that is too long loses its lists of fonts first', () => {
  const dicts = Array.from({ length: 60 }, (_, n) => ({
    name: `Font ${n} ${'x'.repeat(90)}`,
    font: 'y'.repeat(99),
    status: 'fixed',
  }));
  const findings = Array.from({ length: 40 }, () => ({
    code: 'fonts_not_embedded',
    fonts: dicts.slice(0, 20).map(({ name }) => ({ name })),
    pages: [1, 2],
  }));
  const long = { ...record, fontfix: { status: 'created', dicts }, result: { ...record.result, findings } };
  const { payload } = buildInspectPayload(long, sender);

  expect(payload).toMatchObject({ shrunk: true, fontfix: { dicts: 60 } });
  expect(payload['fontfix']).not.toHaveProperty('fonts');
  expect((payload['result'] as { findings: object[] }).findings[0]).toMatchObject({ fonts_count: 20, pages: [1, 2] });
});

test('a record that makes no sense is told of as a failed inspection', () => {
  const { payload } = buildInspectPayload({ result: { error: 'C:\\Users\\shop' }, timing: 3 }, sender);
  expect(payload).toMatchObject({
    result: { ok: false, level: 'failed', error_code: 'error', findings: [] },
    timing: null,
  });
});

test.each<[SendReason[], SendReason]>([
  [['outline', 'live', 'print_copy'], 'live'],
  [['outline', 'resend', 'print_copy'], 'print_copy'],
  [['resend', 'resend'], 'resend'],
])('%j are sent as %s', (reasons, merged) => {
  expect(mergeSendReasons(reasons)).toBe(merged);
});

test('only what the web service has already is sent again with a reason', () => {
  expect(resendReasonFor('outline', { sent_at: null })).toBeNull();
  expect(resendReasonFor('outline', { sent_at: 'x' })).toBe('outline');
  expect(resendReasonFor('resend', { sent_at: 'x', resend_pending: 'print_copy' })).toBe('print_copy');
  expect(resendReasonFor('live', { sent_at: 'x' })).toBeNull();
});
