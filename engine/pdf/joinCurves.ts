import { type Curve, endOf, type Piece, reversed } from './curves.ts';

/** In points: what a plotter would not notice. */
const SMALL_GAP = 0.3;

/** Some programs draw every side of a shape by itself: what meets is put together. */
export function joinCurves(curves: readonly Curve[]): Curve[] {
  const joined = curves.filter((curve) => curve.closed);
  const open = new OpenCurves(curves.filter((curve) => !curve.closed && curve.pieces.length));
  for (let curve = open.takeLast(); curve; curve = open.takeLast()) {
    const longer = extended(curve, open);
    joined.push(longer.closed ? longer : extended(reversed(longer), open));
  }
  return joined;
}

/** Takes out of `others` what continues the curve at its end, until it is back at its start. */
function extended(curve: Curve, others: OpenCurves): Curve {
  const pieces = [...curve.pieces];
  // Lines may be shorter than the gap: one that never went away has not come back.
  let wentAway = pieces.some((piece) => leadsAway(piece, curve.start));
  for (;;) {
    const end = endOf(pieces.at(-1)!);
    const next = others.nearest(end);
    const toStart = distance(end, curve.start);
    const isBack = wentAway && toStart <= SMALL_GAP && !(next && next.gap < toStart);
    if (isBack || !next) return { ...curve, pieces, closed: isBack };
    others.take(next.curve);
    const { start, pieces: added } = next.isReversed ? reversed(next.curve) : next.curve;
    if (next.gap > 0) pieces.push(start);
    pieces.push(...added);
    wentAway ||= added.some((piece) => leadsAway(piece, curve.start));
  }
}

/** Whether a piece leads away from a place; a loop does so by its control points alone. */
function leadsAway(piece: Piece, place: Place): boolean {
  for (let at = 0; at < piece.length; at += 2) {
    if (distance([piece[at]!, piece[at + 1]!], place) > SMALL_GAP) return true;
  }
  return false;
}

interface Neighbour {
  curve: Curve;
  /** It is its end that lies near. */
  isReversed: boolean;
  gap: number;
}

/** Many thousands of lines may have to be joined: they are found by their ends, in a grid of small cells. */
class OpenCurves {
  readonly #curves: Set<Curve>;
  readonly #cells = new Map<string, Set<Curve>>();

  constructor(curves: readonly Curve[]) {
    this.#curves = new Set(curves.toReversed());
    for (const curve of curves) {
      for (const end of endsOf(curve)) {
        const cell = cellAt(end);
        this.#cells.set(cell, (this.#cells.get(cell) ?? new Set()).add(curve));
      }
    }
  }

  take(curve: Curve): void {
    this.#curves.delete(curve);
    for (const end of endsOf(curve)) this.#cells.get(cellAt(end))?.delete(curve);
  }

  takeLast(): Curve | undefined {
    const [last] = this.#curves;
    if (last) this.take(last);
    return last;
  }

  nearest(point: Place): Neighbour | undefined {
    let nearest: Neighbour | undefined;
    for (const [right, down] of AROUND) {
      for (const curve of this.#cells.get(cellAt(point, right, down)) ?? []) {
        const [toStart, toEnd] = endsOf(curve).map((end) => distance(point, end)) as [number, number];
        const gap = Math.min(toStart, toEnd);
        if (gap < (nearest?.gap ?? SMALL_GAP)) nearest = { curve, isReversed: toEnd < toStart, gap };
      }
    }
    return nearest;
  }
}

type Place = readonly [x: number, y: number];

const AROUND = [-1, 0, 1].flatMap((right) => [-1, 0, 1].map((down) => [right, down] as const));

const cellAt = ([x, y]: Place, right = 0, down = 0) =>
  `${Math.floor(x / SMALL_GAP) + right} ${Math.floor(y / SMALL_GAP) + down}`;

const endsOf = ({ start, pieces }: Curve): [Place, Place] => [start, endOf(pieces.at(-1)!)];

const distance = (one: Place, other: Place) => Math.hypot(one[0] - other[0], one[1] - other[1]);
