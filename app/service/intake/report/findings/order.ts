/** The file against its order: sizes of pages, the ordered paper, the same file once more. */
import type { IntakeFinding } from '../../../../shared/intake/inspection.ts';
import { mmLength, paperLabel } from '../../../../shared/intake/orderPaper.ts';
import { inBrackets, pageList, shortName } from '../text.ts';
import type { Lines } from './Fixes.ts';

/**
 * The same text becomes a remark or an item by level alone. Up to three sizes are written out, and
 * the ellipsis depends on kinds, so its limit must stay equal to the slice: 2 kinds give two sizes
 * and no ellipsis, 5 kinds give three and " …".
 */
export function mixedPageSizes(finding: IntakeFinding<'mixed_page_sizes'>): Lines {
  const sizes = finding.top.slice(0, 3).map(([w, h, pages]) => `${w}×${h}mm ${pages}p`);
  const text = `판형 ${finding.kinds}종: ${sizes.join(', ')}${finding.kinds > 3 ? ' …' : ''}`;
  return finding.level === 'info' ? { detail: [`참고: ${text}`] } : { items: [text] };
}

type PaperMismatch = IntakeFinding<'order_paper_mismatch'>;

/**
 * An info finding gets its own gentler sentence in detail, not just another place for the same
 * one, so both builders need changing when a field does.
 */
export function otherPaper(finding: IntakeFinding<'order_paper_mismatch'>): Lines {
  return finding.level === 'info' ? { detail: [orderPaperNote(finding)] } : { items: [orderPaperItem(finding)] };
}

/**
 * Both sentences share these names, so they can't disagree about a size. A known format leads and
 * its measures follow in brackets, as in "A4(210×297)"; otherwise the measures stand alone.
 */
function papers({ paper_name, paper_w, paper_h, file_size, file_w, file_h }: PaperMismatch) {
  const size = `${mmLength(file_w)}×${mmLength(file_h)}`;
  return {
    paper: paperLabel({ name: paper_name, w: paper_w, h: paper_h }),
    file: file_size ? `${file_size}(${size})` : size,
  };
}

function orderPaperItem(finding: PaperMismatch): string {
  const { paper, file } = papers(finding);
  const { scale_pct: pct, pages, partial, diff_pages, total_pages } = finding;
  // 128 reads as enlarging and 70 as shrinking. Exactly 100, and 0 or less, say nothing, which
  // keeps a missing scale from being printed as advice.
  const scale = pct > 100 ? ` — 맞추려면 약 ${pct}% 확대` : pct > 0 && pct < 100 ? ` — 맞추려면 약 ${pct}% 축소` : '';
  const margins = finding.ratio_differs ? ' — 비율이 달라 맞추면 여백이 생깁니다' : '';
  // Page numbers are preferred; without them the share of differing pages stands in, such as "일부 쪽
  // 2/9". Either way it is printed only for a partial mismatch.
  const which = pages.length ? `다른 쪽: ${pageList(pages, 12)}` : `일부 쪽 ${diff_pages}/${total_pages}`;
  return `주문 용지 ${paper}과 파일 쪽 크기 ${file}가 다릅니다${scale}${margins}${partial ? ` (${which})` : ''}`;
}

function orderPaperNote(finding: PaperMismatch): string {
  const { paper, file } = papers(finding);
  const { partial, diff_pages, total_pages } = finding;
  // Both counts must be above zero before they are quoted, otherwise the note says only that some
  // pages differ.
  const some = diff_pages > 0 && total_pages > 0 ? `(전체 ${total_pages}쪽 중 ${diff_pages}쪽)` : '(일부 쪽)';
  return `참고: 주문 용지 ${paper}과 쪽 크기 ${file}가 다릅니다${partial ? some : ''} — ${howToFit(finding)}.`;
}

/**
 * A differing ratio is tested first, because the remaining answers all claim the same ratio.
 */
function howToFit({ ratio_differs, scale_pct: pct }: PaperMismatch): string {
  if (ratio_differs) return '비율이 달라 맞추면 여백이 생깁니다';
  if (pct > 100) return `같은 비율, ${pct}%로 늘리면 맞습니다`;
  return pct > 0 && pct < 100 ? `같은 비율, ${pct}%로 줄이면 맞습니다` : '같은 비율입니다';
}

const PLACES = { parent: '상위 폴더', reaccept: '앞선 재접수 폴더' } as const;

/**
 * Builds the description from whatever is known. A date is shown only together with a time and a
 * known place, so "3/5 10:20 제출분, 상위 폴더" shortens to "10:20 제출분" without the place. Without an
 * earlier name the whole description is dropped and the bare sentence remains.
 */
export function sameFile(finding: IntakeFinding<'same_file_in_folder'>): Lines {
  const { earlier_name, earlier_time, earlier_date, earlier_kind, earlier_where } = finding;
  const where = earlier_where && PLACES[earlier_where];
  const date = where && earlier_date ? `${earlier_date} ` : '';
  const time = earlier_time && `${date}${earlier_time} ${earlier_kind === 'submitted' ? '제출분' : '받은 파일'}`;
  const when = inBrackets([time, where].filter(Boolean).join(', '));
  const name = earlier_name ? ` — ${shortName(earlier_name)}${when}` : '';
  return { items: [`같은 주문에 같은 파일이 이미 있습니다${name}`] };
}
