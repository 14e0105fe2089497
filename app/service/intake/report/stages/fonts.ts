/*
 * Tells of the font stage twice: fontfixItems gives the short account for the summary, fontDetail
 * the fate of each font dictionary. The short account follows the stage's status, and fixedItems
 * words a full or partial success from the counts and the dictionaries. The detail words each
 * dictionary first and then merges those with the same outcome. Both draw on the same table of
 * rules, so a rule has one name in the short account and in the detail.
 */
import type { FontStage } from '../../../../shared/intake/fixStages.ts';
import type { FontFix, FontRule } from '../../../../shared/intake/fontfixCommand.ts';
import { inBrackets, namesOf } from '../text.ts';
import { CONTINUED, NOT_IN_COPY } from './lines.ts';

/**
 * The order of the keys is also the order in which fixedItems lists the counts.
 */
const RULES: Readonly<Record<FontRule, string>> = {
  pc: 'PC 폰트 임베드',
  liberation: 'Liberation 대체',
  noto: 'Noto 대체',
  type_fix: '형식 교정',
};
/**
 * The element type admits undefined so that includes() accepts a dictionary without a rule.
 */
const SUBSTITUTES: readonly (FontRule | undefined)[] = ['pc', 'liberation', 'noto'];

const FAILURES: Readonly<Record<string, string>> = {
  save_error: '저장 오류',
  verify_failed: '검증 실패',
  open_error: '파일 열기 오류',
  pc_font_damaged: 'PC 폰트 손상',
  pc_font_unusable: 'PC 폰트 사용 불가',
  unexpected: '예상하지 못한 오류',
};

const TYPE_FIX_NOTE = 'Acrobat 에서도 원본(Foxit)과 같은 글자';

export function fontfixItems(fontfix: FontStage | null, included: boolean): string[] {
  if (!fontfix) return [];
  const { status, code, reason } = fontfix;
  switch (status) {
    case 'unsupported':
      return [];
    case 'skipped_damaged':
      return ['폰트 보정: 손상 파일이라 하지 않음'];
    case 'exists':
      return ['폰트 보정: 보정본이 이미 있어 다시 만들지 않음'];
    case 'created':
    case 'partial':
      return fixedItems(fontfix, included);
    case 'none':
      return [`폰트 보정: 보정 안 함 — ${reason || '보정할 수 있는 폰트 없음'}`];
  }
  if (code === 'timeout') return ['폰트 보정: 시간 초과로 보정 중단 (보정본에 넣지 않음)'];
  // A code without a text adds no bracket, and the reason after the dash has to explain it.
  const why = inBrackets(FAILURES[code ?? ''] ?? '');
  return [`폰트 보정 실패${why} — ${reason || '알 수 없는 오류'} (보정본에 넣지 않음)`, ...pcFailedLines(fontfix)];
}

function fixedItems(fontfix: FontStage, included: boolean): string[] {
  const { status, counts, dicts = [], substituted } = fontfix;
  // Rules with a count of 0 or none are left out.
  const rules = (Object.keys(RULES) as FontRule[]).filter((rule) => counts?.[rule]);
  // If type fixes are all there is, their note goes into the headline and the extra line below is
  // skipped. With pc 2 and type_fix 1 the headline gives both counts and the note follows on its
  // own line.
  const isTypeOnly = rules.length === 1 && rules[0] === 'type_fix';
  const what = isTypeOnly
    ? `형식 교정 — ${TYPE_FIX_NOTE}`
    : rules.map((rule) => `${RULES[rule]} ${counts?.[rule]}`).join(', ');
  const lines = [`폰트 보정: ${what}${included ? '' : NOT_IN_COPY}`];
  if (counts?.type_fix && !isTypeOnly) lines.push(`${CONTINUED}형식 교정 ${counts.type_fix}개: ${TYPE_FIX_NOTE}`);
  if (status === 'partial') {
    const failed = dicts.filter((dict) => dict.status === 'failed').map(({ name, form }) => `${name}(${form})`);
    // Several dictionaries may share a name and form; such a pair is named once.
    const names = [...new Set(failed)];
    // The stage's own count goes first, as it may count dictionaries where the names are merged.
    // At 0 or missing, the number of names stands in.
    const unfixed = counts?.unfixed || names.length;
    lines.push(
      `${CONTINUED}일부 폰트 보정 불가 ${unfixed}개: ${namesOf(names, names.length, 4)} — 보정본에도 미포함으로 남음(상세 참고)`,
    );
  }
  if (substituted) {
    const replaced = dicts.filter((dict) => dict.status === 'fixed' && SUBSTITUTES.includes(dict.rule));
    // every() is true of an empty list, so without the length check a copy with no matching
    // dictionaries would be said to have no effect on the print.
    const isHidden = replaced.length > 0 && replaced.every((dict) => dict.hidden_only);
    lines.push(
      isHidden
        ? `${CONTINUED}[대체] 숨은 텍스트에만 쓰인 폰트 — 인쇄 결과 영향 없음`
        : `${CONTINUED}[대체] 모양이 원본과 다를 수 있음 — 확인 필요`,
    );
  }
  return [...lines, ...pcFailedLines(fontfix)];
}

/** This computer's own fonts that could not be used. */
function pcFailedLines({ dicts = [], retried_without_pc, first_code }: FontStage): string[] {
  const failed = dicts.filter((dict) => dict.pc_failed);
  // The line counts dictionaries but names fonts: three dictionaries of one font give 3 and a
  // single name.
  const names = [...new Set(failed.map(({ name }) => name))];
  const first = FAILURES[first_code ?? ''] ?? (first_code || '실패');
  return [
    ...(failed.length
      ? [
          `${CONTINUED}PC 폰트를 쓰지 못한 사전 ${failed.length}개(${namesOf(names, names.length, 4)}) — 내장 폰트로 대체 또는 미보정(상세 참고)`,
        ]
      : []),
    ...(retried_without_pc ? [`${CONTINUED}첫 시도 ${first} — PC 폰트 없이 다시 보정함`] : []),
  ];
}

/** What became of each font; those that fared alike share a line. */
export function fontDetail(dicts: readonly FontFix[] = []): string[] {
  if (dicts.length === 0) return [];
  const groups = new Map<string, { name: string; form: string; how: string; count: number }>();
  for (const dict of dicts) {
    const { name, form } = dict;
    const how = treatment(dict);
    // The key is JSON so that a separator inside a font name can't make two different groups look
    // alike.
    const key = JSON.stringify([name, form, how]);
    const group = groups.get(key) ?? { name, form, how, count: 0 };
    groups.set(key, { ...group, count: group.count + 1 });
  }
  // Sorted by name, then form, by plain code unit comparison, so the order does not depend on the
  // computer's locale.
  const sorted = [...groups.values()].sort((a, b) => compare(a.name, b.name) || compare(a.form, b.form));
  return [
    '폰트 보정 처리(폰트 사전별):',
    ...sorted.map(({ name, form, how, count }) => `  - ${name} · ${form}${count > 1 ? ` ×${count}` : ''} → ${how}`),
  ];
}

const compare = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0);

function treatment(dict: FontFix): string {
  const { status, rule, font, reason, hidden_only, notdef = 0, notdef_examples = [], pc_note, missing } = dict;
  // Goes first because a type fix has its own wording for failure too.
  if (rule === 'type_fix') return typeFixHow(dict);
  // Other skipped dictionaries fall through to '보정 불가' with their reason.
  if (status === 'skipped' && dict.unused) return '보정 안 함 — 글자를 찍지 않는 참조(인쇄 영향 없음)';
  if (status === 'fixed') {
    const empty =
      hidden_only && notdef > 0
        ? ` (숨은 텍스트 전용, 없는 글자 ${notdef}개 빈 글리프: ${notdef_examples.join(' ')})`
        : '';
    // The note on the computer's font is of use just where another rule was applied in its place.
    const note = pc_note && rule !== 'pc' ? ` — ${pc_note}` : '';
    return `${rule ? RULES[rule] : '?'}(${font ?? '?'})${empty}${note}`;
  }
  const examples = inBrackets((dict.examples ?? []).slice(0, 3).join(', '));
  return `보정 불가: ${reason ?? '?'}${missing ? ` ${missing}개` : ''}${examples}`;
}

function typeFixHow(dict: FontFix): string {
  const { status, form, reason, affected, examples = [], hidden_only, method, tolerance = '1/1000 em' } = dict;
  const effect = affected ? `영향 글자 ${affected}개: ${examples.slice(0, 5).join(' ')}` : '영향 0';
  const hidden = hidden_only ? ' (숨은 텍스트 전용)' : '';
  // The effect is told even when nothing was fixed, so the reader can judge how many letters are
  // at stake; at most five examples are shown.
  if (status !== 'fixed') return `형식 교정 안 함: ${reason || '판정 불가'} — ${effect}${hidden}`;
  // For a fix other than method B, the form tells which font program was kept as it was.
  const unchanged = form.includes('TrueType in') ? 'TrueType 그대로, FontFile2 로' : 'CFF 그대로, CID=GID';
  return `형식 교정(${method === 'B' ? `TrueType 변환, 허용오차 ${tolerance}` : unchanged}) — ${effect}${hidden}`;
}
