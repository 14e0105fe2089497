import { getPolygonBounds, type Point, translatePolygon } from '../../shared/geometry/polygon.ts';
import { config } from '../../shared/mediator/Config.ts';

/** Lengths are in nesting units where nothing else is said. */
export interface PlacementDrawing {
  /** In drawing order. */
  polygons: readonly PlacedOutline[];
  /** Counted from 0. */
  groupIndex?: number;
}

export interface PlacedOutline {
  /** Turned already, and still at the part's own place. */
  polygon: readonly Point[];
  x: number;
  y: number;
  rotation?: number;
  uuid?: string;
  rowNumber?: number;
  partIndexInRow?: number;
}

export interface SheetDrawing {
  sheetWidth?: number;
  sheetHeight?: number;
  /** In millimetres. */
  sheetPadding?: number;
}

const USABLE_AREA = 'fill="none" stroke="#0066cc" stroke-width="0.5"';

/**
 * Draws a nested sheet: its edge, the area parts may lie in, every copy in its place, and a label on each copy.
 * The number of `data-uuid` attributes is the number of copies placed, so nothing else may carry one.
 */
export function drawPlacement(
  { polygons, groupIndex = 0 }: PlacementDrawing,
  { sheetWidth: width = 170.08, sheetHeight: height = 113.39, sheetPadding }: SheetDrawing,
  bin?: readonly Point[] | null,
): string {
  return [
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}" width="${width}" height="${height}">`,
    `\t<rect x="0" y="0" width="${width}" height="${height}" fill="none" stroke="#ccc" stroke-width="0.1"/>`,
    ...(bin?.length ? drawBin(bin) : drawPadding(width, height, sheetPadding ?? config.nestOptions.nestBinPadding)),
    ...polygons.flatMap((part, index) => drawPart(part, index, groupIndex)),
    '</svg>',
  ].join('\n');
}

function drawBin(bin: readonly Point[]): string[] {
  const points = bin.map(({ x, y }) => `${x.toFixed(4)},${y.toFixed(4)}`).join(' ');
  return ['\t<!-- Nesting Bin (actual nesting area) -->', `\t<polygon points="${points}" ${USABLE_AREA}/>`];
}

function drawPadding(width: number, height: number, paddingMm: number): string[] {
  if (!(paddingMm > 0)) return [];
  const padding = paddingMm * config.perMM * config.nestOptions.nestRatio;
  return [
    `\t<!-- Nesting Safe Area (with ${paddingMm}mm padding = ${padding.toFixed(4)} SVG units) -->`,
    `\t<rect x="${padding}" y="${padding}" width="${width - 2 * padding}" height="${height - 2 * padding}" ${USABLE_AREA}/>`,
  ];
}

function drawPart(part: PlacedOutline, index: number, groupIndex: number): string[] {
  const { x, y, uuid, rotation = 0, rowNumber = 0, partIndexInRow = index } = part;
  const outline = translatePolygon(part.polygon ?? [], x, y);
  const { minX, minY, maxX, maxY } = getPolygonBounds(outline);
  const center = `x="${((minX + maxX) / 2).toFixed(2)}" y="${((minY + maxY) / 2).toFixed(2)}"`;
  const label = `g${groupIndex + 1}-${rowNumber + 1}-${partIndexInRow + 1}`;
  return [
    `\t<polygon points="${pointsText(outline)}"${uuid ? ` data-uuid="${escaped(uuid)}"` : ''}` +
      ` data-rotation="${rotation}" data-x="${x.toFixed(4)}" data-y="${y.toFixed(4)}"` +
      ' fill="none" stroke="#000" stroke-width="0.1"/>',
    `\t<text ${center} font-size="2" fill="red" text-anchor="middle" dominant-baseline="middle">${label}</text>`,
  ];
}

const pointsText = (outline: readonly Point[]) => outline.map(({ x, y }) => `${x},${y}`).join(' ');

export const escaped = (text: string) => text.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);
