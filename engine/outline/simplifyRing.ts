/**
 * Leaves out points of a ring x₀, y₀, x₁, y₁, … as long as the outline moves by no more than `tolerance`
 * (Douglas and Peucker's method). It keeps its box: the ring is divided at its outermost points, which stay.
 */
export function simplifyRing(ring: Float64Array, tolerance: number): Float64Array {
  const count = ring.length / 2;
  if (count < 4) return ring;
  const isKept = new Uint8Array(count);
  const outermost = outermostPoints(ring);
  for (const point of outermost) isKept[point] = 1;

  // The end of a stretch may lie beyond the ring's last point: it then goes on at the first.
  const stretches = outermost.flatMap((point, at) => [point, outermost[at + 1] ?? outermost[0]! + count]);
  while (stretches.length) {
    const to = stretches.pop()!;
    const from = stretches.pop()!;
    const x = ring[(from % count) * 2]!;
    const y = ring[(from % count) * 2 + 1]!;
    const dx = ring[(to % count) * 2]! - x;
    const dy = ring[(to % count) * 2 + 1]! - y;
    const squaredLength = dx * dx + dy * dy;
    let farthest = -1;
    let greatest = tolerance * tolerance;
    for (let at = from + 1; at < to; at++) {
      const px = ring[(at % count) * 2]! - x;
      const py = ring[(at % count) * 2 + 1]! - y;
      const along = squaredLength ? Math.min(1, Math.max(0, (px * dx + py * dy) / squaredLength)) : 0;
      const distance = (px - along * dx) ** 2 + (py - along * dy) ** 2;
      if (distance > greatest) {
        greatest = distance;
        farthest = at;
      }
    }
    if (farthest < 0) continue;
    isKept[farthest % count] = 1;
    stretches.push(from, farthest, farthest, to);
  }
  return ring.filter((_, index) => isKept[index >> 1]);
}

/** One on each side of the ring, in its order. */
function outermostPoints(ring: Float64Array): number[] {
  const found = [0, 0, 0, 0];
  for (let at = 0; at < ring.length; at += 2) {
    const [x, y] = [ring[at]!, ring[at + 1]!];
    if (x < ring[found[0]!]!) found[0] = at;
    if (x > ring[found[1]!]!) found[1] = at;
    if (y < ring[found[2]! + 1]!) found[2] = at;
    if (y > ring[found[3]! + 1]!) found[3] = at;
  }
  return [...new Set(found)].map((at) => at / 2).sort((a, b) => a - b);
}
