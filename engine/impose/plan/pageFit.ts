import { SIZE_MATCH_TOL_MM, sameSize } from '../../../app/shared/impose/bookSizes.ts';
import type { Area, Extent, ImposeStop, PageChoice } from '../../../app/shared/impose/imposeCommand.ts';
import type { BookPage } from '../book.ts';
import {
  edgesAround,
  grown,
  growthInto,
  hasShapeOf,
  overlapOf,
  turnedExtent,
  turnedWithPage,
  wholeOf,
} from './areas.ts';
import type { BookFormat } from './bookFormat.ts';
import type { PageSize } from './pageSize.ts';

/** How a page lies in its cell: from the top left of the cell, while that stands upright. */
export interface PageFit {
  /** Clockwise. */
  turn: 0 | 90;
  /** Where the visible page lands, */
  place: Area;
  /** and what may be printed of it, bleed included. */
  printed: Area;
  /** The finished page is larger than the cell. */
  overflow: boolean;
}

export interface FittedPage {
  page: number;
  fit: PageFit;
  /** Why the page can't be printed before the user has chosen. */
  stop?: ImposeStop;
  /** What was chosen for it. */
  choice?: PageChoice;
}

/** Pages unlike the others go where the user wants them, or stop the run. Those left out are in here too. */
export function fitPages(
  pages: readonly BookPage[],
  format: BookFormat,
  choices: Record<string, PageChoice>,
): FittedPage[] {
  const { cell, sizes, usual, scale } = format;
  return pages.map(({ visible }, at) => {
    const [page, size] = [at + 1, sizes[at]!];
    const lay = (growth: number, turn: PageFit['turn'] = 0) => layInCell(visible, size, format, growth, turn);
    if (usual.has(page)) return { page, fit: lay(scale) };
    const { finished } = size;
    if (sameSize(finished, cell)) return { page, fit: lay(1) };

    const { code, options } = whatHelps(finished, cell);
    const choice = options.find((option) => option === choices[page]);
    if (!choice) {
      const values = { ...finished, base_w: cell.w, base_h: cell.h };
      return { page, fit: lay(1), stop: { code, page, options, values } };
    }
    const isTurned = choice === 'rotate90' || choice === 'rotate';
    const isScaled = choice !== 'rotate90' && choice !== 'center';
    const growth = isScaled ? growthInto(cell, isTurned ? turnedExtent(finished) : finished) : 1;
    return { page, fit: lay(growth, isTurned ? 90 : 0), choice };
  });
}

/** The best comes first. */
function whatHelps(page: Extent, cell: Extent): Pick<ImposeStop, 'code'> & { options: PageChoice[] } {
  const turned = turnedExtent(page);
  const isBetterTurned = growthInto(cell, turned) > growthInto(cell, page) * 1.001;
  if (fitsInto(cell, page)) {
    const scaled: PageChoice[] = isBetterTurned ? ['rotate', 'scale_up'] : ['scale_up'];
    const best = hasShapeOf(cell, isBetterTurned ? turned : page);
    return { code: 'mixed_smaller', options: best ? [...scaled, 'center', 'skip'] : ['center', ...scaled, 'skip'] };
  }
  const code = page.w > page.h && cell.h > cell.w ? 'mixed_landscape' : 'mixed_larger';
  if (!isBetterTurned) return { code, options: ['scale_down', 'center', 'skip'] };
  const asItIs: PageChoice[] = fitsInto(cell, turned) ? ['rotate90'] : [];
  const scaled: PageChoice[] = sameSize(turned, cell) ? [] : ['rotate'];
  return { code, options: [...asItIs, ...scaled, 'scale_down', 'skip'] };
}

const fitsInto = (cell: Extent, { w, h }: Extent) => w <= cell.w + SIZE_MATCH_TOL_MM && h <= cell.h + SIZE_MATCH_TOL_MM;

function layInCell(
  visible: Extent,
  { trim, printable }: PageSize,
  { cell, bleed }: BookFormat,
  growth: number,
  turn: PageFit['turn'],
): PageFit {
  const asTurned = (area: Area) => (turn ? turnedWithPage(area, visible.h) : area);
  const finished = asTurned(trim);
  const [middleX, middleY] = [finished.x + finished.w / 2, finished.y + finished.h / 2];
  const onCell = (area: Area): Area => {
    const { x, y, w, h } = asTurned(area);
    return {
      x: cell.w / 2 + (x - middleX) * growth,
      y: cell.h / 2 + (y - middleY) * growth,
      w: w * growth,
      h: h * growth,
    };
  };
  const cut = onCell(trim);
  const beyond = edgesAround(wholeOf(cell), cut);
  // A page that ends inside the cell ends at its own trim line: its bleed would show.
  const bleedAt = (edge: number) => (edge >= -SIZE_MATCH_TOL_MM ? bleed : 0);
  const withBleed = grown(cut, {
    left: bleedAt(beyond.left),
    top: bleedAt(beyond.top),
    right: bleedAt(beyond.right),
    bottom: bleedAt(beyond.bottom),
  });
  return {
    turn,
    place: onCell(wholeOf(visible)),
    printed: overlapOf(withBleed, onCell(printable)),
    overflow: growthInto(cell, cut) < 0.999 && !fitsInto(cell, cut),
  };
}
