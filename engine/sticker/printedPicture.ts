import sharp, { type Region, type Sharp } from 'sharp';
import { type Path, signedArea } from '../../app/shared/geometry/path.ts';
import { perMM } from '../../app/shared/units.ts';
import { simplifyRing } from '../outline/simplifyRing.ts';
import { traceOutlines, VISIBLE } from '../outline/traceOutlines.ts';
import { FINE, SHARE_OF_EDGE } from './cutAround.ts';
import { type Picture, readPicture } from './readPicture.ts';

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

/** In pixels: enough to see where in the file the picture lies. */
const OVERVIEW = 1000;
/** The edge of a picture is followed this finely even where the picture itself is coarse. */
const EDGE_DPI = 350;
const MOST_EDGE_PIXELS = 9_000_000;
/** Half a millimetre across: single dots are dirt, and neither cut out nor printed. */
const SMALLEST_AREA = 0.2 * perMM ** 2;

/** Leaves out the empty space around the picture. Answers nothing when there is no picture at all. */
export async function printPicture(path: string, rules: PrintRules): Promise<PrintedPicture | undefined> {
  const picture = await readPicture(path);
  const visible = visiblePixels(picture, rules.alpha_threshold);
  const { width: fullWidth, height: fullHeight } = picture;
  const whole = { left: 0, top: 0, width: fullWidth, height: fullHeight };
  const overview = Math.min(1, OVERVIEW / Math.max(fullWidth, fullHeight));
  const area = boxAround(withoutDirt(await trace(visible, whole, overview), rules.target_size_mm));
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
  const finest = Math.min(
    ((rules.target_size_mm / 25.4) * EDGE_DPI) / Math.max(crop.width, crop.height),
    Math.sqrt(MOST_EDGE_PIXELS / (crop.width * crop.height)),
  );
  const rings = withoutDirt(await trace(visible, crop, finest), rules.target_size_mm);
  const box = boxAround(rings);
  if (!box) return undefined;

  const unit = (rules.target_size_mm * perMM) / Math.max(box.right - box.left, box.bottom - box.top);
  const dpi = Math.round(72 / (unit * finest));
  const share = Math.min(1, rules.dpi / dpi);
  const { data, info } = await sharp(picture.pixels, { raw: { width: fullWidth, height: fullHeight, channels: 4 } })
    .extract(crop)
    .resize(Math.round(crop.width * share), Math.round(crop.height * share), { fit: 'fill' })
    .raw()
    .toBuffer({ resolveWithObject: true });
  const tolerance = SHARE_OF_EDGE * rules.simplify_tolerance_mm * perMM;
  const edges = rings.map((ring) => {
    const inPoints = ring.map((pixels) => pixels * unit);
    return simplifyRing(inPoints, tolerance).map((value) => Math.round(value * FINE));
  });
  const [width, height] = [crop.width * finest * unit, crop.height * finest * unit];
  return { pixels: data, columns: info.width, rows: info.height, width, height, dpi, edges };
}

/** One byte a pixel, all or nothing: then the edge lies between two pixels, however the picture is scaled. */
function visiblePixels({ pixels, width, height }: Picture, least: number): Sharp {
  const visible = Buffer.alloc(width * height);
  for (let at = 0; at < visible.length; at++) if (pixels[at * 4 + 3]! >= Math.max(1, least)) visible[at] = 255;
  return sharp(visible, { raw: { width, height, channels: 1 } });
}

/** The outlines in pixels of the scaled crop. */
async function trace(visible: Sharp, crop: Region, scale: number): Promise<Float64Array[]> {
  const width = Math.ceil(crop.width * scale);
  const height = Math.ceil(crop.height * scale);
  const shares = await visible
    .clone()
    .extract(crop)
    .resize(width, height, { fit: 'fill', kernel: 'cubic' })
    .toColourspace('b-w')
    .raw()
    .toBuffer();
  // A hair is thinner than a pixel where the picture is made smaller; else only the corners of pixels are rounded off.
  const edge = scale < 1 ? 255 / 8 : 255 / 3;
  const levels = new Uint8Array((width + 2) * (height + 2));
  for (let at = 0; at < shares.length; at++) {
    const framed = (Math.floor(at / width) + 1) * (width + 2) + (at % width) + 1;
    levels[framed] = Math.min(255, (shares[at]! * VISIBLE) / edge);
  }
  return traceOutlines(levels, width, height).map((ring) =>
    ring.map((value, at) => (at % 2 ? (value * crop.height * scale) / height : (value * crop.width * scale) / width)),
  );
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
