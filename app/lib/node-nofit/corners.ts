import type { Barrier } from './barrier.ts';
import type { Range } from './room.ts';

/** A position on the edge of a no-fit polygon counts as free when it is no deeper inside than this. */
export const DEPTH = 5e-7;
/** Positions whose x differs by less stand one above the other. */
export const SAME_X = 1e-5;

interface Point {
  x: number;
  y: number;
}

/**
 * Finds free positions exactly. The one nearest to some line is always a corner of the free region: the end of an
 * edge, or a point where two edges meet or one meets the side of the box in question.
 */
export class CornerSearch {
  private room: Barrier | null = null;
  private roomX = 0;
  private roomY = 0;
  private readonly barriers: Barrier[] = [];
  private readonly x: number[] = [];
  private readonly y: number[] = [];
  /** Four numbers an edge, and which barrier it belongs to. */
  private readonly edges: number[] = [];
  private readonly owners: number[] = [];

  constructor(private readonly depth = DEPTH) {}

  clear(): void {
    this.room = null;
    this.barriers.length = 0;
    this.x.length = 0;
    this.y.length = 0;
  }

  setRoom(barrier: Barrier, x: number, y: number): void {
    this.room = barrier;
    this.roomX = x;
    this.roomY = y;
  }

  add(barrier: Barrier, x: number, y: number): void {
    this.barriers.push(barrier);
    this.x.push(x);
    this.y.push(y);
  }

  isFree(x: number, y: number): boolean {
    if (this.room && !this.room.reaches(x - this.roomX, y - this.roomY, this.depth)) return false;
    for (let i = 0; i < this.barriers.length; i++) {
      if (this.barriers[i]!.holds(x - this.x[i]!, y - this.y[i]!, this.depth)) return false;
    }
    return true;
  }

  /** The free position in the box whose x is nearest to `aim`; among equals the topmost. */
  nearest(box: Range, aim: number): Point | null {
    const { minX, maxX, minY, maxY } = box;
    const wall = Math.min(maxX, Math.max(minX, aim));
    if (this.isFree(wall, minY)) return { x: wall, y: minY };
    const points: Point[] = [{ x: wall, y: maxY }];
    const consider = (x: number, y: number) => {
      if (x >= minX && x <= maxX && y >= minY && y <= maxY) points.push({ x, y });
    };
    this.collectEdges(box, (x0, y0, x1, y1) => {
      consider(x0, y0);
      consider(x1, y1);
      if (y1 > y0) {
        consider(x0 + ((x1 - x0) * (minY - y0)) / (y1 - y0), minY);
        consider(x0 + ((x1 - x0) * (maxY - y0)) / (y1 - y0), maxY);
      }
      const along = (wall - x0) / (x1 - x0);
      if (along >= 0 && along <= 1) consider(wall, y0 + along * (y1 - y0));
    });
    const plain = this.firstFree(points, aim);
    const reach = plain ? Math.abs(plain.x - aim) : Infinity;
    points.length = 0;
    this.visitMeetings((x, y) => {
      if (Math.abs(x - aim) <= reach) consider(x, y);
    });
    if (points.length === 0) return plain;
    if (plain) points.push(plain);
    return this.firstFree(points, aim);
  }

  /** The free position closest to (x, y), no further away than `reach`. */
  closest(x: number, y: number, reach: number): Point | null {
    if (this.isFree(x, y)) return { x, y };
    // Most parts need only a nudge, so the surroundings are widened step by step.
    for (let radius = reach / 32; radius <= reach; radius *= 2) {
      const points: (Point & { distance: number })[] = [];
      const consider = (px: number, py: number) => {
        const distance = Math.hypot(px - x, py - y);
        if (distance <= radius) points.push({ x: px, y: py, distance });
      };
      const box = { minX: x - radius, maxX: x + radius, minY: y - radius, maxY: y + radius };
      this.collectEdges(box, (x0, y0, x1, y1) => {
        const dx = x1 - x0;
        const dy = y1 - y0;
        const along = Math.min(1, Math.max(0, ((x - x0) * dx + (y - y0) * dy) / (dx * dx + dy * dy || 1)));
        consider(x0, y0);
        consider(x1, y1);
        consider(x0 + along * dx, y0 + along * dy);
      });
      this.visitMeetings(consider);
      points.sort((a, b) => a.distance - b.distance || a.x - b.x || a.y - b.y);
      const free = points.find((point) => this.isFree(point.x, point.y));
      if (free) return { x: free.x, y: free.y };
    }
    return null;
  }

  private collectEdges(box: Range, visit: (x0: number, y0: number, x1: number, y1: number) => void): void {
    const { edges, owners } = this;
    edges.length = 0;
    owners.length = 0;
    let owner = -1;
    const collect = (x0: number, y0: number, x1: number, y1: number) => {
      edges.push(x0, y0, x1, y1);
      owners.push(owner);
      visit(x0, y0, x1, y1);
    };
    this.room?.visitEdges(box, this.roomX, this.roomY, collect);
    for (owner = 0; owner < this.barriers.length; owner++) {
      this.barriers[owner]!.visitEdges(box, this.x[owner]!, this.y[owner]!, collect);
    }
  }

  /** Calls `visit` wherever collected edges of different owners meet. */
  private visitMeetings(visit: (x: number, y: number) => void): void {
    const { edges, owners } = this;
    for (let i = 0; i < owners.length; i++) {
      for (let j = i + 1; j < owners.length; j++) {
        if (owners[i] === owners[j]) continue;
        const meeting = meetingPoint(edges, i * 4, j * 4);
        if (meeting) visit(meeting.x, meeting.y);
      }
    }
  }

  private firstFree(points: Point[], aim: number): Point | null {
    points.sort((a, b) => Math.abs(a.x - aim) - Math.abs(b.x - aim) || a.y - b.y);
    let best: Point | null = null;
    for (const point of points) {
      if (best && Math.abs(point.x - aim) > Math.abs(best.x - aim) + SAME_X) break;
      if ((!best || point.y < best.y) && this.isFree(point.x, point.y)) best = point;
    }
    return best;
  }
}

function meetingPoint(edges: number[], a: number, b: number): Point | null {
  const ax = edges[a]!;
  const ay = edges[a + 1]!;
  const adx = edges[a + 2]! - ax;
  const ady = edges[a + 3]! - ay;
  const bdx = edges[b + 2]! - edges[b]!;
  const bdy = edges[b + 3]! - edges[b + 1]!;
  const cross = adx * bdy - ady * bdx;
  if (cross === 0) return null;
  const px = edges[b]! - ax;
  const py = edges[b + 1]! - ay;
  const t = (px * bdy - py * bdx) / cross;
  const u = (px * ady - py * adx) / cross;
  return t >= 0 && t <= 1 && u >= 0 && u <= 1 ? { x: ax + t * adx, y: ay + t * ady } : null;
}
