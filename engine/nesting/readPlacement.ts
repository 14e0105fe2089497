import { getPolygonBounds, type Polygon } from '../../app/shared/geometry/polygon.ts';
import type { PartOutline } from '../outline/svg.ts';
import { readPoints } from '../outline/svg.ts';
import type { Matrix } from '../pdf/mupdf.ts';
import { unescaped } from '../xmlText.ts';

/** A nested sheet. Lengths are in points, from its upper left corner. */
export interface Placement {
  width: number;
  height: number;
  copies: PlacedCopy[];
  /** Where parts may lie: the sheet without its margin and the corners that its marks need. */
  usable: Polygon | undefined;
}

export interface PlacedCopy {
  partId: string;
  /** From the part's page, measured from its upper left corner, to the sheet. */
  matrix: Matrix;
  outline: Polygon;
}

/**
 * Reads where nesting has put each part. A copy's turned outline and the outline on the part's page have the same
 * shape, so their upper left corners belong together; where a placer measures from differs.
 */
export function readPlacement(svg: string, ratio: number, outlineOf: (partId: string) => PartOutline): Placement {
  const [sheet = ''] = /<svg\b[^>]*>/.exec(svg) ?? [];
  const width = Number(attribute(sheet, 'width')) / ratio;
  const height = Number(attribute(sheet, 'height')) / ratio;
  if (!(width > 0 && height > 0)) throw new Error('The nested sheet has no size');

  const copies = Array.from(svg.matchAll(/<polygon\b[^>]*\sdata-uuid="[^>]*>/g), ([polygon]): PlacedCopy => {
    const partId = unescaped(attribute(polygon, 'data-uuid'));
    const outline = toPolygon(readPoints(attribute(polygon, 'points')).map((value) => value / ratio));
    const angle = (Number(attribute(polygon, 'data-rotation')) * Math.PI) / 180;
    const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
    const onSheet = getPolygonBounds(outline);
    const onPage = getPolygonBounds(
      toPolygon(outlineOf(partId).ring).map(({ x, y }) => ({ x: x * cos - y * sin, y: x * sin + y * cos })),
    );
    const matrix: Matrix = [cos, sin, -sin, cos, onSheet.minX - onPage.minX, onSheet.minY - onPage.minY];
    if (!matrix.every(Number.isFinite)) throw new Error(`The nested sheet does not say where a copy of ${partId} lies`);
    return { partId, matrix, outline };
  });
  const [, usable] = /<polygon points="([^"]+)" fill/.exec(svg) ?? [];
  return {
    width,
    height,
    copies,
    usable: usable ? toPolygon(readPoints(usable).map((value) => value / ratio)) : undefined,
  };
}

const attribute = (element: string, name: string) => new RegExp(`\\s${name}="([^"]*)"`).exec(element)?.[1] ?? '';

const toPolygon = (ring: Float64Array): Polygon =>
  Array.from({ length: ring.length >> 1 }, (_, at) => ({ x: ring[2 * at]!, y: ring[2 * at + 1]! }));
