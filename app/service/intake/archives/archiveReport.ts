import { asItem, blockHeading, type InspectReportBlock } from '../report/fileBlock.ts';
import { type ArchiveCode, archiveLevel, type StopCode } from './archiveCodes.ts';

/** What the staff read of an archive in the report of its folder, which is Korean whatever the screens say. */
export interface ArchiveReport {
  code: ArchiveCode | null;
  /** Unpacked files that are inspected, and all others. */
  pdf: number;
  other: number;
  /** Entries that were left out, by reason. */
  skippedBy: Readonly<Record<string, number>>;
  /** Unpacked files that are archives themselves. */
  nested: readonly string[];
  inspected: boolean;
  /** The same upload was unpacked before. */
  already: boolean;
  totalSize: number;
}

const STOP_LINES: Readonly<Record<StopCode, string>> = {
  archive_encrypted: '압축 파일에 비밀번호가 걸려 있어 풀지 않음 — 고객에게 비밀번호 없는 압축을 요청하세요',
  archive_damaged: '압축 파일이 손상되어 열리지 않음 — 고객에게 다시 요청하세요',
  archive_empty: '압축 파일이 비어 있음 — 고객에게 다시 요청하세요',
  archive_suspicious: '압축률이 비정상인 항목이 있어 자동으로 풀지 않음 — 확인 후 직접 풀어 주세요',
  archive_too_many: '압축 안 항목이 너무 많아(2,000개 초과) 자동으로 풀지 않음 — 확인 후 직접 풀어 주세요',
  archive_unsupported: 'QK가 풀지 못함(지원하지 않는 압축 방식) — 직접 풀어 주세요',
  archive_no_space: 'QK가 풀지 못함(디스크 공간 부족) — 직접 풀어 주세요',
  archive_failed: 'QK가 풀지 못함 — 직접 풀어 주세요',
  archive_engine_unsupported: '이 엔진 버전은 압축 해제를 지원하지 않음 — 직접 풀어 주세요',
};

const SKIP_WORDS: Readonly<Record<string, string>> = {
  macosx: '__MACOSX',
  appledouble: '._ 파일',
  system: '시스템 파일',
  directory: '폴더 항목',
  symlink: '링크',
  empty_name: '이름 없음',
};

const GIB = 1024 ** 3;
const MOST_NESTED_NAMES = 3;

/** The archive's block. It is always written, also where nothing else in the folder needs a report. */
export function archiveReportBlock(
  zipName: string,
  report: ArchiveReport,
  placementLine: string | null = null,
): InspectReportBlock {
  const level = report.code ? archiveLevel(report.code) : report.nested.length > 0 ? 'caution' : 'note';
  const items = [...happened(zipName, report), ...(placementLine ? [placementLine] : [])];
  const lines = [blockHeading(level, zipName), ...items.map(asItem)];
  return { level, lines, detail: [], force: true };
}

function happened(zipName: string, report: ArchiveReport): string[] {
  const { code, pdf, other, skippedBy, nested, inspected, already, totalSize } = report;
  if (already) return ['같은 압축 파일을 이미 풀었음 — 다시 풀지 않음'];
  if (code && code !== 'archive_no_pdf') {
    const size = code === 'archive_no_space' && totalSize > 0 ? ` (풀린 크기 ${(totalSize / GIB).toFixed(1)}GB)` : '';
    return [STOP_LINES[code] + size];
  }
  const inspection = inspected ? '검사' : '검사 안 함';
  const counts = `${zipName} → PDF ${pdf}개(${inspection}), 그 밖 ${other}개, ${skippedText(skippedBy)}`;
  if (nested.length === 0) return [counts];
  const more = nested.length > MOST_NESTED_NAMES ? ' …' : '';
  const names = nested.slice(0, MOST_NESTED_NAMES).join(', ') + more;
  return [counts, `압축 안에 압축 파일 있음(${names}) — 직접 확인`];
}

function skippedText(skippedBy: Readonly<Record<string, number>>): string {
  const reasons = Object.entries(skippedBy).filter(([, count]) => count > 0);
  const total = reasons.reduce((sum, [, count]) => sum + count, 0);
  const words = reasons.map(([reason]) => SKIP_WORDS[reason] ?? reason).join('·');
  return `건너뜀 ${total}개${words && `(${words})`}`;
}
