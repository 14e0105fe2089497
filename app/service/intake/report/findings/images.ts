/** Damaged pictures, and what was mended in the file when it was opened. */
import type { DamagedImage, ImageCheck } from '../../../../shared/intake/inspectCommand.ts';
import type { IntakeFinding } from '../../../../shared/intake/inspection.ts';
import { inBrackets, pageList, pctText } from '../text.ts';
import type { Line, Lines } from './Fixes.ts';

/**
 * Besides the names of PDF filters it holds a few other keys, such as unreadable or
 * JPXDecode_large. A key that is not here is shown as it stands.
 */
const FILTERS: Readonly<Record<string, string>> = {
  JBIG2Decode: 'JBIG2',
  CCITTFaxDecode: 'CCITT',
  JPXDecode: 'JPEG2000',
  DCTDecode: 'JPEG',
  FlateDecode: 'Flate',
  unreadable: '읽기 실패',
  none: '필터 없음',
  CCITTFaxDecode_large: 'CCITT 너무 큼',
  JPXDecode_large: 'JPEG2000 너무 큼',
};

const GRADES: Readonly<Record<DamagedImage['grade'], string>> = {
  missing: '없음',
  partial: '일부',
  unknown: '등급 모름',
};

export function missingImages(finding: IntakeFinding<'image_missing'>): Lines {
  return {
    items: [
      `이미지 없음(${pageList(finding.pages) || '쪽 정보 없음'}) — 그 자리가 비어 인쇄됩니다. 파일 안에 이미지 데이터가 없어 고칠 수 없습니다. 고객에게 원본을 다시 받으세요`,
    ],
    detail: [imageDetail('이미지 없음', finding)],
  };
}

export function damagedImages(finding: IntakeFinding<'image_damage'>): Lines {
  return { items: damageItems(finding), detail: [imageDetail('이미지 손상', finding)] };
}

export function slightlyDamagedImages({ count, pages }: IntakeFinding<'image_damage_minor'>): Lines {
  return { detail: [`이미지 경미한 오류 ${count}개${inBrackets(pageList(pages))} — 그림은 정상으로 나옵니다`] };
}

export function unusedDamagedImages({ count }: IntakeFinding<'image_damage_unused'>): Lines {
  return { detail: [`손상 이미지 ${count}개 — 쪽에 그리지 않는 이미지라 인쇄에 영향 없습니다`] };
}

function damageItems(finding: IntakeFinding<'image_damage'>): (string | false)[] {
  const { hasPartial, partialPages, otherPages, largestPct } = splitDamage(finding);
  const where = partialPages.length ? `${pageList(partialPages)}, ` : '';
  // With no partial picture the general line stands even when no page is known; beside a partial
  // one it needs a page of its own to tell of.
  return [
    hasPartial &&
      `이미지 일부 손상(${where}아래 ${pctText(largestPct)}%까지 비었을 수 있음) — 그 부분이 회색이나 빈칸으로 인쇄될 수 있습니다. 확인하세요`,
    (otherPages.length > 0 || !hasPartial) &&
      `이미지 손상${inBrackets(pageList(otherPages))} — 해당 이미지가 깨져 나올 수 있음, 확인 필요`,
  ];
}

/** Pictures of which a part is missing are told apart from all others, also from those beyond the list. */
function splitDamage({ images, pages, max_missing_pct = 0 }: IntakeFinding<'image_damage'>) {
  const partial = images.filter(({ grade }) => grade === 'partial');
  const others = images.filter(({ grade }) => grade !== 'partial');
  // Pages of the finding that no listed picture names must come from pictures beyond the list, and
  // they go to the others. With one partial picture on page 3 and the pages 3 and 8, page 8 ends
  // up there.
  const listed = new Set(images.flatMap((image) => image.pages));
  // A partial picture may lack its share. The largest known one counts; the finding's own maximum,
  // or 0, stands in only when none is known.
  const shares = partial.map(({ missing_pct }) => missing_pct).filter((share) => share !== undefined);
  return {
    hasPartial: partial.length > 0,
    partialPages: partial.flatMap((image) => image.pages),
    otherPages: [...others.flatMap((image) => image.pages), ...pages.filter((page) => !listed.has(page))],
    largestPct: shares.length ? Math.max(...shares) : max_missing_pct,
  };
}

function imageDetail(label: string, { count, images }: { count: number; images: DamagedImage[] }): string {
  // The dots mark pictures that were counted but are not in the list.
  const more = count > images.length ? ' …' : '';
  return `${label} ${count}개: ${images.map(imageText).join(', ')}${more}`;
}

function imageText({ obj, filter, grade, missing_pct = 100, pages, use }: DamagedImage): string {
  // A missing picture without a share counts as 100 and so is not partly there; with a share of 60
  // it reads 아래 60%.
  const isPartly = grade === 'partial' || (grade === 'missing' && missing_pct < 100);
  // The grade is left out for a wholly missing picture, unless its use is unknown.
  const isPlain = grade === 'missing' && use !== 'unknown';
  const bits = [
    `객체 ${obj}`,
    FILTERS[filter] ?? filter ?? '?',
    isPartly ? `아래 ${missing_pct}%` : !isPlain && (GRADES[grade] ?? grade ?? '?'),
    use === 'unknown' && '그리는지 확인 못 함',
  ];
  return `${pageList(pages, 4) || '페이지 없음'}(${bits.filter(Boolean).join(', ')})`;
}

export function repairedStructure(finding: IntakeFinding<'structure_repaired'>): Lines {
  // Without a warning or a problem there is nothing to tell, and the empty object adds no line.
  if (!(finding.warnings || finding.deep_problems)) return {};
  const problems = finding.deep_problems ? `, 구조 검사 문제 ${finding.deep_problems}건` : '';
  return {
    items: ['파일 구조 일부 자동 복구됨 — 출력 결과 확인 권장'],
    detail: [`자동 복구: 열기 경고 ${finding.warnings}건${problems}`],
  };
}

/** No finding: how far the check of the pictures came. */
export function uncheckedImages(images: ImageCheck | undefined): Line {
  // Null also when total is 0 or absent: the negated comparison takes in both.
  if (!images || !(images.total > 0) || images.checked >= images.total) return null;
  const { total, checked, unchecked = 0, unsupported = {}, not_reached } = images;
  const kinds = Object.entries(unsupported)
    .sort(([, a], [, b]) => b - a)
    .map(([filter, count]) => `${FILTERS[filter] ?? filter} ${count}`);
  // Without a number in not_reached the remainder is taken: 10 in total, 6 checked and 3 unchecked
  // leave 1. The floor of 0 keeps numbers that overlap from giving a negative count.
  const missed = not_reached ?? Math.max(0, total - checked - unchecked);
  const reasons = [
    unchecked && `확인할 수 없는 형식 ${unchecked}개${inBrackets(kinds.join('·'))}`,
    missed && `시간 한도로 ${missed}개 못 봄`,
  ].filter(Boolean);
  return `이미지 일부 검사(${checked}/${total})${reasons.length ? `: ${reasons.join(', ')}` : ''}`;
}
