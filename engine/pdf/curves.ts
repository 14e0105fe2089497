import type { Matrix } from './mupdf.ts';

/** Where a line goes to, or the two handles and the end of a Bézier curve. */
export type Piece = [x: number, y: number] | [x1: number, y1: number, x2: number, y2: number, x: number, y: number];

/** Lines and Bézier curves drawn in one go. */
export interface Curve {
  start: [x: number, y: number];
  pieces: Piece[];
  closed: boolean;
}

export const endOf = (piece: Piece): [x: number, y: number] => [piece.at(-2)!, piece.at(-1)!];

export function transformed({ start, pieces, closed }: Curve, [a, b, c, d, e, f]: Matrix): Curve {
  const move = <Numbers extends number[]>(numbers: Numbers) =>
    numbers.map((value, at) =>
      at % 2 ? b * numbers[at - 1]! + d * value + f : a * value + c * numbers[at + 1]! + e,
    ) as Numbers;
  return { start: move(start), pieces: pieces.map(move), closed };
}

export function reversed({ start, pieces, closed }: Curve): Curve {
  const ends = [start, ...pieces.map(endOf)];
  return {
    start: ends.at(-1)!,
    pieces: pieces
      .map((piece, index): Piece => {
        const [x1, y1, x2, y2] = piece;
        return piece.length === 2 ? ends[index]! : [x2!, y2!, x1, y1, ...ends[index]!];
      })
      .reverse(),
    closed,
  };
}

/** The curve as a ring of points x₀, y₀, x₁, y₁, …, each Bézier curve divided into `samples` lines. */
export function toRing({ start, pieces }: Curve, samples: number): Float64Array {
  const ring = [...start];
  let [x0, y0] = start;
  for (const piece of pieces) {
    if (piece.length === 6) {
      const [x1, y1, x2, y2, x3, y3] = piece;
      for (let step = 1; step < samples; step++) {
        const t = step / samples;
        const s = 1 - t;
        const [w0, w1, w2, w3] = [s * s * s, 3 * s * s * t, 3 * s * t * t, t * t * t] as const;
        ring.push(w0 * x0 + w1 * x1 + w2 * x2 + w3 * x3, w0 * y0 + w1 * y1 + w2 * y2 + w3 * y3);
      }
    }
    [x0, y0] = endOf(piece);
    ring.push(x0, y0);
  }
  return Float64Array.from(ring);
}

/** The lines between the points of a ring x₀, y₀, x₁, y₁, … */
export function toCurve([x = 0, y = 0, ...rest]: Float64Array): Curve {
  const pieces = Array.from({ length: rest.length / 2 }, (_, at): Piece => [rest[2 * at]!, rest[2 * at + 1]!]);
  return { start: [x, y], pieces, closed: true };
}

/** How far a curve can lie from the lines into which `toRing` divides it. */
export function deviationOf({ start, pieces }: Curve, samples: number): number {
  let greatest = 0;
  let [x0, y0] = start;
  for (const piece of pieces) {
    if (piece.length === 6) {
      const [x1, y1, x2, y2, x3, y3] = piece;
      const bend = Math.max(
        Math.hypot(x0 - 2 * x1 + x2, y0 - 2 * y1 + y2),
        Math.hypot(x1 - 2 * x2 + x3, y1 - 2 * y2 + y3),
      );
      greatest = Math.max(greatest, (6 * bend) / 8 / samples ** 2);
    }
    [x0, y0] = endOf(piece);
  }
  return greatest;
}
