/*
 * Turns findings about leftover page references, hidden text, spot colours, unfinished
 * inspections, repaired syntax and Illustrator data into report lines. The exported functions
 * choose among items, detail and diagnosis, and that choice decides how prominently a finding is
 * shown. Tables translate the inspection's codes, and a code without an entry is printed as it is.
 * Nothing here changes the finding, and only the Illustrator line needs to know about the file as
 * well.
 */
import { aiCreatorVersion, aiFormatName } from '../../../../shared/intake/aiFormat.ts';
import type { ReferencePlace } from '../../../../shared/intake/fixCommands.ts';
import type { OrphanReferences, ReportedPhase } from '../../../../shared/intake/inspectCommand.ts';
import type { IntakeFinding } from '../../../../shared/intake/inspection.ts';
import { firstNames, inBrackets, pageList } from '../text.ts';
import type { Fixes, Lines } from './Fixes.ts';

const REFERENCE_PLACES: Readonly<Record<ReferencePlace, string>> = {
  open_action: '열 때 보여 줄 페이지(OpenAction)',
  name_dest: '이름 목적지',
  dests: '목적지 목록(/Dests)',
  outline: '책갈피',
  annot_dest: '링크 주석',
  annot_p: '주석의 소속 페이지(/P)',
};

/**
 * Differs from the minor variant below in the warning it raises; the evidence comes from the same
 * helper, where the minor one is prefixed as a note.
 */
export function deletedPageReferences(finding: IntakeFinding<'orphan_page_ref'>): Lines {
  return {
    items: ['삭제된 페이지를 가리키는 참조 — Acrobat에서 열 때 오류, 일부 출력기에서 빈 페이지가 나올 수 있음'],
    detail: [referenceDetail(finding)],
  };
}

export function linksToDeletedPages(finding: IntakeFinding<'orphan_page_ref_minor'>): Lines {
  return {
    items: ['링크가 삭제된 페이지를 가리킴 — 인쇄 영향 없음'],
    detail: [`[참고] ${referenceDetail(finding)}`],
  };
}

/**
 * Tells three numbers apart: the orphaned pages, those of them still pointed at, and the places
 * that point. So 5 orphans may have 2 referenced from 7 places, which are then broken down by
 * kind.
 */
function referenceDetail({ orphans, referenced, ref_count, refs }: OrphanReferences): string {
  const places = refs.map(({ where, count, pages }) => {
    return `${REFERENCE_PLACES[where] ?? where} ${count}${inBrackets(pageList(pages, 6))}`;
  });
  return `삭제된(페이지 트리 밖) 페이지 ${orphans}개 중 ${referenced}개를 참조 ${ref_count}곳: ${places.join(', ')}`;
}

/**
 * Unreferenced leftovers go to diagnosis alone, so a file with nothing else wrong raises no item.
 */
export function deletedPages({ orphans }: IntakeFinding<'orphan_pages'>): Lines {
  return { diagnosis: [`[진단] 페이지 트리 밖 페이지 객체 ${orphans}개(참조 없음 — 출력 영향 없음)`] };
}

export function hiddenText(): Lines {
  return { items: ['숨은 텍스트(검색용) 있음 — 인쇄 결과 영향 없음'] };
}

export function riskySpotColours(finding: IntakeFinding<'spot_blend_risk'>): Lines {
  const { spots, blend_modes, overprint } = finding;
  // Blend modes and overprint are each optional. If both are absent the joined text is empty, and
  // the sentence below falls back to naming overprint rather than leaving a gap.
  const effects = [blend_modes.length > 0 && firstNames(blend_modes), overprint && '중복 인쇄'].filter(Boolean);
  return {
    items: [
      `별색+혼합 효과: ${firstNames(spots)} 위 ${effects.join('·') || '중복 인쇄'} 등 — 별색 유지 출력기(Fiery 등)에서 효과가 사라지거나 달라질 수 있음`,
    ],
  };
}

export function spotColours(finding: IntakeFinding<'spot_colors'>): Lines {
  // Excluded colours are listed separately, so a file whose spot colours were all excluded reads
  // "없음" followed by their names.
  const excluded = finding.excluded.length ? ` · 제외(후가공): ${finding.excluded.join(', ')}` : '';
  return { detail: [`별색: ${finding.spots.join(', ') || '없음'}${excluded}`] };
}

/**
 * Keyed by the full set of reported phases, so a new phase won't compile until it has a label.
 */
const PHASES: Readonly<Record<ReportedPhase, string>> = {
  fonts: '폰트 확인',
  font_types: '폰트 형식 확인',
  page_sizes: '판형 확인',
  page_count: '페이지 수 대조',
  page_refs: '페이지 참조 확인',
  type3_shared: 'Type3 공유 확인',
  printer_marks: '재단선 레이어 확인',
  print_annots: '주석 확인',
  type3_rgb: 'Type3 RGB 글자 확인·변환',
  hidden_text: '숨은 텍스트 확인',
  spots: '별색 확인',
  diagnostics: '진단 정보 확인',
  content_streams: '쪽 내용 데이터 확인',
  images: '이미지 확인',
  ai_native: '일러 전용 데이터 확인',
  hidden_layers: '숨긴 레이어 확인',
};

export function inspectionTimeout(): Lines {
  return { items: ['검사 시간 초과 — 끝까지 확인하지 못했습니다'] };
}

export function unfinishedInspection(finding: IntakeFinding<'inspect_incomplete'>): Lines {
  // An empty list joins to an empty text, which the sentence replaces with "알 수 없음".
  const phases = finding.phases.map((phase) => PHASES[phase] ?? phase).join(', ');
  return { items: [`검사 일부를 끝내지 못함(단계: ${phases || '알 수 없음'}) — 출력 전 확인하세요`] };
}

export function harmlessRepairs(finding: IntakeFinding<'benign_repairs'>): Lines {
  // The count of each kind stands before its pages, while the sentence opens with the finding's
  // own total, which isn't recomputed from the kinds.
  const kinds = finding.kinds.map(({ label, count, pages }) => `${label} ${count}건${inBrackets(pageList(pages, 6))}`);
  return {
    diagnosis: [`[진단] 열 때 자동으로 고친 형식 오류(출력 영향 없음) ${finding.count}건: ${kinds.join(', ')}`],
  };
}

export function illustratorData(finding: IntakeFinding<'illustrator_native'>, fixes: Fixes): Lines {
  const format = aiFormatName(finding.format_version);
  const creator = aiCreatorVersion(finding.creator_version);
  // Decided by the uploaded name, ignoring case, and not by the content: "명함.ai" is called an
  // Illustrator file, while the same data in "명함.pdf" is called a PDF holding editing data.
  const what = /\.ai$/i.test(fixes.file.fileName) ? '일러 파일' : '일러 편집 데이터가 든 PDF';
  // Either version may be unreadable; filtering before the join avoids a stray comma when only one
  // is known.
  const bits = [format && `형식 ${format}`, creator && `저장 프로그램 ${creator}`].filter(Boolean);
  return { diagnosis: [what + inBrackets(bits.join(', '))] };
}
