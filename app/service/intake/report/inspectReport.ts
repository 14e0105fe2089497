/** The text in a customer's folder that tells the shop what was found in its files and what was done about it. */

import { VERDICTS, verdictRank } from '../../../shared/intake/inspection.ts';
import { localParts } from '../../../shared/intake/localTime.ts';
import type { OriginalsMark } from '../../../shared/intake/placement.ts';
import { REACCEPT_LINE_PREFIX, reacceptReportLine } from '../../../shared/intake/reaccept.ts';
import { asItem, type InspectReportBlock } from './fileBlock.ts';

export const INSPECT_REPORT_NAME = '_검사결과.txt';
const INSPECT_REPORT_HEADER = 'QK PDF 검사 결과';

/** Of each file by its name. */
export type ReportBlocks = Readonly<Record<string, InspectReportBlock>>;

/** A folder in which all is well gets no report. */
export function reportNeeded(blocks: ReportBlocks): boolean {
  const worth = VERDICTS.indexOf('caution');
  return Object.values(blocks).some(({ level, force }) => force || verdictRank(level) >= worth);
}

/** Whether the text of that name is one of ours: a customer's own file is never overwritten. */
export function isQkInspectReport(text: string): boolean {
  const [first = '', second = ''] = text.replace(/^\uFEFF/, '').split(/\r?\n/, 2);
  return (first.startsWith(REACCEPT_LINE_PREFIX) ? second : first).startsWith(INSPECT_REPORT_HEADER);
}

export function renderInspectReport(
  blocks: ReportBlocks,
  now = new Date(),
  {
    notes = [],
    reaccept = null,
  }: { notes?: readonly string[] | undefined; reaccept?: { requested_at?: unknown } | null | undefined } = {},
): string {
  const { y, mo, d, hh, mi } = localParts(now);
  const byName = new Intl.Collator('ko');
  const sorted = Object.entries(blocks)
    .sort(([a, one], [b, other]) => verdictRank(other.level) - verdictRank(one.level) || byName.compare(a, b))
    .map(([, block]) => block);
  const details = sorted.filter(({ detail }) => detail.length > 0);

  const lines = [
    ...(reaccept ? [reacceptReportLine(reaccept.requested_at)] : []),
    `${INSPECT_REPORT_HEADER} — ${originalsHeadline(blocks)}`,
    `마지막 갱신: ${y}-${mo}-${d} ${hh}:${mi}`,
    '',
    ...(notes.length ? [...notes, ''] : []),
    ...sorted.flatMap((block) => [...block.lines, ...outlineLines(block), '']),
    ...(details.length ? ['─ 상세 ─', '', ...details.flatMap(({ detail }) => [...detail, ''])] : []),
  ];
  return `\uFEFF${lines.join('\r\n')}`;
}

function outlineLines({ outline = [] }: InspectReportBlock): string[] {
  return [outline].flat().filter(Boolean).map(asItem);
}

const UNTOUCHED = '원본 파일은 수정하지 않았습니다.';
const SEE_BELOW = '파일별 처리 내용은 아래를 보세요.';
const KEPT: OriginalsMark = { mode: 'keep', action: 'stay', ok: true };

/** What became of the received files, in a sentence that is true of all of them. */
function originalsHeadline(blocks: ReportBlocks): string {
  const marks = Object.values(blocks).map(({ originals }) => originals ?? KEPT);
  const [first] = marks;
  if (!first) return UNTOUCHED;
  if (marks.some(({ mode, ok, held }) => mode !== first.mode || !ok || held)) return SEE_BELOW;
  if (first.mode === 'keep') return UNTOUCHED;

  const problem = marks.find(({ action }) => action === 'move_to_problem');
  const problems = problem ? ` 위험 판정 파일은 '${problem.folderName ?? '위험'}' 폴더에 있습니다.` : '';
  if (first.mode === 'separate') {
    const moved = marks.find(({ action }) => action === 'move_to_originals' || action === 'copy_to_originals');
    const originals = moved ? ` 원본은 '${moved.folderName ?? '원본'}' 폴더에 있습니다.` : '';
    return UNTOUCHED + originals + problems;
  }
  const fate = fateOfDiscarded(marks);
  return fate === SEE_BELOW ? fate : fate + problems;
}

function fateOfDiscarded(marks: readonly OriginalsMark[]): string {
  // Files that came out of an archive are still in there.
  const gone = marks.filter(({ action, fromArchive }) => (action === 'stash' || action === 'discard') && !fromArchive);
  const [first] = gone;
  if (!first) return UNTOUCHED;
  const subjects = [
    gone.some(({ zip }) => !zip) && '보정본이 생긴 파일',
    gone.some(({ zip }) => zip) && '압축 파일',
  ].filter(Boolean);
  const whose = `${subjects.join('과 ')}의 원본은`;
  if (gone.every(({ action, days }) => action === 'stash' && days && days === first.days)) {
    return `${whose} 최대 ${first.days}일 보관(디스크가 부족하면 더 일찍 지움)한 뒤 지웁니다.`;
  }
  return gone.every(({ action, deleted }) => action === 'discard' && deleted) ? `${whose} 지웠습니다.` : SEE_BELOW;
}
