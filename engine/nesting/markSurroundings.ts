import type { RegisterMark } from '../../app/shared/engineCommands.ts';
import {
  type Box,
  cornersOf,
  type Point,
  type Polygon,
  pointToSegmentDistance,
} from '../../app/shared/geometry/polygon.ts';
import { cornerLines, type RoundMark, roundMarks } from '../../app/shared/nest/registerMarks.ts';
import { perMM } from '../../app/shared/units.ts';

/** In millimetres: what parts keep from the marks where no other gap is set. */
const USUAL_GAP = 2.1;

const CIRCLE_CORNERS = 32;

/**
 * The marks with as much room around them as the parts leave, up to the usual gap: on dark artwork a cutter's camera
 * would not find them. In points, like the sheet.
 */
export function markSurroundings(
  mark: RegisterMark,
  { width, height }: { width: number; height: number },
  outlines: readonly Polygon[],
): Polygon[] {
  if (!mark.enabled) return [];
  const [sheetWidth, sheetHeight] = [width / perMM, height / perMM];
  const areas =
    mark.type === 'L'
      ? cornerLines(mark, sheetWidth, sheetHeight).flatMap(({ corner, ends, width }) =>
          ends.map((end) => cornersOf(boxAround(corner, end, width / 2 + USUAL_GAP))),
        )
      : roundMarks(mark, sheetWidth, sheetHeight).map((round) => circle(round, roomAround(round, outlines)));
  return areas.map((area) => area.map(({ x, y }) => ({ x: x * perMM, y: y * perMM })));
}

function roomAround({ centre: [x, y], radius }: RoundMark, outlines: readonly Polygon[]): number {
  const centre = { x: x * perMM, y: y * perMM };
  const nearest = outlines.reduce((least, outline) => Math.min(least, distance(centre, outline)), Number.MAX_VALUE);
  return Math.max(radius, Math.min(radius + USUAL_GAP, nearest / perMM));
}

const distance = (point: Point, outline: Polygon) =>
  outline.reduce(
    (least, start, at) => Math.min(least, pointToSegmentDistance(point, start, outline[(at + 1) % outline.length]!)),
    Number.MAX_VALUE,
  );

/** Its sides touch the circle from outside. */
function circle({ centre: [x, y] }: RoundMark, radius: number): Polygon {
  const reach = radius / Math.cos(Math.PI / CIRCLE_CORNERS);
  return Array.from({ length: CIRCLE_CORNERS }, (_, corner) => {
    const angle = (corner * 2 * Math.PI) / CIRCLE_CORNERS;
    return { x: x + reach * Math.cos(angle), y: y + reach * Math.sin(angle) };
  });
}

function boxAround([x1, y1]: readonly number[], [x2, y2]: readonly number[], margin: number): Box {
  const [left = 0, right = 0] = [x1!, x2!].sort((a, b) => a - b);
  const [top = 0, bottom = 0] = [y1!, y2!].sort((a, b) => a - b);
  return { minX: left - margin, minY: top - margin, maxX: right + margin, maxY: bottom + margin };
}
