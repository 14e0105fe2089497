/** Submissions that customers make again because the shop asked them to. */
import { announced } from './announcement.ts';
import { type LocalTimeParts, localPartsOfUtc, normalizeUtc } from './localTime.ts';
import type { ReacceptFields } from './orderRow.ts';
import type { ReacceptInfo } from './receivedFile.ts';

/** What an announcement or a row says about it; null when the submission is an ordinary one. */
export function parseReaccept(source: unknown): ReacceptInfo | null {
  const noticeId = wholeNumber(announced(source, 'reaccept_notice_id'));
  if (!(noticeId > 0)) return null;
  const baseSubmitId = String(announced(source, 'reaccept_base_submit_id') ?? '').trim();
  return {
    noticeId,
    requestedAt: normalizeUtc(announced(source, 'reaccept_requested_at')),
    baseSubmitId: /^[A-Za-z\d-]{1,64}$/.test(baseSubmitId) ? baseSubmitId : '',
    baseSubmittedAt: normalizeUtc(announced(source, 'reaccept_base_submitted_at')),
  };
}

function wholeNumber(value: unknown): number {
  const number = typeof value === 'string' && /^\s*\d{1,15}\s*$/.test(value) ? Number(value) : value;
  return Number.isSafeInteger(number) ? (number as number) : 0;
}

/** As a row carries it. */
export function reacceptRefFields(reaccept: ReacceptInfo): Required<ReacceptFields> {
  return {
    reaccept_notice_id: String(reaccept.noticeId),
    reaccept_requested_at: reaccept.requestedAt,
    reaccept_base_submit_id: reaccept.baseSubmitId,
    reaccept_base_submitted_at: reaccept.baseSubmittedAt,
  };
}

/** The subfolder of such a submission, by its own time. */
export function reacceptDirName({ mo, d, hh, mi }: LocalTimeParts): string {
  return `재접수_${mo}${d}-${hh}${mi}`;
}

export function isReacceptDirName(name: string): boolean {
  return /^재접수_\d{4}-\d{4}$/.test(name.normalize('NFC'));
}

export const REACCEPT_LINE_PREFIX = '주문 확인 요청';

/** The first line of the folder's report: these files came again, the earlier ones lie one folder up. */
export function reacceptReportLine(requestedAt: unknown): string {
  const time = localPartsOfUtc(requestedAt);
  const when = time ? `(${time.mo}-${time.d} ${time.hh}:${time.mi})` : '';
  return `${REACCEPT_LINE_PREFIX}${when} 뒤 다시 받은 파일입니다. 이전 파일은 상위 폴더에 있습니다.`;
}
