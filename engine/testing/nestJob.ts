/*
 * Sets up a nesting job on disk for tests. queueParts must run first: it copies each PDF into its
 * queued job and derives a cut line and an outline from it. nestParts then reads those outlines
 * back, turns and places them on a sheet, writes the SVG and returns the command that refers to
 * it. Both work in the same folder and at the same scale.
 */
import { copyFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { CutLineSearch, NestPdf } from '../../app/shared/engineCommands.ts';
import { cornersOf, getPolygonBounds, type Polygon, rotatePolygon } from '../../app/shared/geometry/polygon.ts';
import { perMM } from '../../app/shared/units.ts';
import { queuedJob } from '../hotfolder/queuedJobs.ts';
import { makeCutLine } from '../outline/makeCutLine.ts';
import { makeOutline } from '../outline/makeOutline.ts';
import { readPoints } from '../outline/svg.ts';

export interface NestedCopy {
  part: string;
  rotation?: number;
  /** Where the upper left corner of its turned outline lies, in millimetres. */
  x: number;
  y: number;
}

/**
 * Nesting units per point. Cut lines, sheet positions and the returned command share it, so that
 * they fit together.
 */
const RATIO = 0.1;

/**
 * Queues PDFs as parts, by their names, and prepares them as the engine does. `tolerance` is how far, in nesting
 * units, an outline may leave its cut line.
 */
export function queueParts(
  workFolder: string,
  pdfs: Record<string, string>,
  {
    layer = '칼선,CutContour,Die Cut',
    tolerance = 0.1,
    ...names
  }: Partial<CutLineSearch> & { tolerance?: number } = {},
): void {
  for (const [id, path] of Object.entries(pdfs)) {
    const { pdf, cutLine, outline } = queuedJob(workFolder, id);
    mkdirSync(join(pdf, '..'), { recursive: true });
    copyFileSync(path, pdf);
    // Fields in `names` come last and win over those set here.
    const search = { ratio: RATIO, layer, fallback_image_area: true, ...names };
    // The outline is made from the file that this call writes, so the order matters.
    makeCutLine({ pdfPath: pdf, outputPath: cutLine, search });
    makeOutline({ cutLinePath: cutLine, outputPath: outline, samples: 20, tolerance, decimals: 4, growth: 0.07 });
  }
}

/** Writes the nested sheet as the application does; answers what it would ask of the engine. */
export function nestParts(
  workFolder: string,
  sheet: { width: number; height: number; border?: number; copies: readonly NestedCopy[] },
): NestPdf & { folder: string } {
  const id = 'job';
  const folder = join(workFolder, 'processing', 'nesting', id);
  const toUnits = (mm: number) => mm * perMM * RATIO;
  const polygons = sheet.copies.map(({ part, rotation = 0, x, y }) => {
    const turned = rotatePolygon(outlineOf(workFolder, part), rotation);
    // Turning can move the outline anywhere, so its own corner is taken off before the position is
    // added: with minX -30 and a place of 50 units, a point at -10 lands at 70.
    const { minX, minY } = getPolygonBounds(turned);
    const points = turned.map((point) => `${point.x - minX + toUnits(x)},${point.y - minY + toUnits(y)}`);
    return `\t<polygon points="${points.join(' ')}" data-uuid="${part}" data-rotation="${rotation}" data-x="0.0000" data-y="0.0000" fill="none"/>`;
  });
  const [width, height, border] = [sheet.width, sheet.height, sheet.border ?? 0].map(toUnits) as [
    number,
    number,
    number,
  ];
  // The border comes off each side: a width of 100 with a border of 5 leaves 5 to 95.
  const usable = cornersOf({ minX: border, minY: border, maxX: width - border, maxY: height - border });
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}" width="${width}" height="${height}">
\t<polygon points="${usable.map(({ x, y }) => `${x},${y}`).join(' ')}" fill="none"/>
${polygons.join('\n')}
</svg>`;
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, `${id}_final.svg`), svg);
  const marks = { is_mark: true, mark_margin: 2.5, mark_radius: 2.5 };
  return { folder, process_id: id, hotfolder: workFolder, ratio: RATIO, ...marks };
}

function outlineOf(workFolder: string, part: string): Polygon {
  // Only the first non-empty `points` attribute counts.
  const [, points = ''] = /points="([^"]+)"/.exec(readFileSync(queuedJob(workFolder, part).outline, 'utf8')) ?? [];
  const ring = readPoints(points);
  // The ring is flat, x and y in turn: six numbers make three points.
  return Array.from({ length: ring.length / 2 }, (_, at) => ({ x: ring[2 * at]!, y: ring[2 * at + 1]! }));
}
