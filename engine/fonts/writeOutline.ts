/**
 * Encodes the contours of a glyph as a simple TrueType outline: contour count and box, contour
 * ends, flags, then all x and all y as differences. A repeated end point is removed first, and
 * contours left with fewer than three points are dropped, as they enclose nothing.
 */
export type Contour = { x: number; y: number; isOnCurve: boolean }[];

/** A glyph as TrueType describes it, from contours in whole units; nothing for a blank. */
export function writeOutline(contours: readonly Contour[]): Buffer {
  const closed = contours.map(withoutDoubleEnd).filter((contour) => contour.length > 2);
  const points = closed.flat();
  if (!points.length) return Buffer.alloc(0);
  const [xs, ys] = [points.map(({ x }) => x), points.map(({ y }) => y)];
  // Ten bytes for count and box, two for each contour's end, and two that stay zero: the length of
  // the instructions.
  const head = Buffer.alloc(12 + 2 * closed.length);
  const box = [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
  head.writeInt16BE(closed.length, 0);
  for (const [at, value] of box.entries()) head.writeInt16BE(value, 2 + 2 * at);
  let end = -1;
  // Ends are indexes of last points: contours of 4 and 3 points give 3 and 6.
  for (const [at, contour] of closed.entries()) head.writeUInt16BE((end += contour.length), 10 + 2 * at);
  // Only the lowest bit is used. With the others clear, a reader expects two bytes for every
  // coordinate, as `steps` writes them.
  const flags = Buffer.from(points.map(({ isOnCurve }) => (isOnCurve ? 1 : 0)));
  return padded(Buffer.concat([head, flags, steps(xs), steps(ys)]));
}

/** The last point of a contour leads to the first by itself. */
function withoutDoubleEnd(contour: Contour): Contour {
  const [first, last] = [contour[0], contour.at(-1)];
  return contour.length > 1 && first!.x === last!.x && first!.y === last!.y ? contour.slice(0, -1) : contour;
}

function steps(values: readonly number[]): Buffer {
  const written = Buffer.alloc(2 * values.length);
  // The values 100, 250, 200 become 100, 150, -50. Differences run on across contours, and one
  // beyond 16 bits with sign throws.
  for (const [at, value] of values.entries()) written.writeInt16BE(value - (values[at - 1] ?? 0), 2 * at);
  return written;
}

export const padded = (data: Buffer) =>
  data.length % 4 ? Buffer.concat([data, Buffer.alloc(4 - (data.length % 4))]) : data;
