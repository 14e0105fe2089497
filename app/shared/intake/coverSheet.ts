import { fitFileName, sanitizeFolderName } from './cleanNames.ts';
import { doubiraFileName } from './madeNames.ts';
import type { IntakeOrderInfo, OrderIdentity } from './receivedFile.ts';

/** What a folder's cover sheet says, and what it is called. */
export function intakeDoubiraText(
  identity: Pick<OrderIdentity, 'who' | 'doubiraTitle'> | null,
  order: Partial<IntakeOrderInfo>,
  clientLabel: string,
): { title: string; fileName: string } {
  const { product, bundle = [] } = order;
  const contents = product && bundle.length > 0 ? ` / ${product}: ${bundle.join(' · ')}` : '';
  return {
    title: identity ? identity.doubiraTitle + contents : clientLabel.trim() || 'unknown',
    fileName: fitFileName(doubiraFileName(identity ? identity.who : sanitizeFolderName(clientLabel))),
  };
}

/** How the engine came to the size of a cover sheet: it is that of most pages in the folder. */
export interface DoubiraSizeSource {
  choice?: {
    /** Width and height. */
    mm: [number, number];
    pages: number;
    rule?: string | null;
    /** Other sizes with as many pages. */
    tie?: [number, number][];
  } | null;
  excluded?: { reason: string }[];
  /** How many files could not be read. */
  unreadable?: number;
}

const EXCLUDED_FOR: Readonly<Record<string, string>> = {
  page_count_mismatch: '페이지 수 불일치',
  pdfium_open_failed: '일부 엔진에서 열리지 않음',
};
const TIE_WENT_TO: Readonly<Record<string, string>> = {
  larger_area: '와 동률 → 큰 판형',
  first_seen: '와 동률·면적 같음 → 먼저 나온 판형',
};

/** The size as the folder's report tells it. */
export function doubiraSizeLine({ choice, excluded = [], unreadable = 0 }: DoubiraSizeSource): string | null {
  if (!choice) return null;
  const rule = choice.tie?.length ? TIE_WENT_TO[choice.rule ?? ''] : undefined;
  const tied = rule ? `, ${choice.tie?.map(mmText).join('·')}${rule}` : '';
  const reasons = new Set(excluded.map(({ reason }) => EXCLUDED_FOR[reason] ?? reason));
  return [
    `도비라 판형: ${mmText(choice.mm)} (최다 ${choice.pages}쪽${tied})`,
    ...(excluded.length > 0 ? [`뺀 파일 ${excluded.length}개(${[...reasons].join('·')})`] : []),
    ...(unreadable > 0 ? [`읽지 못한 파일 ${unreadable}개`] : []),
  ].join(' · ');
}

export function mmText([width, height]: readonly [number, number]): string {
  return `${Math.round(width)}×${Math.round(height)}mm`;
}
