import type { Extent, ImposeLayout } from '../../app/shared/impose/imposeCommand.ts';
import type { FlipAxis } from '../../app/shared/impose/preset.ts';

/** A page as it is found on one side of a printed sheet. */
export interface PrintedPage {
  page: number;
  /** Its middle, from the top left of that side. */
  x: number;
  y: number;
  /** Where its head points, in degrees clockwise from the head of the sheet. */
  head: number;
}

interface Leaf {
  front: number | null;
  back: number | null;
  head: number;
}

/**
 * Does with the pages of an imposed PDF what a bookbinder does with the sheets, and answers the pages of each book as
 * they are read. Null is a blank page. Throws where a leaf has its sides out of register, or one of them upside down.
 */
export function foldSheets(
  faces: readonly PrintedPage[][],
  { method, flip_axis, sheet, duplex }: Pick<ImposeLayout, 'method' | 'flip_axis' | 'sheet' | 'duplex'>,
): (number | null)[][] {
  const fronts = duplex ? faces.filter((_, at) => at % 2 === 0) : faces;
  const seenThrough = fronts.map((front, at) => {
    const back = duplex ? faces[at * 2 + 1]! : [];
    return { front, back: back.map((page) => throughPaper(page, sheet, flip_axis)) };
  });
  const places = findPlaces(seenThrough.flatMap(({ front, back }) => [...front, ...back]));
  const piles = places.map((place) => seenThrough.map((printed) => leafAt(place, printed)));

  if (method === 'saddle') {
    const [left, right] = [0, 1].map((side) => piles.filter((_, at) => at % 2 === side));
    return left!.map((pile, copy) => nest(pile, right![copy]!));
  }
  const books = piles.map((pile) => pile.flatMap(({ front, back }) => [front, back]));
  return method === 'cutstack' ? [books.flat()] : books;
}

/** What is printed on the back, as it lies when one looks at the front. */
function throughPaper(page: PrintedPage, sheet: Extent, axis: FlipAxis): PrintedPage {
  return axis === 'vertical'
    ? { ...page, x: sheet.w - page.x, head: (360 - page.head) % 360 }
    : { ...page, y: sheet.h - page.y, head: (540 - page.head) % 360 };
}

type Place = Pick<PrintedPage, 'x' | 'y'>;

const distance = (one: Place, other: Place) => Math.hypot(one.x - other.x, one.y - other.y);

/** Pages of one pile lie above one another, but for the creep. Row by row, as piles are gathered. */
function findPlaces(pages: readonly Place[]): Place[] {
  const places: Place[] = [];
  for (const page of pages) {
    if (!places.some((place) => distance(place, page) < 15)) places.push(page);
  }
  return places.sort((one, other) => (Math.abs(one.y - other.y) < 15 ? one.x - other.x : one.y - other.y));
}

function leafAt(place: Place, printed: Record<'front' | 'back', PrintedPage[]>): Leaf {
  const [front, back] = [printed.front, printed.back].map((side) => side.find((page) => distance(place, page) < 15));
  if (front && back && (distance(front, back) > 0.5 || front.head !== back.head)) {
    throw new Error(`Page ${back.page} doesn't lie behind page ${front.page}`);
  }
  return { front: front?.page ?? null, back: back?.page ?? null, head: (front ?? back)?.head ?? 0 };
}

/** The first sheet is the outermost; its right half is read first, its left half last. */
function nest(left: readonly Leaf[], right: readonly Leaf[]): (number | null)[] {
  const wrong = [...left, ...right].find(({ head }) => head !== 0);
  if (wrong) throw new Error(`Pages ${wrong.front} and ${wrong.back} stand upside down`);
  return [
    ...right.flatMap(({ front, back }) => [front, back]),
    ...left.toReversed().flatMap(({ front, back }) => [back, front]),
  ];
}
