import { DOMParser, type Element, onErrorStopParsing } from '@xmldom/xmldom';
import { offset, subtract, unite } from '../../shared/geometry/clipper.ts';
import { type Path, reversed, signedArea, toPath, toPolygon } from '../../shared/geometry/path.ts';
import { type Polygon, rotatePolygon, translatePolygon } from '../../shared/geometry/polygon.ts';

export interface SvgRemnant {
  /** The region alone, on a sheet of the same size. */
  svg: string;
  json: {
    svgSize: { width: number; height: number };
    margin: number;
    totalArea: number;
    remnantArea: number;
    /** Per cent of the sheet that the remnant does not cover. */
    utilization: string;
    polygonCount: 1;
    mainRemnantArea: string;
  };
  polygon: Polygon;
}

const SCALE = 1000;

/** The largest free region of a nesting drawing, less a margin along its edge; null when there is none. */
export function extractRemnant(drawing: string, margin = 1): SvgRemnant | null {
  try {
    const document = new DOMParser({ onError: onErrorStopParsing }).parseFromString(drawing, 'image/svg+xml');
    const viewBox = document.documentElement?.getAttribute('viewBox');
    const parts = Array.from(document.getElementsByTagName('g')).flatMap((group) => placedOutline(group) ?? []);
    if (!viewBox || parts.length === 0) return null;
    const [, , width = Number.NaN, height = Number.NaN] = viewBox.split(/[\s,]+/).map(Number);
    const sheet = Float64Array.of(0, 0, width, 0, width, height, 0, height).map((value) => Math.round(value * SCALE));
    const free = largest(subtract([sheet], unite(parts)));
    return free && describe(shrunk(free, margin), width, height, margin);
  } catch {
    return null; // A drawing that cannot be read has no remnant.
  }
}

/** Of a group that is moved to its place, the first polygon. Parts are turned before they are moved. */
function placedOutline(group: Element): Path | null {
  const transform = group.getAttribute('transform') ?? '';
  const moved = /translate\(([\d.-]+)[\s,]+([\d.-]+)\)/.exec(transform);
  const points = group.getElementsByTagName('polygon')[0]?.getAttribute('points') ?? '';
  const numbers = points
    .trim()
    .split(/[\s,]+/)
    .map(Number.parseFloat)
    .filter((value) => !Number.isNaN(value));
  if (!moved || numbers.length < 6) return null;
  const outline = Array.from({ length: numbers.length >> 1 }, (_, i) => ({
    x: numbers[2 * i]!,
    y: numbers[2 * i + 1]!,
  }));
  const degrees = Number.parseFloat(/rotate\(([\d.-]+)\)/.exec(transform)?.[1] ?? '0');
  const path = toPath(translatePolygon(rotatePolygon(outline, degrees), Number(moved[1]), Number(moved[2])), SCALE);
  return signedArea(path) < 0 ? reversed(path) : path;
}

function largest(paths: readonly Path[]): Path | null {
  let found: Path | null = null;
  let area = 0;
  for (const path of paths) {
    if (Math.abs(signedArea(path)) <= area) continue;
    area = Math.abs(signedArea(path));
    found = path;
  }
  return found;
}

/** As it was where it is too narrow to shrink. */
function shrunk(region: Path, margin: number): Path {
  return (margin > 0 && largest(offset([region], -margin * SCALE))) || region;
}

function describe(region: Path, width: number, height: number, margin: number): SvgRemnant {
  const polygon = toPolygon(region, SCALE);
  const totalArea = width * height;
  const remnantArea = Math.abs(signedArea(region)) / SCALE ** 2;
  const points = polygon.map(({ x, y }) => `${x.toFixed(3)},${y.toFixed(3)}`).join(' ');
  const svg = [
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}" width="${width}" height="${height}">`,
    `<polygon id="remnant_main" points="${points}" fill="none" stroke="blue" stroke-width="1" stroke-linejoin="round"/>`,
    '</svg>',
  ].join('\n');
  const json = {
    svgSize: { width, height },
    margin,
    totalArea,
    remnantArea,
    utilization: (((totalArea - remnantArea) / totalArea) * 100).toFixed(2),
    polygonCount: 1 as const,
    mainRemnantArea: remnantArea.toFixed(2),
  };
  return { svg, json, polygon };
}
