/*
 * Decides whether an outline shares area with an obstacle, using plain arithmetic where that is
 * certain and the clipping library where it is not. A single obstacle outline goes through a
 * comparison of boxes, then of nearby edges, then of one point of each outline. That comparison
 * answers "touching" whenever it cannot be sure, and only then, or for an obstacle of several
 * outlines, is the shared area measured.
 */
import { intersect } from './clipper.ts';
import { type Path, signedArea } from './path.ts';
import type { Box } from './polygon.ts';

/** Contacts closer than this many integer units are left to the clipping library, which measures the shared area. */
const TOUCH = 2;

/** True when `path` and the region of `obstacle` share more than one square unit: touching is no overlap. */
export function overlaps(path: Path, obstacle: readonly Path[]): boolean {
  if (obstacle.length === 0) return false;
  if (obstacle.length === 1) {
    const answer = compare(path, obstacle[0]!);
    if (answer !== 'touching') return answer === 'overlapping';
  }
  return intersect([path], obstacle).some((piece) => Math.abs(signedArea(piece)) > 1);
}

/** Settles all but the closest contacts without clipping, which costs a hundred times as much. */
function compare(one: Path, other: Path): 'apart' | 'touching' | 'overlapping' {
  // Fewer than three points enclose nothing, so the edge tests do not apply.
  if (one.length < 6 || other.length < 6) return 'touching';
  const box = commonBox(one, other);
  if (!box) return 'apart';
  const oneEdges = edgesWithin(box, one);
  const otherEdges = edgesWithin(box, other);
  let touching = false;
  for (let at = 0; at < oneEdges.length; at += 4) {
    const ax = oneEdges[at]!;
    const ay = oneEdges[at + 1]!;
    const bx = oneEdges[at + 2]!;
    const by = oneEdges[at + 3]!;
    const minX = Math.min(ax, bx) - TOUCH;
    const maxX = Math.max(ax, bx) + TOUCH;
    const minY = Math.min(ay, by) - TOUCH;
    const maxY = Math.max(ay, by) + TOUCH;
    // The cross products below are distance times edge length. Width plus height is at least that
    // length, so exceeding this bound proves a distance above TOUCH without a square root. For an
    // edge from 0, 0 to 10, 0 the bound is 20: a point at y = 3 gives 30 and is clear.
    const nearAB = TOUCH * (Math.abs(bx - ax) + Math.abs(by - ay));
    for (let from = 0; from < otherEdges.length; from += 4) {
      const cx = otherEdges[from]!;
      const dx = otherEdges[from + 2]!;
      if ((cx < minX && dx < minX) || (cx > maxX && dx > maxX)) continue;
      const cy = otherEdges[from + 1]!;
      const dy = otherEdges[from + 3]!;
      if ((cy < minY && dy < minY) || (cy > maxY && dy > maxY)) continue;

      const c = (bx - ax) * (cy - ay) - (by - ay) * (cx - ax);
      const d = (bx - ax) * (dy - ay) - (by - ay) * (dx - ax);
      if ((c > nearAB && d > nearAB) || (c < -nearAB && d < -nearAB)) continue;
      const nearCD = TOUCH * (Math.abs(dx - cx) + Math.abs(dy - cy));
      const a = (dx - cx) * (ay - cy) - (dy - cy) * (ax - cx);
      const b = (dx - cx) * (by - cy) - (dy - cy) * (bx - cx);
      if ((a > nearCD && b > nearCD) || (a < -nearCD && b < -nearCD)) continue;
      // Pairs with both ends clear on one side were skipped above, so four clear ends mean that
      // each edge has the other's ends on opposite sides.
      const crossing = Math.abs(a) > nearCD && Math.abs(b) > nearCD && Math.abs(c) > nearAB && Math.abs(d) > nearAB;
      if (crossing) return 'overlapping';
      // The search goes on, because a later pair may cross plainly and save the clipping.
      touching = true;
    }
  }
  if (touching) return 'touching';
  // With no edges close to each other, the outlines are either apart or one lies wholly within the
  // other, so one point of each settles it.
  return contains(other, one[0]!, one[1]!) || contains(one, other[0]!, other[1]!) ? 'overlapping' : 'apart';
}

function commonBox(one: Path, other: Path): Box | undefined {
  const a = boxOf(one);
  const b = boxOf(other);
  // Widened on both sides, so boxes up to 4 units apart still count as near: ends at 100 and 103
  // give 101 to 102.
  const box = {
    minX: Math.max(a.minX, b.minX) - TOUCH,
    minY: Math.max(a.minY, b.minY) - TOUCH,
    maxX: Math.min(a.maxX, b.maxX) + TOUCH,
    maxY: Math.min(a.maxY, b.maxY) + TOUCH,
  };
  return box.minX > box.maxX || box.minY > box.maxY ? undefined : box;
}

function boxOf(path: Path): Box {
  let minX = path[0]!;
  let minY = path[1]!;
  let maxX = minX;
  let maxY = minY;
  for (let at = 2; at < path.length; at += 2) {
    const x = path[at]!;
    const y = path[at + 1]!;
    if (x < minX) minX = x;
    else if (x > maxX) maxX = x;
    if (y < minY) minY = y;
    else if (y > maxY) maxY = y;
  }
  return { minX, minY, maxX, maxY };
}

/** Both ends of every edge that reaches into the box. */
function edgesWithin({ minX, minY, maxX, maxY }: Box, path: Path): number[] {
  const edges: number[] = [];
  // Starting from the last point includes the edge that closes the outline.
  let fromX = path[path.length - 2]!;
  let fromY = path[path.length - 1]!;
  for (let at = 0; at < path.length; at += 2) {
    const x = path[at]!;
    const y = path[at + 1]!;
    const beside = (x < minX && fromX < minX) || (x > maxX && fromX > maxX);
    if (!beside && !((y < minY && fromY < minY) || (y > maxY && fromY > maxY))) edges.push(fromX, fromY, x, y);
    fromX = x;
    fromY = y;
  }
  return edges;
}

/** For points that are known to lie clear of the outline. One that was drawn twice still counts as a whole. */
function contains(path: Path, x: number, y: number): boolean {
  let windings = 0;
  let fromX = path[path.length - 2]!;
  let fromY = path[path.length - 1]!;
  for (let at = 0; at < path.length; at += 2) {
    const toX = path[at]!;
    const toY = path[at + 1]!;
    // An end exactly at height y counts as not beyond it, so a shared corner is not counted twice,
    // and a level edge never reaches the division.
    const crosses = fromY > y !== toY > y && x < fromX + ((y - fromY) / (toY - fromY)) * (toX - fromX);
    if (crosses) windings += toY > fromY ? 1 : -1;
    fromX = toX;
    fromY = toY;
  }
  return windings !== 0;
}
