/**
 * Leaves out points of a ring x₀, y₀, x₁, y₁, … as long as the outline moves by no more than `tolerance`
 * (Douglas and Peucker's method). The ring is divided at two points far from each other, which stay.
 */
export function simplifyRing(ring: Float64Array, tolerance: number): Float64Array {
  const isKept = pointsToKeep(ring, tolerance);
  return ring.filter((_, index) => isKept[index >> 1]);
}

/** The same with how far the ring, which needs positive area, stands out of what is left of it. */
export function simplifyOutline(ring: Float64Array, tolerance: number): { simple: Float64Array; missed: number } {
  const isKept = pointsToKeep(ring, tolerance);
  const kept = Array.from(isKept.keys()).filter((index) => isKept[index]);
  const count = isKept.length;
  let missed = 0;
  for (const [at, from] of kept.entries()) {
    const to = kept[at + 1] ?? kept[0]! + count;
    const [x, y] = [ring[from * 2]!, ring[from * 2 + 1]!];
    const [dx, dy] = [ring[(to % count) * 2]! - x, ring[(to % count) * 2 + 1]! - y];
    for (let left = from + 1; left < to; left++) {
      const px = ring[(left % count) * 2]! - x;
      const py = ring[(left % count) * 2 + 1]! - y;
      const along = (px * dx + py * dy) / (dx * dx + dy * dy || 1);
      const end = Math.min(1, Math.max(0, along));
      // Beside the line between its neighbours, a point on the inner side is covered.
      if (along !== end || dx * py < dy * px) missed = Math.max(missed, Math.hypot(px - end * dx, py - end * dy));
    }
  }
  return { simple: ring.filter((_, index) => isKept[index >> 1]), missed };
}

function pointsToKeep(ring: Float64Array, tolerance: number): Uint8Array {
  const count = ring.length / 2;
  if (count < 4) return new Uint8Array(count).fill(1);
  const first = farthestFrom(ring, 0);
  const second = farthestFrom(ring, first);
  const isKept = new Uint8Array(count);
  isKept[first] = isKept[second] = 1;

  // The end of a stretch may lie beyond the ring's last point: it then goes on at the first.
  const stretches = [first, second + (second < first ? count : 0), second, first + (first < second ? count : 0)];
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
  return isKept;
}

function farthestFrom(ring: Float64Array, point: number): number {
  let farthest = 0;
  let greatest = -1;
  for (let at = 0; at < ring.length; at += 2) {
    const distance = (ring[at]! - ring[point * 2]!) ** 2 + (ring[at + 1]! - ring[point * 2 + 1]!) ** 2;
    if (distance > greatest) {
      greatest = distance;
      farthest = at / 2;
    }
  }
  return farthest;
}
