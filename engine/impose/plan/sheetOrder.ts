import type { ImposeEnginePreset } from '../../../app/shared/impose/imposeCommand.ts';

/** One leaf of the book as it lies on the front of a sheet. Null is a blank page. */
export interface Leaf {
  front: number | null;
  back: number | null;
  /** Where it is bound when the front stands upright. */
  spine: 'l' | 'r';
}

export interface SheetOrder {
  /** Of each sheet, one leaf for each cell, row by row. */
  sheets: Leaf[][];
  /** Pages that were added to fill the sheets. */
  blanks: number;
}

/** Which pages share a sheet, so that the folded, cut or stacked sheets are the book. */
export function orderPages(pages: readonly number[], preset: ImposeEnginePreset, cells: number): SheetOrder {
  if (!pages.length) return { sheets: [], blanks: 0 };
  if (preset.method === 'saddle') return nestSpreads(pages, preset.saddle.blank_position, cells);

  const leaves = leavesOf(pages, preset.duplex);
  const isStack = preset.method === 'cutstack';
  // One stack after the other is the book: each cell goes on where the one before it ends.
  const height = isStack ? Math.ceil(leaves.length / cells) : leaves.length;
  const sheets = Array.from({ length: height }, (_, sheet) =>
    Array.from({ length: cells }, (_, cell) => leaves[isStack ? cell * height + sheet : sheet] ?? BLANK),
  );
  const room = height * (isStack ? cells : 1) * (preset.duplex ? 2 : 1);
  return { sheets, blanks: room - pages.length };
}

const BLANK: Leaf = { front: null, back: null, spine: 'l' };

function leavesOf(pages: readonly number[], duplex: boolean): Leaf[] {
  if (!duplex) return pages.map((front) => ({ front, back: null, spine: 'l' }));
  return Array.from({ length: Math.ceil(pages.length / 2) }, (_, leaf) => ({
    front: pages[leaf * 2]!,
    back: pages[leaf * 2 + 1] ?? null,
    spine: 'l',
  }));
}

/** 8|1 with 2|7 behind it, around 6|3 with 4|5. */
function nestSpreads(
  pages: readonly number[],
  blankPosition: ImposeEnginePreset['saddle']['blank_position'],
  cells: number,
): SheetOrder {
  const blanks = (4 - (pages.length % 4)) % 4;
  // A single page is the front cover, not the back.
  const filledAt = blankPosition === 'before_back_cover' && pages.length > 1 ? pages.length - 1 : pages.length;
  const book = [...pages.slice(0, filledAt), ...Array<null>(blanks).fill(null), ...pages.slice(filledAt)];
  const last = book.length - 1;
  const sheets = Array.from({ length: book.length / 4 }, (_, sheet) => {
    const spread: Leaf[] = [
      { front: book[last - 2 * sheet]!, back: book[last - 2 * sheet - 1]!, spine: 'r' },
      { front: book[2 * sheet]!, back: book[2 * sheet + 1]!, spine: 'l' },
    ];
    return Array.from({ length: cells }, (_, cell) => spread[cell % 2]!);
  });
  return { sheets, blanks };
}
