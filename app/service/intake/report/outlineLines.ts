/** What the report says of a file's copy with outlined text. */
import {
  type GlyphNoteKind,
  type KeptKind,
  keptKind,
  OUTLINE_MAX_PAGES,
  type OutlineSummary,
} from '../../../shared/intake/outlineCopies.ts';
import { COPY_ERRORS } from './printCopyItem.ts';
import { inBrackets } from './text.ts';

/**
 * The spread comes first so that entries here win: source_missing reads '파일 없음' in these lines,
 * not the '원본 없음' of COPY_ERRORS.
 */
const ERRORS: Readonly<Record<string, string>> = {
  ...COPY_ERRORS,
  timeout: '시간 초과',
  open_error: '파일을 열 수 없음',
  save_error: '저장 실패',
  verify_failed: '저장한 사본 확인 실패',
  unexpected: '오류',
  engine_unsupported: '엔진 업데이트 필요',
  source_missing: '파일 없음',
  outline_unavailable_pdfium_api: '아웃라인 검증 기능 없음(QK 업데이트 필요)',
};

/**
 * Whole sentences that stand in for "실패 — reason". A code listed here and in ERRORS, such as
 * unexpected, takes this text when the status is failed.
 */
const FAILURES: Readonly<Record<string, string>> = {
  outline_unavailable_pdfium_api:
    '아웃라인 검증 기능을 쓸 수 없어 아웃라인 사본을 만들지 않았습니다(QK 업데이트 필요).',
  unexpected: '아웃라인 중 예상하지 못한 오류가 나 아웃라인 사본을 만들지 않았습니다.',
};

const KEPT: Readonly<Record<KeptKind, string>> = {
  unsupported: '지원하지 않는 글자',
  gate: '원본 대조에서 차이',
  blank: '빈 모양 글자',
  large: '쪽이 너무 큼',
  left: '주석·패턴 속 글자',
};

const KEPT_PAGES_SHOWN = 10;

/**
 * The item line comes first in every case; the kept pages and the notes follow just for a copy
 * whose pages were looked into.
 */
export function outlineLines(summary: OutlineSummary): string[] {
  const { status, code } = summary;
  const isLookedInto = status === 'created' || status === 'partial' || status === 'none';
  // A code, such as that of a failed delivery, suppresses the page list, but not the notes below.
  const keptPages = isLookedInto && !code && keptPagesLine(summary);
  return [outlineItem(summary), ...(keptPages ? [keptPages] : []), ...(isLookedInto ? noteLines(summary) : [])];
}

function outlineItem(summary: OutlineSummary): string {
  const { status, code, error, outlined, textPages, path, deadlineS, substitute } = summary;
  const head = '아웃라인 사본: ';
  const shapes = substitute ? ' · 대체 글꼴 모양으로 선이 만들어졌습니다' : '';
  const made = `${head}${outlined}/${textPages}쪽`;
  // Delivery codes are handled before the status, or a copy that never reached the folder would be
  // told by the ordinary line of its status.
  if (code === 'deliver_retry') {
    return `${made} 만듦 — 결과 폴더에 넣지 못해 다시 시도합니다(${reason(error)})${shapes}`;
  }
  if (code === 'deliver_failed') return `${head}결과 폴더에 넣지 못함(${reason(error)})`;
  switch (status) {
    case 'created':
    case 'partial':
      return `${made}${left(summary)}${path ? ` · ${path}` : ''}${shapes}`;
    case 'none':
      return `${head}만들지 않음 — 선으로 바꿀 수 있는 쪽 없음${left(summary)}`;
    case 'skipped':
      return `${head}건너뜀${whySkipped(summary)}`;
    case 'failed':
      // Without a known deadline a timeout falls through to the next line and reads '실패 — 시간 초과'.
      if (code === 'timeout' && deadlineS) return `${head}실패 — 시간 초과(제한 ${deadlineS}초)`;
      return head + (FAILURES[code ?? ''] ?? `실패 — ${reason(code)}`);
  }
}

function whySkipped({ code, error, pages, maxPages }: OutlineSummary): string {
  switch (code) {
    case 'no_text':
      return ' — 글자 없음';
    case 'too_many_pages':
      // A limit of 0 or none falls back to the shared default, so the text names a real limit.
      return ` — ${pages}쪽(${maxPages || OUTLINE_MAX_PAGES}쪽 넘음)`;
    case 'queue_full':
      return '(대기열 가득)';
    case 'off':
      return ' — 설정 꺼짐';
    default:
      // The error is the closer cause and goes before the code: source_missing with no_space reads
      // '(공간 부족)'.
      return `(${reason(error ?? code)})`;
  }
}

/**
 * An unknown code is shown as it is, so that it can still be looked up; null or an empty one
 * becomes '알 수 없는 오류'.
 */
function reason(code: string | null): string {
  return ERRORS[code ?? ''] ?? (code || '알 수 없는 오류');
}

function left({ left, keptKinds }: OutlineSummary): string {
  if (!left) return '';
  // Names just the kind with the highest count: of gate 8 and blank 4 it is gate. Without any
  // kinds the destructuring falls back to an empty array and the reason is left out.
  const [kind] = Object.entries(keptKinds).sort(([, a], [, b]) => b - a)[0] ?? [];
  return ` (${left}쪽 글자 그대로${kind ? ` — ${KEPT[kind as KeptKind]}` : ''})`;
}

/** "4·5·6(why)·15(why) 외 8쪽": neighbours of the same reason have it once. */
function keptPagesLine({ keptPages, keptPagesTotal, left }: OutlineSummary): string | null {
  // Entries without a positive page number can't be pointed to and are dropped; if none remain
  // there is no line.
  const all = (keptPages ?? []).filter(({ page }) => page > 0);
  if (!left || all.length === 0) return null;
  const shown = all.slice(0, KEPT_PAGES_SHOWN).map(({ page, reason }) => ({
    page,
    why: reason === 'substitute mismatch' ? '대체 글꼴 대조에서 차이' : KEPT[keptKind(reason)],
  }));
  const pages = shown.map(({ page, why }, index) => {
    // The reason is printed where the next shown page has another one, or none follows. The
    // wording is compared, not the raw reason, so different reasons of one kind still share it.
    return shown[index + 1]?.why === why ? page : `${page}(${why})`;
  });
  // The total may exceed the listed pages: 12 in total with 4 shown gives '외 8쪽'.
  const more = (keptPagesTotal ?? all.length) - shown.length;
  return `남은 쪽: ${pages.join('·')}${more > 0 ? ` 외 ${more}쪽` : ''}`;
}

function noteLines({ glyphNotes, fontSubst, substitute }: OutlineSummary): string[] {
  // Adds up several kinds under one text, as blank_empty 2 and notdef_blank 1 give '3자'. A sum of
  // 0 gives an empty array, which vanishes in the spread.
  const note = (kinds: readonly GlyphNoteKind[], text: string, end = '') => {
    const found = kinds.flatMap((kind) => glyphNotes?.[kind] ?? []);
    const count = found.reduce((sum, { count }) => sum + count, 0);
    const characters = Object.assign({}, ...found.map(({ unicode }) => unicode)) as Record<string, number>;
    return count > 0 ? [`${text} — ${count}자${characterList(characters)}${end}`] : [];
  };
  const [ofFont, asDrawn] = substitute ? ['글꼴', '그 글꼴의 모양'] : ['원본 글꼴', '원본과 같은 모양'];
  return [
    ...note(['blank_empty', 'notdef_blank'], `참고: ${ofFont}에 모양이 없는 글자를 비워 둠`),
    ...note(['notdef_drawn'], `참고: ${ofFont}에 없는 글자를 ${asDrawn}(네모 등)으로 그림`),
    ...note(['substitute_missing'], '주의: 대체 글꼴에 없는 글자', ' — 비어 보임'),
    ...(fontSubst?.length ? [`주의: 미포함 글꼴을 대체 글꼴로 아웃라인(${fontList(fontSubst)})`] : []),
  ];
}

function fontList(fonts: NonNullable<OutlineSummary['fontSubst']>): string {
  const shown = fonts.slice(0, 3).map(({ from, to }) => `${from} → ${to}`);
  return shown.join(', ') + (fonts.length > 3 ? ` 외 ${fonts.length - 3}` : '');
}

/**
 * The three most frequent codes serve as examples. '?' is left out here though it still counts in
 * the number before the bracket.
 */
function characterList(characters: Readonly<Record<string, number>>): string {
  const frequent = Object.entries(characters)
    .filter(([code]) => code !== '?')
    .sort(([, a], [, b]) => b - a)
    .slice(0, 3);
  return inBrackets(frequent.map(([code]) => characterLabel(code)).join(' · '));
}

/** "〮 U+302E"; only the code of what can't be seen. */
function characterLabel(code: string): string {
  const [, digits] = /^U\+([0-9A-F]{4,6})$/.exec(code) ?? [];
  const point = Number.parseInt(digits ?? '', 16);
  // When the pattern does not match, point is NaN, the comparison is false and the code is
  // returned as it came. The upper bound keeps String.fromCodePoint from throwing.
  const character = point <= 0x10ffff ? String.fromCodePoint(point) : '';
  return /^[\p{L}\p{N}\p{P}\p{S}\p{M}]$/u.test(character) ? `${character} ${code}` : code;
}
