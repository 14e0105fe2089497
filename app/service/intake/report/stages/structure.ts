/*
 * Words the outcome of the structure fix, both as items for the summary and as short labels for
 * the fixed copy. structfixItems goes by the stage's status; on success each action gets a phrase
 * from structActionLabel, and parts that were given up are added from partsLeftOut. Those parts
 * can fail while the rest of the fix succeeds, so they are reported beside it and not as a failure
 * of the stage. structAppliedLabels reads the same actions but names just two kinds of them.
 */
import { aiBytesText } from '../../../../shared/intake/aiFormat.ts';
import type { StructureAction, StructureFixes } from '../../../../shared/intake/fixCommands.ts';
import type { StructureStage } from '../../../../shared/intake/fixStages.ts';
import { HIDDEN_LAYER_FAILURES } from '../findings/layers.ts';
import { type3FailReason } from '../findings/type3.ts';
import { inBrackets, pageList, thousands } from '../text.ts';
import { CONTINUED, NOT_IN_COPY } from './lines.ts';

const ANNOTATION_FAILURES: Readonly<Record<NonNullable<StructureFixes['annots_failed']>['code'], string>> = {
  annots_mismatch: '검증: 합친 뒤 그림이 다름',
  not_merged: '합쳐진 주석 없음',
  failed: '보정 오류',
};

/** What the structure fix did. */
export function structfixItems(struct: StructureStage | null, included: boolean): string[] {
  if (!struct) return [];
  const { status, code, reason, actions = [], verify } = struct;
  // Worked out before the switch because both 'created' and 'none' report it.
  const leftOut = partsLeftOut(struct);
  switch (status) {
    case 'unsupported':
      return [];
    case 'skipped_damaged':
      return ['구조 보정: 손상 파일이라 하지 않음'];
    case 'exists':
      return ['구조 보정: 보정본이 이미 있어 다시 만들지 않음'];
    case 'created': {
      const left = verify?.orphans_left;
      return [
        `구조 보정: ${actions.map(structActionLabel).join(', ')}${included ? '' : NOT_IN_COPY}`,
        ...(left
          ? [
              `${CONTINUED}삭제된 페이지 객체 ${left}개가 다른 곳(구조 트리 등)에서 참조되어 남음 — Acrobat 으로 열어 오류가 없는지 확인`,
            ]
          : []),
        ...leftOut.map((part) => CONTINUED + part),
      ];
    }
    case 'none':
      // Comes before the parts left out, so with this code they are not mentioned.
      if (code === 'no_final') {
        return ['구조 보정: 따로 남기지 않음 — 다른 보정이 없어 링크 정리만으로는 보정본을 만들지 않음'];
      }
      // There is no headline to continue here, so each part becomes an item of its own; under
      // 'created' they are indented below it.
      if (leftOut.length) return leftOut.map((part) => `구조 보정: ${part}`);
      return [`구조 보정: 고칠 것 없음${reason ? ` — ${reason}` : ''}`];
  }
  // From here on the stage has failed. The two known codes have fixed texts; others show the
  // reason.
  if (code === 'timeout') return ['구조 보정: 시간 초과로 보정 중단 (보정본에 넣지 않음)'];
  if (code === 'render_mismatch') return ['구조 보정 실패(검증: 보정 전후 그림이 다름) — 보정본에 넣지 않음'];
  return [`구조 보정 실패 — ${reason || '알 수 없는 오류'} (보정본에 넣지 않음)`];
}

/**
 * The three parts are independent, and each that failed adds one phrase, in this order. For
 * annotations and hidden layers a code without a text is shown as it is.
 */
function partsLeftOut({ annots_failed, type3_failed, hidden_layer_failed }: StructureStage): string[] {
  const parts: string[] = [];
  if (annots_failed) {
    const why = ANNOTATION_FAILURES[annots_failed.code] ?? annots_failed.code;
    parts.push(`주석 합치기는 넣지 않음(${why}) — 원본 주석 그대로`);
  }
  if (type3_failed) parts.push(`Type3 선 그림은 넣지 않음(${type3FailReason(type3_failed)}) — 원본 글자 그대로`);
  if (hidden_layer_failed) {
    const why = HIDDEN_LAYER_FAILURES[hidden_layer_failed.code] ?? hidden_layer_failed.code;
    parts.push(`숨긴 레이어 지우기는 넣지 않음(${why}) — 원본 내용 그대로`);
  }
  return parts;
}

function structActionLabel(action: StructureAction): string {
  const { kind, count = 0, pages, view, bytes, glyphs = 0 } = action;
  // The shared page list serves the two actions on annotations; flattening and layers build their
  // own, as they put the pages among other notes.
  const where = inBrackets(pageList(pages, 6));
  switch (kind) {
    case 'open_action':
      return `열 때 보여 줄 페이지를 1페이지로${view ? `(${view} 유지)` : ''}`;
    case 'name_dest':
      return `이름 목적지 ${count}개 제거`;
    case 'dests':
      return `목적지 목록(/Dests) ${count}개 제거`;
    case 'outline':
      return `책갈피 목적지 ${count}개 제거`;
    case 'annot_dest':
      return `링크 주석 동작 ${count}개 제거${where}`;
    case 'annot_p':
      return `주석 소속 페이지 ${count}개 고침${where}`;
    case 'orphans_dropped':
      return `삭제된 페이지 객체 ${count}개 정리`;
    case 'permissions_removed':
      return '편집·인쇄 제한 해제';
    case 'cropmarks_merged':
      return `재단선 레이어 병합(${count}쪽)`;
    case 'annots_flattened':
      return flattenedLabel(action);
    case 'type3_outlined':
      return `Type3 글꼴 ${count}개(글자 ${thousands(glyphs)}개)를 선 그림으로 바꿈 — 글자 모양 그대로, 글자 검색은 안 됨`;
    case 'ai_private_removed':
      return privateDataLabel(bytes);
    case 'hidden_layers_removed':
      return removedLayersLabel(count, pageList(pages, 6));
    default:
      // A kind without a phrase still appears, by its bare name and count, instead of vanishing
      // from the list.
      return `${kind} ${count}`;
  }
}

function flattenedLabel({ count = 0, widgets, pages, dropped, left }: StructureAction): string {
  // Zero counts are falsy and drop out: 2 annotations and 3 fields read '인쇄되는 주석 2개·양식 필드 3개',
  // with no annotations just the fields are named. If both are missing, '주석 0개' keeps the sentence
  // whole.
  const what = [count && `인쇄되는 주석 ${count}개`, widgets && `양식 필드 ${widgets}개`].filter(Boolean).join('·');
  const notes = [
    pageList(pages, 6),
    dropped && `인쇄되지 않는 주석 ${dropped}개는 보정본에서 빠짐`,
    left && `${left}개는 합치지 못해 남음`,
  ].filter(Boolean);
  return `${what || '주석 0개'}를 쪽 내용으로 합침${inBrackets(notes.join(', '))}`;
}

const privateDataLabel = (bytes: number | undefined) => `일러 전용 데이터 제거(${aiBytesText(bytes)})`;

/**
 * Empty pages leave out the comma too, which is how the short label for the fixed copy uses it.
 */
const removedLayersLabel = (count: number, pages = '') =>
  `숨긴 레이어 내용 지움(레이어 ${count}개${pages && `, ${pages}`})`;

/** What the fixed copy owes to the structure fix, in a few words. */
export function structAppliedLabels(struct: StructureStage | null): string[] {
  // Actions count just when the fix was created; under any other status the list is empty and the
  // general label is what remains.
  const actions = struct?.status === 'created' ? (struct.actions ?? []) : [];
  const removed = actions.find(({ kind }) => kind === 'ai_private_removed');
  const layers = actions.find(({ kind }) => kind === 'hidden_layers_removed');
  // The general label is needed if no action is listed or one is neither of the two named ones.
  // Private data alone gives just its own label; with an outline action beside it, '구조 보정' comes
  // first.
  const isMore = actions.length === 0 || actions.some((action) => action !== removed && action !== layers);
  return [
    ...(isMore ? ['구조 보정'] : []),
    ...(removed ? [privateDataLabel(removed.bytes)] : []),
    ...(layers ? [removedLayersLabel(layers.count ?? 0)] : []),
  ];
}
