import sharp, { type Sharp } from 'sharp';
import { type Path, signedArea } from '../../app/shared/geometry/path.ts';
import { perMM } from '../../app/shared/units.ts';
import { simplifyRing } from '../outline/simplifyRing.ts';
import { traceOutlines, VISIBLE } from '../outline/traceOutlines.ts';
import { FINE } from './cutAround.ts';

/** A picture as large as it is printed. Lengths are in points, measured from its upper left corner. */
export interface PrintedPicture {
  pixels: Buffer;
  columns: number;
  rows: number;
  width: number;
  height: number;
  /** The resolution that the file has at this size. */
  dpi: number;
  /** The borders of what is visible, holes too, in parts of a point (`FINE`). */
  edges: Path[];
}

export interface PrintRules {
  /** Of what is visible, along its longer side. */
  target_size_mm: number;
  dpi: number;
  /** What is less opaque counts as transparent, from 0 to 255. */
  alpha_threshold: number;
  simplify_tolerance_mm: number;
}

const OVERVIEW = 1000;
/** The edge of a picture is followed this finely even where the picture itself is coarse; below a billion pixels. */
const EDGE_DPI = 350;
const MOST_EDGE_PIXELS = 9_000_000;
/** Half a millimetre across: single dots are dirt. */
const SMALLEST_AREA = 0.2 * perMM ** 2;

/** Leaves out the empty space around the picture. Answers nothing when there is no picture at all. */
export async function printPicture(path: string, rules: PrintRules): Promise<PrintedPicture | undefined> {
  const { width: fullWidth = 0, height: fullHeight = 0 } = await sharp(path).metadata();
  const overview = Math.min(1, OVERVIEW / Math.max(fullWidth, fullHeight));
  const size = { width: Math.ceil(fullWidth * overview), height: Math.ceil(fullHeight * overview) };
  const rough = await traceAlpha(sharp(path), size, rules.alpha_threshold);
  const area = boxAround(withoutDirt(rough, rules.target_size_mm));
  if (!area) return undefined;

  // A pixel more on each side, since the overview is coarse.
  const left = Math.max(0, Math.floor((area.left - 1) / overview));
  const top = Math.max(0, Math.floor((area.top - 1) / overview));
  const crop = {
    left,
    top,
    width: Math.min(fullWidth, Math.ceil((area.right + 1) / overview)) - left,
    height: Math.min(fullHeight, Math.ceil((area.bottom + 1) / overview)) - top,
  };
  const cropped = () => sharp(path).extract(crop);
  const longer = Math.max(crop.width, crop.height);
  const finest = Math.min(
    ((rules.target_size_mm / 25.4) * EDGE_DPI) / longer,
    Math.sqrt(MOST_EDGE_PIXELS / (crop.width * crop.height)),
  );
  const fine = { width: Math.ceil(crop.width * finest), height: Math.ceil(crop.height * finest) };
  const rings = withoutDirt(await traceAlpha(cropped(), fine, rules.alpha_threshold), rules.target_size_mm);
  const box = boxAround(rings);
  if (!box) return undefined;

  const visible = Math.max(box.right - box.left, box.bottom - box.top);
  const unit = (rules.target_size_mm * perMM) / visible;
  const [width, height] = [fine.width * unit, fine.height * unit];
  const dpi = Math.round(longer / (Math.max(width, height) / 72));
  const share = Math.min(1, rules.dpi / dpi);
  const { data, info } = await cropped()
    .resize(Math.round(crop.width * share), Math.round(crop.height * share), { fit: 'fill' })
    .ensureAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });
  const tolerance = rules.simplify_tolerance_mm * perMM;
  const edges = rings.map((ring) =>
    simplifyRing(
      ring.map((pixels) => pixels * unit),
      tolerance,
    ).map((value) => Math.round(value * FINE)),
  );
  return { pixels: data, columns: info.width, rows: info.height, width, height, dpi, edges };
}

async function traceAlpha(picture: Sharp, { width, height }: { width: number; height: number }, least: number) {
  const opacity = await picture
    .ensureAlpha()
    .extractChannel(3)
    .resize(width, height, { fit: 'fill', kernel: 'cubic' })
    .extend({ top: 1, bottom: 1, left: 1, right: 1, background: '#0000' })
    .toColourspace('b-w')
    .raw()
    .toBuffer();
  const levels = Uint8Array.from(opacity, (value) => Math.min(255, Math.round((value * VISIBLE) / Math.max(1, least))));
  return traceOutlines(levels, width, height);
}

/** Holes of that size go too. */
function withoutDirt(rings: Float64Array[], millimetres: number): Float64Array[] {
  const box = boxAround(rings);
  if (!box) return [];
  const unit = (millimetres * perMM) / Math.max(box.right - box.left, box.bottom - box.top);
  return rings.filter((ring) => Math.abs(signedArea(ring)) * unit ** 2 >= SMALLEST_AREA);
}

function boxAround(rings: readonly Float64Array[]) {
  if (!rings.length) return undefined;
  const box = { left: Infinity, top: Infinity, right: -Infinity, bottom: -Infinity };
  for (const ring of rings) {
    for (let at = 0; at < ring.length; at += 2) {
      box.left = Math.min(box.left, ring[at]!);
      box.right = Math.max(box.right, ring[at]!);
      box.top = Math.min(box.top, ring[at + 1]!);
      box.bottom = Math.max(box.bottom, ring[at + 1]!);
    }
  }
  return box;
}
