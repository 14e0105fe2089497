import { unite } from '../../app/shared/geometry/clipper.ts';
import { signedArea, toPolygon } from '../../app/shared/geometry/path.ts';
import { type Bounds, getPolygonBounds, pointToSegmentDistance } from '../../app/shared/geometry/polygon.ts';
import { perMM } from '../../app/shared/units.ts';
import { deviationOf, toRing } from '../pdf/curves.ts';
import type { CutLine } from '../pdf/cutLines.ts';
import { joinCurves } from '../pdf/joinCurves.ts';

/** One part's lines as a laser should follow them. */
export interface CutOrder {
  lines: CutLine[];
  /** Pairs of lines so close that they may be one line drawn twice. */
  nearDuplicates: number;
  /** Open or crossing themselves: nothing lies inside them. */
  unordered: number;
}

/** In points. Lines closer than the first are the same, those closer than the second are suspicious. */
const SAME = 0.005 * perMM;
const ALMOST_SAME = 0.05 * perMM;

/**
 * From the inside out, since a part moves once it is cut free; lines without an inside come first. A line drawn twice
 * is cut once.
 */
export function cutOrder(lines: readonly CutLine[]): CutOrder {
  const sampled: SampledLine[] = [];
  let nearDuplicates = 0;
  for (const line of joinLines(lines).map(sample)) {
    const others = sampled.filter((other) => isWithin(line, other, ALMOST_SAME));
    if (others.some((other) => isWithin(line, other, SAME))) continue;
    nearDuplicates += others.length;
    sampled.push(line);
  }
  const ordered = sampled.filter(({ area }) => area > 0).sort((one, other) => one.area - other.area);
  const unordered = sampled.filter(({ area }) => area === 0);
  return {
    lines: [...unordered, ...ordered].map(({ line }) => line),
    nearDuplicates,
    unordered: unordered.length,
  };
}

/** Only lines drawn with the same pen can be one. */
function joinLines(lines: readonly CutLine[]): CutLine[] {
  const byPen = new Map<string, CutLine[]>();
  for (const line of lines) {
    const pen = JSON.stringify(line.pen);
    byPen.set(pen, [...(byPen.get(pen) ?? []), line]);
  }
  return [...byPen.values()].flatMap((group) =>
    joinCurves(group.map(({ curve }) => curve)).map((curve) => ({ ...group[0]!, curve })),
  );
}

interface SampledLine {
  line: CutLine;
  /** Follows the curve so closely that two lines can be compared by it. */
  ring: Float64Array;
  box: Bounds;
  /** Enclosed by the line; 0 when it is open or crosses itself. */
  area: number;
}

function sample(line: CutLine): SampledLine {
  const { curve } = line;
  const ring = toRing(curve, Math.max(2, Math.ceil(Math.sqrt(deviationOf(curve, 1) / (SAME / 2)))));
  const path = ring.map((value) => Math.round(value * 1000));
  const isSimple = curve.closed && unite([path], 'EvenOdd').length === 1;
  return { line, ring, box: getPolygonBounds(toPolygon(ring, 1)), area: isSimple ? Math.abs(signedArea(path)) : 0 };
}

/** Whether each of two lines lies within `distance` of the other. */
function isWithin(one: SampledLine, other: SampledLine, distance: number): boolean {
  const sides = ['minX', 'minY', 'maxX', 'maxY'] as const;
  if (sides.some((side) => Math.abs(one.box[side] - other.box[side]) > distance)) return false;
  return isNear(one.ring, other, distance) && isNear(other.ring, one, distance);
}

function isNear(points: Float64Array, { ring, line }: SampledLine, distance: number): boolean {
  const count = ring.length / 2;
  const pointAt = (index: number) => ({ x: ring[(index % count) * 2]!, y: ring[(index % count) * 2 + 1]! });
  const segments = line.curve.closed ? count : count - 1;
  // The next point is mostly near the segment that the last one was near.
  let nearest = 0;
  for (let at = 0; at < points.length; at += 2) {
    const point = { x: points[at]!, y: points[at + 1]! };
    let tried = 0;
    while (pointToSegmentDistance(point, pointAt(nearest), pointAt(nearest + 1)) > distance) {
      if (++tried === segments) return false;
      nearest = (nearest + 1) % segments;
    }
  }
  return true;
}
