import { floats, floatsFrom } from './memory.ts';
import { boxOf, doubleArea, type Ring, ringContains } from './ring.ts';

/**
 * A convex piece from inside a shape, cut into level stripes. Two cores overlap sooner than an outline is unrolled, so
 * most positions are ruled out by them alone; only what they leave open needs the no-fit polygon itself.
 */
export interface Core {
  top: number;
  bottom: number;
  /** The ends of the piece at STRIPES + 1 heights from top to bottom. */
  left: Float64Array;
  right: Float64Array;
}

const STRIPES = 16;

export function coreOf(ring: Ring): Core | null {
  const centre = innermostPoint(ring);
  if (!centre) return null;
  const piece = convexPieceAround(ring, centre.x, centre.y);
  const { minY: top, maxY: bottom } = boxOf(piece);
  const core: Core = { top, bottom, left: floats(STRIPES + 1), right: floats(STRIPES + 1) };
  for (let i = 0; i <= STRIPES; i++) {
    const y = i < STRIPES ? top + ((bottom - top) * i) / STRIPES : bottom;
    let left = Infinity;
    let right = -Infinity;
    for (let p = 0, q = piece.length - 2; p < piece.length; q = p, p += 2) {
      const py = piece[p + 1]!;
      const qy = piece[q + 1]!;
      if ((py < y && qy < y) || (py > y && qy > y)) continue;
      const x = py === qy ? piece[p]! : piece[p]! + ((piece[q]! - piece[p]!) * (y - py)) / (qy - py);
      left = Math.min(left, x, py === qy ? piece[q]! : x);
      right = Math.max(right, x, py === qy ? piece[q]! : x);
    }
    core.left[i] = left;
    core.right[i] = right;
  }
  return core;
}

/** The core as it reaches when the part must keep `distance` from others. */
export function widened(core: Core, distance: number): Core {
  const halfWidth = (i: number) => distance * Math.sqrt(Math.max(0, 1 - ((2 * i) / STRIPES - 1) ** 2));
  return {
    top: core.top - distance,
    bottom: core.bottom + distance,
    left: floatsFrom(Array.from(core.left, (x, i) => x - halfWidth(i))),
    right: floatsFrom(Array.from(core.right, (x, i) => x + halfWidth(i))),
  };
}

/** The answer of `coresCover`: the stretch of positions, relative to the obstacle's, that are barred. */
export const covered = { from: 0, to: 0 };

/** Whether an obstacle's core bars a part's core from some positions at all heights between `top` and `bottom`. */
export function coresCover(obstacle: Core, part: Core, top: number, bottom: number): boolean {
  const first = obstacle.top - part.bottom;
  const last = obstacle.bottom - part.top;
  if (top < first || bottom > last) return false;
  const perUnit = STRIPES / (last - first);
  const a = (top - first) * perUnit;
  const b = (bottom - first) * perUnit;
  const i = Math.min(a | 0, STRIPES - 1);
  const j = Math.min(b | 0, STRIPES - 1);
  const f = a - i;
  const g = b - j;
  const { left, right } = obstacle;
  const partLeft = part.left;
  const partRight = part.right;
  // Both pieces are convex: what is barred at both ends is barred in between.
  covered.from = Math.max(
    (left[i]! - partRight[STRIPES - i]!) * (1 - f) + (left[i + 1]! - partRight[STRIPES - i - 1]!) * f,
    (left[j]! - partRight[STRIPES - j]!) * (1 - g) + (left[j + 1]! - partRight[STRIPES - j - 1]!) * g,
  );
  covered.to = Math.min(
    (right[i]! - partLeft[STRIPES - i]!) * (1 - f) + (right[i + 1]! - partLeft[STRIPES - i - 1]!) * f,
    (right[j]! - partLeft[STRIPES - j]!) * (1 - g) + (right[j + 1]! - partLeft[STRIPES - j - 1]!) * g,
  );
  return covered.from < covered.to;
}

/** Short-lived and short, hence a plain list: x0, y0, x1, y1, … */
type ConvexRing = number[];

function innermostPoint(ring: Ring): { x: number; y: number } | null {
  const { minX, minY, maxX, maxY } = boxOf(ring);
  const cells = 8;
  let best = null;
  let bestRoom = 0;
  for (let row = 1; row < cells; row++) {
    for (let column = 1; column < cells; column++) {
      const x = minX + ((maxX - minX) * column) / cells;
      const y = minY + ((maxY - minY) * row) / cells;
      const room = squaredDistance(ring, x, y, bestRoom);
      if (room > bestRoom && ringContains(ring, x, y)) {
        bestRoom = room;
        best = { x, y };
      }
    }
  }
  return best;
}

/** To the nearest edge; gives up with 0 as soon as it is not above `least`. */
function squaredDistance(ring: Ring, x: number, y: number, least: number): number {
  let nearest = Infinity;
  for (let i = 0, j = ring.length - 2; i < ring.length; j = i, i += 2) {
    const { dx, dy } = towards(ring[j]!, ring[j + 1]!, ring[i]!, ring[i + 1]!, x, y);
    nearest = Math.min(nearest, dx * dx + dy * dy);
    if (nearest <= least) return 0;
  }
  return nearest;
}

/** From (x, y) to the nearest point of a segment. */
function towards(ax: number, ay: number, bx: number, by: number, x: number, y: number): { dx: number; dy: number } {
  const ux = bx - ax;
  const uy = by - ay;
  const t = Math.min(1, Math.max(0, ((x - ax) * ux + (y - ay) * uy) / (ux * ux + uy * uy || 1)));
  return { dx: ax + t * ux - x, dy: ay + t * uy - y };
}

/**
 * Starts with the bounding box and cuts off, along one line for each edge of the outline that still runs through the
 * piece, the side away from the centre.
 */
function convexPieceAround(ring: Ring, x: number, y: number): ConvexRing {
  const { minX, minY, maxX, maxY } = boxOf(ring);
  let piece: ConvexRing = [minX, minY, maxX, minY, maxX, maxY, minX, maxY];
  const edges = [];
  for (let i = 0, j = ring.length - 2; i < ring.length; j = i, i += 2) {
    const { dx, dy } = towards(ring[j]!, ring[j + 1]!, ring[i]!, ring[i + 1]!, x, y);
    edges.push({ i, j, distance: dx * dx + dy * dy });
  }
  edges.sort((a, b) => a.distance - b.distance || a.i - b.i);
  for (const { i, j } of edges) {
    const part = clippedSegment(piece, ring[j]!, ring[j + 1]!, ring[i]!, ring[i + 1]!);
    if (!part) continue;
    const { dx, dy } = towards(part.ax, part.ay, part.bx, part.by, x, y);
    const across = cutOff(piece, x + dx, y + dy, dx, dy);
    // Along the edge itself is the other way; the one that leaves more wins.
    const nx = part.by - part.ay;
    const ny = part.ax - part.bx;
    const sign = nx * (part.ax - x) + ny * (part.ay - y) < 0 ? -1 : 1;
    const along = cutOff(piece, part.ax, part.ay, nx * sign, ny * sign);
    piece = doubleArea(along) > doubleArea(across) ? along : across;
  }
  return piece;
}

/** What of a segment lies truly inside a convex ring. */
function clippedSegment(ring: ConvexRing, ax: number, ay: number, bx: number, by: number) {
  let from = 0;
  let to = 1;
  for (let i = 0, j = ring.length - 2; i < ring.length; j = i, i += 2) {
    const ux = ring[i]! - ring[j]!;
    const uy = ring[i + 1]! - ring[j + 1]!;
    const length = Math.hypot(ux, uy);
    if (length < 1e-9) continue;
    const a = (ux * (ay - ring[j + 1]!) - uy * (ax - ring[j]!)) / length - 1e-7;
    const b = (ux * (by - ring[j + 1]!) - uy * (bx - ring[j]!)) / length - 1e-7;
    if (a <= 0 && b <= 0) return null;
    if (a < 0) from = Math.max(from, a / (a - b));
    if (b < 0) to = Math.min(to, a / (a - b));
    if (from >= to) return null;
  }
  return { ax: ax + from * (bx - ax), ay: ay + from * (by - ay), bx: ax + to * (bx - ax), by: ay + to * (by - ay) };
}

/** A convex ring without what lies beyond the line through (x, y) in direction (nx, ny). */
function cutOff(ring: ConvexRing, x: number, y: number, nx: number, ny: number): ConvexRing {
  const kept: number[] = [];
  let px = ring[ring.length - 2]!;
  let py = ring[ring.length - 1]!;
  let before = (px - x) * nx + (py - y) * ny;
  for (let i = 0; i < ring.length; i += 2) {
    const qx = ring[i]!;
    const qy = ring[i + 1]!;
    const beyond = (qx - x) * nx + (qy - y) * ny;
    if (before > 0 !== beyond > 0) {
      const t = before / (before - beyond);
      kept.push(px + t * (qx - px), py + t * (qy - py));
    }
    if (beyond <= 0) kept.push(qx, qy);
    px = qx;
    py = qy;
    before = beyond;
  }
  return kept;
}
