import { offset, subtract, unite } from '../../shared/geometry/clipper.ts';
import { overlaps } from '../../shared/geometry/overlap.ts';
import { CLIPPER_SCALE, type Path, pointInPath, toPath, toPolygon } from '../../shared/geometry/path.ts';
import {
  type Bounds,
  getPolygonBounds,
  type Point,
  type Polygon,
  pointToSegmentDistance,
  polygonArea,
  rotatePolygon,
  segmentsCrossStrict,
  translatePolygon,
} from '../../shared/geometry/polygon.ts';
import { createLogger, type ServiceLogger } from '../base/ServiceLogger.ts';

export interface PlacementConfig {
  /** Coordinates are multiplied by this and rounded before they are clipped. */
  clipperScale: number;
  /** Gap between parts in nesting units. */
  spacing: number;
  [option: string]: unknown;
}

/** A point as clipping libraries write it. */
export interface ClipperPoint {
  X: number;
  Y: number;
}

const log = createLogger('PlacementBase');

/** The geometry that all placers share. Lengths are nesting units; every operation returns new lists. */
export class PlacementBase {
  /** This placer's own copy: a new gap is written into every placer that must use it. */
  readonly config: PlacementConfig;
  logger: ServiceLogger = log;

  constructor(config: Partial<PlacementConfig> = {}) {
    this.config = { clipperScale: CLIPPER_SCALE, spacing: 0, ...config };
  }

  setLogger(logger: ServiceLogger): void {
    this.logger = logger;
  }

  rotatePolygon(polygon: readonly Point[], degrees: number): Polygon {
    return rotatePolygon(polygon, degrees);
  }

  translatePolygon(polygon: readonly Point[], dx: number, dy: number): Polygon {
    return translatePolygon(polygon, dx, dy);
  }

  getPolygonBounds(points: readonly Point[] | null | undefined): Bounds {
    return getPolygonBounds(points);
  }

  polygonArea(polygon: readonly Point[]): number {
    return polygonArea(polygon);
  }

  almostEqual(a: number, b: number, tolerance = 0.0001): boolean {
    return Math.abs(a - b) < tolerance;
  }

  toClipperCoordinates(polygon: readonly Point[]): ClipperPoint[] {
    return polygon.map(({ x, y }) => ({ X: x, Y: y }));
  }

  toNestCoordinates(polygon: readonly ClipperPoint[], scale: number): Polygon {
    return polygon.map(({ X, Y }) => ({ x: X / scale, y: Y / scale }));
  }

  /** True when `poly1` overlaps `poly2` grown by `padding`: that is the whole gap between the two. */
  polygonsIntersect(poly1: readonly Point[], poly2: readonly Point[], padding = 0): boolean {
    const one = this.#scaled(poly1);
    const other = this.#scaled(poly2);
    if (!(padding > 0)) return overlaps(one, [other]);
    const distance = padding * this.config.clipperScale;
    // Corners grow to twice the gap at most.
    if (!boxesMeet(getPolygonBounds(poly1), getPolygonBounds(poly2), 2 * padding)) return false;
    const grown = grow(other, distance);
    if (grown.length > 0) return overlaps(one, grown);
    return someVerticesCloser(one, other, distance) || overlaps(one, [other]);
  }

  intersectsAnyObstacle(polygon: readonly Point[], obstacles: readonly Polygon[], padding = 0): boolean {
    return obstacles.some((obstacle) => this.polygonsIntersect(polygon, obstacle, padding));
  }

  /** 1 inside, 0 outside, −1 on the boundary; a placer with a test of its own may answer true and false. */
  pointInPolygon(point: Point, polygon: readonly Point[]): number | boolean {
    const { clipperScale } = this.config;
    return pointInPath(Math.round(point.x * clipperScale), Math.round(point.y * clipperScale), this.#scaled(polygon));
  }

  isPointOutsideBin(point: Point, binPolygon: readonly Point[]): boolean {
    return Number(this.pointInPolygon(point, binPolygon)) === 0;
  }

  /** Tests the corners only: an edge may still pass across a notch of the bin. */
  isPolygonInsideBin(polygon: readonly Point[], binPolygon: readonly Point[]): boolean {
    return polygon.every((point) => !this.isPointOutsideBin(point, binPolygon));
  }

  /** True when the polygon lies wholly inside the bin's outline, touching allowed. The bin's `children` do not count. */
  polygonInsideBin(
    polygon: readonly Point[] | null | undefined,
    binPolygon: readonly Point[] | null | undefined,
  ): boolean {
    if (!polygon?.length || !binPolygon || binPolygon.length < 3) return false;
    const box = getPolygonBounds(polygon);
    const nearEdges = edgesOf(binPolygon).filter(([from, to]) => edgeMeetsBox(from, to, box));
    // Far from every edge of the bin, the whole part lies on one side of the outline.
    if (nearEdges.length === 0) return !this.isPointOutsideBin(polygon[0]!, binPolygon);
    if (!this.isPolygonInsideBin(polygon, binPolygon)) return false;

    const edges = edgesOf(polygon);
    return nearEdges.every(([from, to]) => {
      const cornerInBox = from.x > box.minX && from.x < box.maxX && from.y > box.minY && from.y < box.maxY;
      if (cornerInBox && !this.isPointOutsideBin(from, polygon)) {
        const onEdge = edges.some(([a1, a2]) => pointToSegmentDistance(from, a1, a2) < 1e-7);
        if (!onEdge) return false;
      }
      const edgeBox = getPolygonBounds([from, to]);
      return !edges.some(([a1, a2]) => edgeMeetsBox(a1, a2, edgeBox) && segmentsCrossStrict(a1, a2, from, to));
    });
  }

  /** Grown, or shrunk by a negative `distance`. Of a polygon that a shrink splits, one piece is returned. */
  offsetPolygon(polygon: Polygon, distance: number): Polygon {
    if (distance === 0) return polygon;
    const { clipperScale } = this.config;
    const [first] = offset([this.#scaled(polygon)], distance * clipperScale);
    return first ? toPolygon(first, clipperScale) : [];
  }

  unionPolygons(polygons: readonly Polygon[] | null | undefined): Polygon[] {
    if (!polygons?.length) return [];
    if (polygons.length === 1) return [...polygons];
    return this.#unscaled(unite(polygons.map((polygon) => this.#scaled(polygon))));
  }

  differencePolygons(subject: readonly Point[], clip: readonly Point[]): Polygon[] {
    return this.#unscaled(subtract([this.#scaled(subject)], [this.#scaled(clip)]));
  }

  #scaled(polygon: readonly Point[]): Path {
    return toPath(polygon, this.config.clipperScale);
  }

  #unscaled(paths: readonly Path[]): Polygon[] {
    return paths.map((path) => toPolygon(path, this.config.clipperScale));
  }
}

/** The pieces of a grown outline that enclose an area. */
export function grow(path: Path, distance: number): Path[] {
  return offset([path], distance).filter((piece) => piece.length >= 6);
}

function someVerticesCloser(one: Path, other: Path, distance: number): boolean {
  for (let at = 0; at < one.length; at += 2) {
    for (let from = 0; from < other.length; from += 2) {
      const dx = one[at]! - other[from]!;
      const dy = one[at + 1]! - other[from + 1]!;
      if (dx * dx + dy * dy < distance * distance) return true;
    }
  }
  return false;
}

function boxesMeet(a: Bounds, b: Bounds, distance: number): boolean {
  return (
    a.minX <= b.maxX + distance &&
    b.minX <= a.maxX + distance &&
    a.minY <= b.maxY + distance &&
    b.minY <= a.maxY + distance
  );
}

function edgesOf(polygon: readonly Point[]): (readonly [Point, Point])[] {
  return polygon.map((point, index) => [point, polygon[(index + 1) % polygon.length]!] as const);
}

function edgeMeetsBox(from: Point, to: Point, { minX, minY, maxX, maxY }: Bounds): boolean {
  const margin = 1e-9;
  return !(
    (from.x < minX - margin && to.x < minX - margin) ||
    (from.x > maxX + margin && to.x > maxX + margin) ||
    (from.y < minY - margin && to.y < minY - margin) ||
    (from.y > maxY + margin && to.y > maxY + margin)
  );
}
