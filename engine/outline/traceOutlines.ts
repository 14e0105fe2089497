/** Soft shadows end where they can hardly be seen. */
export const VISIBLE = 32;

/**
 * The borders of what is visible in a picture, as rings x₀, y₀, x₁, y₁, … in pixels: around a piece clockwise, around
 * a hole the other way. The picture has one byte a pixel, and a frame of zeros lies around its `width` × `height`.
 * Walks along each border with the drawn side to the right; where it lies between two pixels follows from their values.
 */
export function traceOutlines(opacity: Uint8Array, width: number, height: number): Float64Array[] {
  const rowLength = width + 2;
  const isDrawn = (at: number) => opacity[at]! >= VISIBLE;
  const seen = new Uint8Array(opacity.length);
  const rings: Float64Array[] = [];
  for (let first = rowLength + 1; first < rowLength * (height + 1); first++) {
    if (seen[first] || !isDrawn(first) || isDrawn(first - 1)) continue;
    const ring: number[] = [];
    let inside = first;
    let outside = first - 1;
    do {
      if (outside === inside - 1) seen[inside] = 1;
      const share = (VISIBLE - opacity[outside]!) / (opacity[inside]! - opacity[outside]!);
      // Pixels are measured at their middle, and the frame is one pixel wide.
      const x = (outside % rowLength) + share * ((inside % rowLength) - (outside % rowLength));
      const y =
        Math.floor(outside / rowLength) + share * (Math.floor(inside / rowLength) - Math.floor(outside / rowLength));
      ring.push(x - 0.5, y - 0.5);

      const ahead = stepAhead(inside - outside, rowLength);
      if (!isDrawn(inside + ahead)) {
        outside = inside + ahead;
      } else if (!isDrawn(outside + ahead)) {
        inside += ahead;
        outside += ahead;
      } else {
        inside = outside + ahead;
      }
    } while (inside !== first || outside !== first - 1);
    rings.push(Float64Array.from(ring));
  }
  return rings;
}

/** From the step that leads inside to the one that leads on: a quarter turn to the left. */
function stepAhead(inward: number, rowLength: number): number {
  if (inward === 1) return -rowLength;
  if (inward === -rowLength) return -1;
  return inward === -1 ? rowLength : 1;
}
