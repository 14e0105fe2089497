import { Barrier } from './barrier.ts';
import { binFor, MARGIN } from './bin.ts';
import { grownRings } from './grow.ts';
import { doubleArea, type Ring, reversed } from './ring.ts';
import { type Bin, type Obstacle, Room } from './room.ts';
import { noFitOf, type Placed, placedShape } from './shapes.ts';
import type { SheetPath, SheetRequest } from './sheet.ts';
import type { Point, Polygon } from './types.ts';

/** All copies of one part in one rotation. */
export interface SheetPart {
  polygon: Point[];
  /** As it is placed, that is with x and y exchanged when columns are filled. */
  outline: Placed;
  bin: Bin;
  barriers: Map<SheetPart, Barrier | null>;
  /** There is no room left for it. */
  isOut: boolean;
}

/** Given no-fit polygons were rounded to a millionth; parts must not overlap for all that. */
const ROUNDING = 2e-6;

interface GivenNoFit {
  fixed: SheetPart;
  moving: SheetPart;
  rings: Polygon[];
}

/** The parts of a sheet and where they stand. To fill columns is to fill rows with x and y exchanged. */
export class SheetParts {
  private readonly parts = new Map<string, SheetPart>();
  private readonly partOfId = new Map<number, SheetPart>();
  private readonly given = new Map<SheetPart, Map<SheetPart, GivenNoFit>>();
  private readonly innerFits = new Map<string, Polygon[]>();
  private readonly obstacles: (Obstacle & { part?: SheetPart })[] = [];
  private readonly sheet: Placed;
  private readonly spacing: number;

  constructor(
    request: SheetRequest,
    private readonly columns: boolean,
  ) {
    this.spacing = request.config.spacing;
    this.sheet = this.outlineOf(request.binPolygon);
    for (const child of request.binChildren) {
      if (child.length >= 3) this.obstacles.push({ ...this.outlineOf(child), distance: this.spacing });
    }
    for (const { source, rotation, ifp } of request.ifpCache) this.innerFits.set(`${source} ${rotation}`, ifp);
    for (const path of request.paths) this.partOfId.set(path.id, this.partFor(path));
    for (const { A, B, nfp } of request.nfpCache) {
      const fixed = this.partOfId.get(A);
      const moving = this.partOfId.get(B);
      if (!fixed || !moving) continue;
      this.keepGiven(fixed, moving, { fixed, moving, rings: nfp });
      if (!this.given.get(moving)?.has(fixed)) this.keepGiven(moving, fixed, { fixed, moving, rings: nfp });
    }
  }

  of(path: SheetPath): SheetPart {
    return this.partOfId.get(path.id)!;
  }

  /** Puts the next copy of a part on the sheet and answers what to add to its points. */
  place(part: SheetPart, row: number): Point | null {
    const { shape, x: ownX, y: ownY } = part.outline;
    const { limits } = part.bin;
    const noFit = (obstacle: Obstacle) => this.barrier(obstacle, part);
    const room = new Room(shape, part.bin, this.obstacles, limits, { noFit });
    const spot = room.topmost(row);
    if (!spot) return null;
    this.obstacles.push({ shape, x: spot.x, y: spot.y, distance: this.spacing, part });
    return this.exchanged({ x: spot.x - ownX, y: spot.y - ownY });
  }

  private partFor({ polygon, source, rotation }: SheetPath): SheetPart {
    const key = `${source} ${rotation}`;
    let part = this.parts.get(key);
    if (!part) {
      const outline = this.outlineOf(polygon);
      const bin = binFor(outline.shape, this.sheet, true, () => this.givenInnerFit(key, polygon, outline));
      part = { polygon, outline, bin, barriers: new Map(), isOut: false };
      this.parts.set(key, part);
    }
    return part;
  }

  private givenInnerFit(key: string, polygon: Point[], { x, y }: Placed): Barrier | null {
    const given = this.innerFits.get(key);
    if (!given) return null;
    const first = this.exchanged(polygon[0]!);
    const rings = this.ringsOf(given, x - first.x - this.sheet.x, y - first.y - this.sheet.y);
    const inside = grownRings(rings, -ROUNDING, 'miter');
    return inside.length ? new Barrier(inside) : null;
  }

  private keepGiven(obstacle: SheetPart, part: SheetPart, noFit: GivenNoFit): void {
    let ofObstacle = this.given.get(obstacle);
    if (!ofObstacle) {
      ofObstacle = new Map();
      this.given.set(obstacle, ofObstacle);
    }
    ofObstacle.set(part, noFit);
  }

  private barrier(obstacle: Obstacle & { part?: SheetPart }, part: SheetPart): Barrier | null {
    const given = obstacle.part && this.given.get(obstacle.part)?.get(part);
    if (!obstacle.part || !given?.rings.length) {
      return noFitOf(obstacle.shape, part.outline.shape, obstacle.distance + MARGIN);
    }
    let barrier = part.barriers.get(obstacle.part);
    if (barrier === undefined) {
      const rings = this.noFitRings(given, given.moving !== part);
      // Compaction tests against outlines with drawn-out corners, and only moves parts that pass.
      const grown = grownRings(rings, this.spacing + ROUNDING, 'miter');
      barrier = grown.length ? new Barrier(grown) : null;
      part.barriers.set(obstacle.part, barrier);
    }
    return barrier;
  }

  /** A given no-fit polygon as positions of one upper left corner relative to the other. */
  private noFitRings({ fixed, moving, rings }: GivenNoFit, mirrored: boolean): Ring[] {
    const first = this.exchanged(moving.polygon[0]!);
    const { x, y } = moving.outline;
    const found = this.ringsOf(rings, x - first.x - fixed.outline.x, y - first.y - fixed.outline.y);
    return mirrored ? found.map((ring) => ring.map((value) => -value)) : found;
  }

  /** Moved by (dx, dy); outer rings with positive area, their holes with negative area. */
  private ringsOf(polygons: Polygon[], dx: number, dy: number): Ring[] {
    const ringOf = (points: Point[], area: number): Ring => {
      const ring = new Float64Array(points.length * 2);
      points.forEach((point, i) => {
        const { x, y } = this.exchanged(point);
        ring[i * 2] = x + dx;
        ring[i * 2 + 1] = y + dy;
      });
      return doubleArea(ring) * area < 0 ? reversed(ring) : ring;
    };
    return polygons
      .filter((polygon) => polygon.length >= 3)
      .flatMap((polygon) => [ringOf(polygon, 1), ...(polygon.children ?? []).map((hole) => ringOf(hole, -1))]);
  }

  private outlineOf(points: Point[]): Placed {
    return placedShape(this.columns ? points.map(({ x, y }) => ({ x: y, y: x })) : points);
  }

  private exchanged({ x, y }: Point): Point {
    return this.columns ? { x: y, y: x } : { x, y };
  }
}
