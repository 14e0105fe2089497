import type { NormalizedCopy } from '../../../shared/intake/copyCommands.ts';

export const PRINT_COPY_STATES = [
  'ok',
  'skipped_danger',
  'failed',
  'off',
  'skipped_ai',
  'skipped_ai_pdf_sibling',
] as const;

export type PrintCopyState = (typeof PRINT_COPY_STATES)[number];

/** What came of the copy in the shop's print folder. */
export interface PrintCopyNews {
  status: PrintCopyState;
  name?: string | null;
  /** A code of the queue that delivers copies. */
  error?: string | null;
  /** It will be tried again. */
  retry?: boolean;
  /** How its pages were fitted to standard sizes, if that was wanted. */
  norm?: NormalizedCopy;
}

export const COPY_ERRORS: Readonly<Record<string, string>> = {
  access_timeout: '경로 응답 없음',
  not_found: '경로 없음',
  no_permission: '권한 없음',
  no_space: '공간 부족',
  not_dir: '폴더가 아님',
  busy: '사용 중',
  source_missing: '원본 없음',
  off: '복사 경로 설정이 꺼짐',
};

export function printCopyItem({ status, name, error, retry }: PrintCopyNews): string | null {
  switch (status) {
    case 'off':
    case 'skipped_ai_pdf_sibling': // Said before, with the Illustrator file.
      return null;
    case 'ok':
      return `인쇄용 파일 복사: 완료${name ? `(${name})` : ''}`;
    case 'skipped_danger':
      return '인쇄용 파일 복사: 위험 판정이라 복사하지 않음';
    case 'skipped_ai':
      return '인쇄용 파일 복사: 일러 파일의 보정본(PDF)이 없어 복사하지 않음';
  }
  const why = COPY_ERRORS[error ?? ''] ?? (error || '알 수 없는 오류');
  return `인쇄용 파일 복사 실패(${why}) — ${retry ? '나중에 다시 시도합니다' : '직접 복사하세요'}`;
}
