/*
 * Each row of the table turns one queue outcome into a summary with outlineSummary and compares
 * the lines outlineLines makes of it, whole and in order. The summary step is not mocked, so a row
 * also covers how codes, page counts and glyph notes pass from the outcome to the report. The rows
 * go from made copies through skips, failures and failed deliveries to kept pages and glyph notes.
 */
import { expect, test } from 'vitest';
import type { OutlinedCopy } from '../../../shared/intake/copyCommands.ts';
import type { OutlineOutcome } from '../outlines/OutlineQueue.ts';
import { outlineSummary } from '../outlines/outlineSummary.ts';
import { outlineLines } from './outlineLines.ts';

/**
 * The deadline and the page limit come back in the expected texts: 1200 in the timeout row, 1000
 * in the row of a file with 1450 pages.
 */
const FILE = { resultKey: 'S1', fileName: 'a.pdf', folder: '/Kim', substitute: false, deadlineS: 1200, maxPages: 1000 };
const DELIVERED = { name: 'a_아웃라인.pdf', dest: '/Kim/a_아웃라인.pdf' };

/**
 * The status is 'created' unless the row sets another. The delivered part is spread over the
 * outcome itself, not its result, and without it the expected line has no path.
 */
const done = (result: Partial<OutlinedCopy>, delivered = {}): OutlineOutcome => {
  return { type: 'done', result: { status: 'created', ...result }, waitMs: 1, attempts: 1, ...delivered };
};
/**
 * The copy was made (3 of 3 pages) but did not reach the folder; a retry still tells the page
 * count, giving up tells just the error.
 */
const undelivered = (type: 'retry' | 'gaveup', error: string): OutlineOutcome => {
  return { type, error, attempts: 1, result: { status: 'created', outlined: 3, text_pages: 3 } };
};
const notes = (count: number, unicode = {}) => ({ count, unicode });

// A row without a third value runs with substitute false.
test.each<[outcome: OutlineOutcome, lines: string[], substitute?: boolean]>([
  [
    done({ status: 'partial', outlined: 57, text_pages: 60, text_left_pages: 3, kept: { odd: 3 } }, DELIVERED),
    ['아웃라인 사본: 57/60쪽 (3쪽 글자 그대로 — 지원하지 않는 글자) · /Kim/a_아웃라인.pdf'],
  ],
  [
    done({ outlined: 3, text_pages: 3 }, DELIVERED),
    ['아웃라인 사본: 3/3쪽 · /Kim/a_아웃라인.pdf · 대체 글꼴 모양으로 선이 만들어졌습니다'],
    true,
  ],
  [done({ status: 'skipped', code: 'no_text' }), ['아웃라인 사본: 건너뜀 — 글자 없음']],
  [done({ status: 'skipped', code: 'too_many_pages', pages: 1450 }), ['아웃라인 사본: 건너뜀 — 1450쪽(1000쪽 넘음)']],
  [{ type: 'skipped', code: 'off' }, ['아웃라인 사본: 건너뜀 — 설정 꺼짐']],
  [{ type: 'skipped', code: 'queue_full' }, ['아웃라인 사본: 건너뜀(대기열 가득)']],
  [{ type: 'skipped', code: 'source_missing' }, ['아웃라인 사본: 건너뜀(파일 없음)']],
  [{ type: 'skipped', code: 'source_missing', error: 'no_space' }, ['아웃라인 사본: 건너뜀(공간 부족)']],
  [done({ status: 'failed', code: 'timeout' }), ['아웃라인 사본: 실패 — 시간 초과(제한 1200초)']],
  [done({ status: 'failed', code: 'open_error' }), ['아웃라인 사본: 실패 — 파일을 열 수 없음']],
  [
    done({ status: 'failed', code: 'unexpected' }),
    ['아웃라인 사본: 아웃라인 중 예상하지 못한 오류가 나 아웃라인 사본을 만들지 않았습니다.'],
  ],
  [
    undelivered('retry', 'access_timeout'),
    ['아웃라인 사본: 3/3쪽 만듦 — 결과 폴더에 넣지 못해 다시 시도합니다(경로 응답 없음)'],
  ],
  [undelivered('gaveup', 'name_exhausted'), ['아웃라인 사본: 결과 폴더에 넣지 못함(name_exhausted)']],
  [
    done({
      ...{
        status: 'none',
        text_left_pages: 12,
        kept: { 'gate: differs': 8, 'visible blank': 4 },
        kept_pages_total: 12,
      },
      kept_pages: [...[4, 5, 8].map((page) => ({ page, reason: 'gate' })), { page: 15, reason: 'visible blank' }],
    }),
    [
      '아웃라인 사본: 만들지 않음 — 선으로 바꿀 수 있는 쪽 없음 (12쪽 글자 그대로 — 원본 대조에서 차이)',
      '남은 쪽: 4·5·8(원본 대조에서 차이)·15(빈 모양 글자) 외 8쪽',
    ],
  ],
  [
    done({
      ...{ outlined: 1, text_pages: 1 },
      glyph_notes: {
        blank_empty: notes(2, { 'U+302E': 2 }),
        notdef_blank: notes(1, { '?': 1 }),
        notdef_drawn: notes(4, { 'U+200B': 4 }),
        substitute_missing: notes(1),
      },
      substituted: ['A', 'B', 'C', 'D'].map((from) => ({ from, to: 'Noto', rule: 'noto' })),
    }),
    [
      '아웃라인 사본: 1/1쪽',
      '참고: 원본 글꼴에 모양이 없는 글자를 비워 둠 — 3자(〮 U+302E)',
      '참고: 원본 글꼴에 없는 글자를 원본과 같은 모양(네모 등)으로 그림 — 4자(U+200B)',
      '주의: 대체 글꼴에 없는 글자 — 1자 — 비어 보임',
      '주의: 미포함 글꼴을 대체 글꼴로 아웃라인(A → Noto, B → Noto, C → Noto 외 1)',
    ],
  ],
])('%o', (outcome, lines, substitute = false) => {
  expect(outlineLines(outlineSummary(outcome, { ...FILE, substitute }, null))).toEqual(lines);
});
