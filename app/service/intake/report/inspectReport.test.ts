/*
 * Checks the report's wording from findings to finished text, using exact strings. The table of
 * cases feeds made-up findings and fix results to inspectBlock and compares the item lines and the
 * detail lines separately. The second test assembles several blocks into a folder report and
 * checks order, opening sentences and line endings, then alters the same blocks to try the
 * neighbouring rules. Its later assertions therefore depend on the changes made before them.
 */
import { expect, test } from 'vitest';
import type { StructureStage } from '../../../shared/intake/fixStages.ts';
import type { GoodInspection, IntakeFinding } from '../../../shared/intake/inspection.ts';
import { type FileStory, type InspectReportBlock, inspectBlock } from './fileBlock.ts';
import { isQkInspectReport, renderInspectReport, reportNeeded } from './inspectReport.ts';

/**
 * Supplies a successful inspection of 12 pages, the source of the "12페이지" lines expected below.
 * The verdict defaults to caution, and rest is spread last so that a test can override it. The
 * empty engine is cast because its type wants fields that these tests don't set.
 */
function inspected(findings: IntakeFinding[], rest: Partial<GoodInspection> = {}): GoodInspection {
  const info = {
    pages: 12,
    file_size: 1,
    elapsed_ms: 1,
    phases_ms: {},
    engine: {} as GoodInspection['info']['engine'],
  };
  return { ok: true, verdict: 'caution', findings, info, ...rest };
}

/**
 * One fixed copy with the structure stage applied. The case about mended fonts spreads it and
 * replaces applied, since the stages listed there decide what the report may claim as being in the
 * copy.
 */
const final = { name: 'a_보정.pdf', path: '/a_보정.pdf', applied: ['structfix' as const], exists: false };
/**
 * Wraps actions in a created stage, the shape from which the report learns what was mended. The
 * type allows actions to be absent, hence the fallback to an empty list.
 */
const didStructure = (actions: StructureStage['actions']): StructureStage => ({
  status: 'created',
  actions: actions ?? [],
});

/**
 * Deliberately incomplete: three images are counted but only two described, and page 9 belongs to
 * none of them. The case expects " …" after the two, and page 9 grouped with page 5 under general
 * damage. The readonly arrays from as const are copied in the case, where mutable ones are wanted.
 */
const images = {
  images: [
    { obj: '7 0', filter: 'DCTDecode', grade: 'partial', missing_pct: 3.6, pages: [2], use: 'drawn' },
    { obj: '9 0', filter: 'CCITTFaxDecode', grade: 'unknown', pages: [5], use: 'unknown' },
  ],
  count: 3,
  pages: [2, 5, 9],
} as const;

// Each row holds a title, findings, the rest of the file's story, then the expected items and
// details. Rows whose findings raise an item expect no page-count line. Shortening is tested by
// contrast: of eight missing fonts the item names six and adds "외 2종", while the detail names all
// eight; a missing share of 3.6% is rounded to 4% in the item and kept exact in the detail. In the
// row about mended fonts, two equal dictionaries collapse into one line with "×2", and the failed
// one comes first.
test.each<[string, IntakeFinding[], Partial<FileStory>, items: string[], detail: string[]]>([
  ['a clean file', [], {}, ['12페이지'], []],
  [
    'pages that are damaged',
    [
      {
        code: 'page_load_failed',
        level: 'danger',
        pages: [3, 4, 5, 9],
        cause: 'content',
        content_pages: [9],
        damage: ['checksum'],
      },
    ],
    {},
    ['페이지 4개 손상(3–5, 9) — 쪽 내용 데이터가 깨져 일부만 나오거나 빈 쪽으로 나옴. 고객에게 다시 요청하세요'],
    ['쪽 내용 데이터(압축) 손상 1쪽: p9 — 데이터가 바뀜(체크섬 불일치)'],
  ],
  [
    'pictures of which a part is missing, and others',
    [
      {
        code: 'image_damage',
        level: 'caution',
        ...structuredClone(images),
        images: [...images.images] as never,
        pages: [...images.pages],
      },
    ],
    {},
    [
      '이미지 일부 손상(p2, 아래 4%까지 비었을 수 있음) — 그 부분이 회색이나 빈칸으로 인쇄될 수 있습니다. 확인하세요',
      '이미지 손상(p5, 9) — 해당 이미지가 깨져 나올 수 있음, 확인 필요',
    ],
    ['이미지 손상 3개: p2(객체 7 0, JPEG, 아래 3.6%), p5(객체 9 0, CCITT, 등급 모름, 그리는지 확인 못 함) …'],
  ],
  [
    'fonts: eight are missing, two are of another type than they say',
    [
      {
        code: 'fonts_not_embedded',
        level: 'caution',
        fonts: [...'abcdefgh'].map((name) => ({
          name,
          forms: name === 'a' ? ['Type0', 'Identity-H'] : ['TrueType'],
          identity: false,
        })),
      },
      {
        code: 'font_type_mismatch',
        level: 'caution',
        fonts: [
          { name: 'X', affected: 3, examples: ['가', '나'], hidden_only: false },
          { name: 'Y', affected: 0, examples: [], hidden_only: true },
        ],
      },
    ],
    {},
    [
      '폰트 미포함 8종: a(Type0·Identity-H), b, c, d, e, f … 외 2종',
      '폰트 형식 오류: X — Acrobat·RIP 에서 다른 글자로 표시·인쇄될 수 있음(가 나 등 3자). Acrobat 아웃라인 금지',
      '폰트 형식 불일치 1개 더(현재 글자 영향 없음) (숨은 텍스트 전용)',
    ],
    ['미포함 폰트 8종: a(Type0·Identity-H), b, c, d, e, f, g, h', '폰트 형식 불일치 2개: X(영향 3: 가 나), Y(영향 0)'],
  ],
  [
    'restrictions that the fixed copy is free of',
    [{ code: 'encrypted', level: 'caution', kind: 'permissions' }],
    { final, struct: didStructure([{ fix: 'permissions', kind: 'permissions_removed', count: 1 }]) },
    [
      '인쇄·편집 제한(암호 없이 열림) — 제한을 푼 보정본을 만들었습니다',
      '보정본: a_보정.pdf (구조 보정)',
      '구조 보정: 편집·인쇄 제한 해제',
    ],
    [],
  ],
  [
    'letters that were drawings of their own, in a form that several pages share',
    [
      { code: 'type3_shared_form', level: 'info', fonts: 1, pages: [1, 2] },
      {
        ...{ code: 'type3_fonts', level: 'caution', dicts: 1, count: 1, glyphs: 6, fonts: ['T'] },
        ...{ pages: [1, 2], page_count: 2 },
      },
    ],
    {
      final,
      struct: didStructure([
        { fix: 'type3_outline', kind: 'type3_outlined', count: 1, glyphs: 12, shapes: 6, forms: 1, pages: [1, 2] },
      ]),
    },
    [
      '보정본: a_보정.pdf (구조 보정)',
      '구조 보정: Type3 글꼴 1개(글자 12개)를 선 그림으로 바꿈 — 글자 모양 그대로, 글자 검색은 안 됨',
    ],
    [
      'Type3 글꼴 사전 1개·글리프 6개(이름 1개: T) — p1–2',
      'Type3 선 그림: 2쪽(p1–2), 글자 모양 6개, Form 1개 안 포함',
      '[진단] Form 안에서 여러 쪽이 함께 쓰는 Type3 폰트 1개(p1–2) — 선 그림으로 바꿈',
    ],
  ],
  [
    'hidden layers that could not be removed',
    [
      {
        code: 'hidden_layer_content',
        level: 'caution',
        count: 2,
        layers: ['초안'],
        uses: 4,
        pages: [1, 2],
        complex: false,
      },
    ],
    { struct: { status: 'none', hidden_layer_failed: { code: 'render_mismatch', pages: [2] } } },
    [
      '숨긴 레이어에 내용이 있음(레이어 2개, 쪽 p1–2) — 지우지 않음(지운 뒤 인쇄 그림이 달라짐). 출력 장비에 따라 인쇄될 수 있습니다',
      '구조 보정: 숨긴 레이어 지우기는 넣지 않음(지운 뒤 인쇄 그림이 달라짐) — 원본 내용 그대로',
    ],
    ['숨긴 레이어(초안 …) — 쓰는 곳 4, p1–2', '숨긴 레이어 지우기 확인에서 인쇄 그림이 다른 쪽: p2 — 넣지 않음'],
  ],
  [
    'an Illustrator file that came with a PDF of the same name',
    [
      {
        code: 'illustrator_native',
        level: 'info',
        present: true,
        format_version: '24.0',
        creator_version: '28.7.7',
        private_bytes: 9,
      },
    ],
    { aiSibling: { orig: '명함.pdf' }, printCopy: { status: 'skipped_ai_pdf_sibling' } },
    ['12페이지', '같은 이름의 PDF가 있어 일러 파일은 인쇄용으로 보내지 않음'],
    ['일러 파일(형식 CC(2020 이후), 저장 프로그램 28.7.7)', '같은 이름의 PDF(올린 이름): 명함.pdf'],
  ],
  [
    'the order’s paper, as a caution and the mixed sizes as a note',
    [
      {
        code: 'order_paper_mismatch',
        level: 'caution',
        ...{ paper_name: '8절지', paper_w: 270, paper_h: 390, sides: null, file_w: 210, file_h: 297, file_size: 'A4' },
        ...{ scale_pct: 128, ratio_differs: false, partial: true, pages: [2, 3], diff_pages: 2, total_pages: 9 },
      },
      {
        code: 'mixed_page_sizes',
        level: 'info',
        lowered: true,
        kinds: 2,
        top: [
          [210, 297, 7],
          [297, 420, 2],
        ],
      },
    ],
    {},
    ['주문 용지 8절(270×390)과 파일 쪽 크기 A4(210×297)가 다릅니다 — 맞추려면 약 128% 확대 (다른 쪽: p2–3)'],
    ['참고: 판형 2종: 210×297mm 7p, 297×420mm 2p'],
  ],
  [
    'fonts that were mended, with the colours of drawn letters',
    [],
    {
      final: { ...final, applied: ['fontfix', 'spot2cmyk'] },
      fontfix: {
        status: 'partial',
        counts: { pc: 2, liberation: 0, noto: 1, type_fix: 0, unfixed: 1 },
        substituted: true,
        dicts: [
          { name: 'B', form: 'TrueType', status: 'fixed', rule: 'pc', font: 'Batang' },
          { name: 'B', form: 'TrueType', status: 'fixed', rule: 'pc', font: 'Batang' },
          { name: 'A', form: 'Type1', status: 'failed', reason: '글자 없음', missing: 2, examples: ['힣'] },
        ],
      },
      spot: {
        status: 'created',
        spot_on: false,
        type3_rgb: {
          status: 'applied',
          found: 5,
          fixed: 5,
          unfixed: 0,
          pages: [1],
          colors: [],
          method: 'approx',
          profile_issue: 'missing',
          profile_selected: 'Coated',
        },
      },
    },
    [
      '12페이지',
      '보정본: a_보정.pdf (폰트 보정 · Type3 글자 색 변환)',
      '폰트 보정: PC 폰트 임베드 2, Noto 대체 1',
      '    일부 폰트 보정 불가 1개: A(Type1) — 보정본에도 미포함으로 남음(상세 참고)',
      '    [대체] 모양이 원본과 다를 수 있음 — 확인 필요',
      'Type3 글자 색 변환: RGB → CMYK 5곳 (ICC 없음 — 근사 변환, 선택한 출력 프로파일 파일이 없음: Coated)',
    ],
    [
      '폰트 보정 처리(폰트 사전별):',
      '  - A · Type1 → 보정 불가: 글자 없음 2개(힣)',
      '  - B · TrueType ×2 → PC 폰트 임베드(Batang)',
    ],
  ],
])('%s', (_, findings, story, items, detail) => {
  // The Illustrator case needs a name ending in .ai, because the wording is chosen by extension;
  // its sibling entry is what marks that row.
  const name = story.aiSibling ? '명함.ai' : 'a.pdf';
  const block = inspectBlock(name, inspected(findings), story);

  // Lines already indented by four spaces continue the item above and are compared as they are;
  // the others get the list dash. The heading is the same for all rows because the verdict stays
  // at caution, even for the clean file.
  expect(block.lines).toEqual([
    `[주의] ${name}`,
    ...items.map((item) => (item.startsWith('    ') ? item : `  - ${item}`)),
  ]);
  // A block without details must have an empty list, not a lone heading. Otherwise the folder
  // report would show a detail entry with nothing under it.
  expect(block.detail).toEqual(detail.length ? [`■ ${name}`, ...detail.map((line) => `  ${line}`)] : []);
});

// The blocks are entered in the order b, 가, a, c and expected as c, a, b, 가. Danger comes before
// caution and caution before note, and the two cautions are in order of name rather than of
// insertion.
test('a folder’s report: the gravest file first, under a sentence that is true of all originals', () => {
  // The literal types from as const are needed for the mode and action fields. The shared 7 days
  // are what let a single opening sentence speak for the whole folder.
  const stashed = { mode: 'discard', action: 'stash', ok: true, keepUntil: '2026-03-05', days: 7 } as const;
  const blocks: Record<string, InspectReportBlock> = {
    'b.pdf': inspectBlock('b.pdf', inspected([]), { placement: stashed }),
    '가.zip': { level: 'note', lines: ['[참고] 가.zip'], detail: [], originals: { ...stashed, zip: true } },
    'a.pdf': inspectBlock('a.pdf', { ok: false }),
    'c.pdf': inspectBlock(
      'c.pdf',
      inspected([{ code: 'orphan_pages', level: 'info', orphans: 2 }], { verdict: 'danger' }),
    ),
  };
  // Fills in only the blocks that have no originals yet, so the archive keeps its zip mark. Each
  // gets a copy of its own, which keeps a later change to one from reaching the others.
  for (const block of Object.values(blocks)) block.originals ??= { ...stashed };
  // Added after the block was built, so its line is expected below the one about the stashed
  // original.
  blocks['b.pdf']!.outline = ['아웃라인 사본: 12/12쪽'];
  // Months count from 0 in this constructor, so 2 is March. The time is local, and 9:05 must come
  // out padded as "09:05".
  const text = renderInspectReport(blocks, new Date(2026, 2, 1, 9, 5), {
    notes: ['도비라 판형: 210×297mm (최다 12쪽)'],
    reaccept: { requested_at: '' },
  });

  // Splitting at CRLF proves the line endings, and the last empty entry proves that the text ends
  // with one. The byte order mark stands before the re-acceptance sentence, which pushes the
  // report's own heading to the second line. Only c.pdf has details, so it alone appears under the
  // divider.
  expect(text.split('\r\n')).toEqual([
    '\uFEFF주문 확인 요청 뒤 다시 받은 파일입니다. 이전 파일은 상위 폴더에 있습니다.',
    'QK PDF 검사 결과 — 보정본이 생긴 파일과 압축 파일의 원본은 최대 7일 보관(디스크가 부족하면 더 일찍 지움)한 뒤 지웁니다.',
    '마지막 갱신: 2026-03-01 09:05',
    '',
    ...['도비라 판형: 210×297mm (최다 12쪽)', ''],
    ...['[위험] c.pdf', '  - 12페이지', ''],
    ...['[주의] a.pdf', '  - 검사 실패 — 직접 확인하세요', ''],
    ...['[주의] b.pdf', '  - 12페이지', '  - 원본: 임시 보관(3/5까지)', '  - 아웃라인 사본: 12/12쪽', ''],
    ...['[참고] 가.zip', ''],
    ...['─ 상세 ─', '', '■ c.pdf', '  [진단] 페이지 트리 밖 페이지 객체 2개(참조 없음 — 출력 영향 없음)', ''],
  ]);
  // Recognition has to cope with the mark and with the sentence that precedes the heading in a
  // re-accepted folder.
  expect(isQkInspectReport(text)).toBe(true);
  // The heading's words on the second line aren't enough: a customer's own text in front of them
  // must not be taken for a report.
  expect(isQkInspectReport('검사 결과를 보내 주세요\r\nQK PDF 검사 결과')).toBe(false);

  // One file now has 14 days against 7 for the rest, so no single period is true of all originals.
  // The opening must then fall back to the neutral sentence that points to the individual files.
  blocks['b.pdf']!.originals = { ...stashed, days: 14 };
  expect(renderInspectReport(blocks)).toContain('QK PDF 검사 결과 — 파일별 처리 내용은 아래를 보세요.');
  // A folder holding just a note about an archive needs no report, although that block has
  // originals.
  expect(reportNeeded({ '가.zip': blocks['가.zip']! })).toBe(false);
  // The same block with force set does need one, so the flag overrides the level.
  expect(reportNeeded({ '가.zip': { ...blocks['가.zip']!, force: true } })).toBe(true);
});
