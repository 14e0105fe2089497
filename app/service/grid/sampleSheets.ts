/*
 * Builds outlines, bins and copies in nesting units and lays them in rows without any log output.
 * An outline from `shapes` goes through `copiesOf` to become paths, `sampleBin` supplies the bin,
 * and `layRows` takes both to the placer. Millimetres are converted once, in `outline` or `units`;
 * the bin and the paths that `layRows` receives must already be in nesting units.
 */
import { getPolygonBounds, type Point, type Polygon, translatePolygon } from '../../shared/geometry/polygon.ts';
import { defaultNestOptions } from '../../shared/mediator/defaultOptions.ts';
import { perMM } from '../../shared/units.ts';
import type { PlacementPath } from '../placement/records.ts';
import { GridPlacement, type RowPlacementOptions } from './GridPlacement.ts';
import { type SheetChoices, sheetBin, sheetLayout } from './sheetBin.ts';

/** Sheets as print shops fill them, for tests and figures. Lengths are millimetres unless said otherwise. */

export const units = (millimetres: number) => millimetres * perMM * defaultNestOptions().nestRatio;
/**
 * Worked out while the module loads, so `units` has to be defined above it.
 */
export const GAP = units(defaultNestOptions().gap);

const silent = () => undefined;
export const silentLogger = { log: silent, warn: silent, error: silent, debug: silent, fileOnly: silent };

export const shapes = {
  circle: (diameter: number) => curve(48, (angle) => [Math.cos(angle), Math.sin(angle)], diameter),
  heart: (width: number) =>
    curve(
      60,
      (angle) => [
        16 * Math.sin(angle) ** 3,
        -(13 * Math.cos(angle) - 5 * Math.cos(2 * angle) - 2 * Math.cos(3 * angle) - Math.cos(4 * angle)),
      ],
      width,
    ),
  /** The letters L and T, a tenth as wide as the number in every stroke. */
  letterL: (height: number) => outline(height / 10, [0, 0, 3, 0, 3, 7, 7, 7, 7, 10, 0, 10]),
  letterT: (height: number) => outline(height / 10, [0, 0, 8, 0, 8, 3, 5.5, 3, 5.5, 10, 2.5, 10, 2.5, 3, 0, 3]),
  triangle: (side: number) => outline(side, [0, 0, 1, 0, 0, 1]),
  strip: (length: number, width: number) => outline(1, [0, 0, length, 0, length, width, 0, width]),
};

export function sampleBin(job: SheetChoices = {}) {
  // No product type is passed, so the layout has round marks or none, but never lines at the
  // corners.
  const layout = sheetLayout(job, defaultNestOptions());
  const { width, height, marks } = layout;
  const bin = sheetBin(layout, silentLogger);
  // A mark of radius 5 with a margin of 2.5 has its centre 7.5 from both edges of its corner.
  const fromEdge = marks ? marks.margin + marks.radius : 0;
  const centres = [fromEdge, width - fromEdge].flatMap((x) => [fromEdge, height - fromEdge].map((y) => ({ x, y })));
  return { layout, bin, marks: marks ? centres.map((centre) => ({ ...centre, radius: marks.radius })) : [] };
}

/** Copies as the nesting job makes them: each with points of its own. */
export function copiesOf(shape: Polygon, count: number, allowedRotations = [0, 180]): PlacementPath[] {
  // Ids count up from 0. The shift by nothing is there for the fresh points; `allowedRotations`,
  // in contrast, is one array that all copies share.
  return Array.from({ length: count }, (_, id) => {
    return { id, polygon: translatePolygon(shape, 0, 0), rotation: 0, source: 'part', allowedRotations };
  });
}

export async function layRows(paths: PlacementPath[], bin: Polygon, options: RowPlacementOptions = {}) {
  const placer = new GridPlacement({ spacing: GAP });
  placer.setLogger(silentLogger);
  const { maxX, maxY } = getPolygonBounds(bin);
  const padding = options.padding ?? GAP;
  // Starts at the sheet's origin, not at the bin's corner, and reaches `padding` beyond the bin's
  // far edges. The caller's options are spread last in the call below, so a `scanStep` of theirs
  // replaces the 1.
  const sheetBounds = { minX: 0, minY: 0, maxX: maxX + padding, maxY: maxY + padding };
  const result = await placer.placePathsThreePhase(paths, bin, sheetBounds, { padding, scanStep: 1, ...options });
  return result!;
}

function curve(corners: number, at: (angle: number) => [number, number], width: number): Polygon {
  const points = Array.from({ length: corners }, (_, corner) => at((corner * 2 * Math.PI) / corners));
  const xs = points.map(([x]) => x);
  // The span is taken from the sampled corners, so the outline is exactly as wide as asked. For a
  // circle of 30 the corners 0 and 24 lie at 1 and -1: the span is 2 and the scale 15. Height
  // follows by the same scale.
  const scale = width / (Math.max(...xs) - Math.min(...xs));
  return outline(scale, points.flat());
}

function outline(scale: number, coordinates: number[]): Polygon {
  const points: Point[] = [];
  // The list alternates x and y, so its length must be even.
  for (let at = 0; at < coordinates.length; at += 2) {
    points.push({ x: units(coordinates[at]! * scale), y: units(coordinates[at + 1]! * scale) });
  }
  // Curves are drawn around the origin: a circle of 30 runs from -15 to 15 and is moved to 0 to
  // 30.
  const { minX, minY } = getPolygonBounds(points);
  return translatePolygon(points, -minX, -minY);
}
