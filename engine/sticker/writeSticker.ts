import { deflateSync } from 'node:zlib';
import { type Path, pointInPath, reversed, signedArea } from '../../app/shared/geometry/path.ts';
import { rememberCutNames, STICKER_TITLE } from '../nesting/cutLineNames.ts';
import type { Cmyk } from '../pdf/color.ts';
import { type Curve, toCurve, transformed } from '../pdf/curves.ts';
import { drawCutLines, inSpotColor, writeCurve } from '../pdf/drawCutLines.ts';
import { type Drawing, onLayer } from '../pdf/drawing.ts';
import { finishSheet } from '../pdf/finishSheet.ts';
import { addProfile } from '../pdf/outputIntent.ts';
import { PdfWriter } from '../pdf/PdfWriter.ts';
import { SheetLayers } from '../pdf/SheetLayers.ts';
import { writeNumbers } from '../pdf/values.ts';
import { FINE, grow } from './cutAround.ts';
import type { PrintedPicture } from './printedPicture.ts';

/** A cut line of a sticker as it is drawn. */
export interface StickerLine {
  curve: Curve;
  /** In points. */
  width: number;
  /** Null: it is drawn in CMYK. */
  ink: string | null;
  /** In per cent. */
  cmyk: readonly number[];
  layer: string;
}

export interface Sticker {
  /** In points; the lines are measured from the page's upper left corner. */
  width: number;
  height: number;
  /** From the uppermost to the lowest. */
  lines: readonly StickerLine[];
}

export interface StickerPicture {
  picture: PrintedPicture;
  /** Where its upper left corner lies on the page. */
  left: number;
  top: number;
  /** Moves its clipping edge; negative: inwards. */
  maskOffset: number;
  layer: string;
  rgbProfilePath: string;
}

export async function writeSticker(
  path: string,
  { width, height, lines }: Sticker,
  placed: StickerPicture,
  pressProfilePath?: string,
): Promise<void> {
  const writer = new PdfWriter(path);
  try {
    const layers = new SheetLayers(writer);
    const drawn = drawLines(layers, lines, height);
    const layer = layers.add(placed.layer);
    finishSheet(writer, {
      width,
      height,
      drawings: [onLayer(layer, await drawPicture(writer, placed, height)), ...drawn],
      layers: layers.properties(),
      press: pressProfilePath ? { path: pressProfilePath } : null,
      title: STICKER_TITLE,
      catalog: rememberCutNames(namesOf(lines)),
    });
  } catch (error) {
    writer.discard();
    throw error;
  }
}

/** Lowest first, each on its layer. */
export function drawLines(layers: SheetLayers, lines: readonly StickerLine[], pageHeight: number): Drawing[] {
  return lines
    .map(({ curve, width, ink, cmyk, layer }) => {
      const pen = { width, dashes: [], dashStart: 0 };
      const content = drawCutLines([{ curve, pen, names: [] }], pageHeight);
      const color = cmyk.map((percent) => percent / 100) as unknown as Cmyk;
      return onLayer(
        layers.add(layer),
        ink
          ? inSpotColor(ink, color, content)
          : { content: `q ${writeNumbers(...color)} K\n${content}Q\n`, resources: {} },
      );
    })
    .reverse();
}

/** All names by which the lines can be found. */
export const namesOf = (lines: readonly StickerLine[]) => [
  ...new Set(lines.flatMap(({ ink, layer }) => (ink ? [ink, layer] : [layer]))),
];

async function drawPicture(writer: PdfWriter, placed: StickerPicture, pageHeight: number): Promise<Drawing> {
  const { picture, left, top, maskOffset, rgbProfilePath } = placed;
  const { columns, rows, width, height, edges } = picture;
  const clip = clippingEdge(edges, maskOffset).map((path) =>
    writeCurve(transformed(toCurve(path.map((value) => value / FINE)), [1, 0, 0, -1, left, pageHeight - top])),
  );
  const { colors, opacity } = split(picture);
  const image = { Type: '/XObject', Subtype: '/Image', Width: columns, Height: rows, BitsPerComponent: 8 };
  const mask = writer.addStream({ ...image, ColorSpace: '/DeviceGray' }, opacity);
  const dictionary = { ...image, ColorSpace: ['/ICCBased', addProfile(writer, rgbProfilePath)], SMask: mask };
  // Drawings become smaller one way, photos the other.
  const packed = deflateSync(colors);
  const { default: sharp } = await import('sharp'); // Not at the start: commands without pictures would wait for it.
  const jpeg = await sharp(colors, { raw: { width: columns, height: rows, channels: 3 } })
    .jpeg({ quality: 95, chromaSubsampling: '4:4:4' })
    .toBuffer();
  const reference =
    packed.length < jpeg.length
      ? writer.addRawStream({ ...dictionary, Filter: '/FlateDecode' }, packed)
      : writer.addRawStream({ ...dictionary, Filter: '/DCTDecode' }, jpeg);
  const matrix = writeNumbers(width, 0, 0, height, left, pageHeight - top - height);
  return {
    content: `q\n${clip.join('')}W n\n${matrix} cm\n/Picture Do\nQ\n`,
    resources: { XObject: { Picture: reference } },
  };
}

/**
 * Piece by piece. Letters and thin lines, which would lose more than their edge, stay whole, and small holes do not
 * become large ones.
 */
function clippingEdge(edges: readonly Path[], maskOffset: number): Path[] {
  const area = (paths: readonly Path[]) => paths.reduce((sum, path) => sum + signedArea(path), 0);
  const holes = edges.filter((path) => signedArea(path) < 0);
  const growsTooMuch = (hole: Path) => area(grow([reversed(hole)], -maskOffset)) > 2 * -signedArea(hole);
  return edges
    .filter((path) => signedArea(path) > 0)
    .flatMap((outline) => {
      const own = holes.filter((hole) => pointInPath(hole[0]!, hole[1]!, outline) === 1);
      if (area(grow([outline, ...own], maskOffset)) < (2 / 3) * area([outline, ...own])) return [outline];
      return grow([outline, ...own.filter((hole) => !growsTooMuch(hole))], maskOffset);
    });
}

/** Where nothing shows, white: black would leave its mark beside the edge when the picture is compressed. */
function split({ pixels }: PrintedPicture): { colors: Buffer; opacity: Buffer } {
  const count = pixels.length / 4;
  const colors = Buffer.alloc(count * 3, 255);
  const opacity = Buffer.alloc(count);
  for (let at = 0; at < count; at++) {
    opacity[at] = pixels[at * 4 + 3]!;
    if (opacity[at]) pixels.copy(colors, at * 3, at * 4, at * 4 + 3);
  }
  return { colors, opacity };
}
