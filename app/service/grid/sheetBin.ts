import { subtract } from '../../shared/geometry/clipper.ts';
import { type Path, signedArea, toPath, toPolygon } from '../../shared/geometry/path.ts';
import { type BinPolygon, type Box, cornersOf, type Point, type Polygon } from '../../shared/geometry/polygon.ts';
import type { NestOptions } from '../../shared/mediator/defaultOptions.ts';
import { markedCorners } from '../../shared/nest/markedCorners.ts';
import { perMM } from '../../shared/units.ts';
import type { ServiceLogger } from '../base/ServiceLogger.ts';

/** A sheet with its border and its register marks, all in nesting units. */
export interface SheetLayout {
  width: number;
  height: number;
  border: number;
  /** Round ones. */
  marks: { radius: number; margin: number; gap: number } | null;
  /** What L-shaped marks take of the corners, with the gap around them. */
  markedCorners: Box[];
}

/** What a job may choose for itself: the sheet in nesting units, all other lengths in millimetres. */
export interface SheetChoices {
  sheetWidth?: number;
  sheetHeight?: number;
  sheetPadding?: number;
  registerMark?: number;
  registerMarkMargin?: number;
}

const CIRCLE_CORNERS = 32;
/** Whole thousandths of a nesting unit: a third of a hundredth of a millimetre. */
const SCALE = 1000;

export function sheetLayout(job: SheetChoices, options: NestOptions, productType?: string | null): SheetLayout {
  const units = (millimetres: number) => millimetres * perMM * options.nestRatio;
  const width = job.sheetWidth || units(600);
  const height = job.sheetHeight || units(400);
  const diameter = job.registerMark ?? options.registerMark ?? 10;
  const gap = options.gap ?? 2.1;
  const margin = units(job.registerMarkMargin ?? options.registerMarkMargin ?? 2.5);
  const areLines = productType?.toLowerCase() === 'sticker' && options.registerMarkType !== 'circle';
  const hasLines = areLines && options.registerMarkEnabled !== false;
  const corners = hasLines ? markedCorners(options, width / units(1), height / units(1)) : [];
  return {
    width,
    height,
    border: units(job.sheetPadding ?? options.nestBinPadding ?? 5),
    marks: diameter > 0 && !areLines ? { radius: units(diameter / 2), margin, gap: units(gap) } : null,
    markedCorners: corners.map(({ minX, minY, maxX, maxY }) => ({
      minX: units(minX - gap),
      minY: units(minY - gap),
      maxX: units(maxX + gap),
      maxY: units(maxY + gap),
    })),
  };
}

/**
 * Where parts may lie: the sheet less its border, with a notch at each corner that keeps them the gap away from the
 * register mark there. Remnants for later groups are cut out of it. The cut line itself may touch the border: outlines
 * that are `growth` larger on each side may reach so far beyond it, but no nearer to a mark.
 */
export function sheetBin(layout: SheetLayout, logger: Pick<ServiceLogger, 'warn' | 'error'>, growth = 0): BinPolygon {
  const { width, height, border, marks, markedCorners } = layout;
  const inset = (by: number) => cornersOf({ minX: by, minY: by, maxX: width - by, maxY: height - by });
  if (width <= 2 * border || height <= 2 * border) return inset(-growth);
  const inner = inset(border - growth);
  if (!marks && markedCorners.length === 0) return inner;
  try {
    const notches = marks
      ? inset(border).map((corner) => circle(corner, notchRadius(border, marks)))
      : markedCorners.map(cornersOf);
    const pieces = subtract(
      [toPath(inner, SCALE)],
      notches.map((notch) => toPath(notch, SCALE)),
    );
    const largest = pieces.reduce<Path | null>((best, piece) => {
      return best && signedArea(best) >= signedArea(piece) ? best : piece;
    }, null);
    if (largest) return toPolygon(largest, SCALE);
    logger.warn('The register marks leave no room on the sheet: they are not kept clear');
  } catch (error) {
    logger.error('Error applying register marks:', (error as Error).message);
    logger.error('Falling back to rectangle bin');
  }
  return inner;
}

/** From the bin's corner to beyond the mark's furthest point, and the gap on top. */
function notchRadius(border: number, { radius, margin, gap }: NonNullable<SheetLayout['marks']>): number {
  const fromCorner = Math.max(0, margin + radius - border);
  return fromCorner * Math.SQRT2 + radius + gap;
}

function circle({ x, y }: Point, radius: number): Polygon {
  return Array.from({ length: CIRCLE_CORNERS }, (_, corner) => {
    const angle = (corner * 2 * Math.PI) / CIRCLE_CORNERS;
    return { x: x + radius * Math.cos(angle), y: y + radius * Math.sin(angle) };
  });
}
