import { readFileSync } from 'node:fs';
import sharp, { type CreateRaw, type Sharp } from 'sharp';
import { writeWhole } from '../../app/node/filesNow.ts';

/** Upright and in sRGB; four bytes a pixel, the last for its opacity. */
export interface Picture {
  pixels: Buffer;
  width: number;
  height: number;
}

/** Enough for a sticker of half a metre; larger ones are only drawn coarser. */
const MOST_PIXELS = 50_000_000;

/** Where a bitmap file says how long it is. */
const LENGTH_OF_BITMAP = 2;

// What was read last is not read again soon, and each picture has its own process to itself.
sharp.cache(false);

/** Reads whatever a camera or a drawing program writes. Half a file is none. */
export async function readPicture(path: string): Promise<Picture> {
  const file = readFileSync(path);
  const source = file.toString('latin1', 0, 2) === 'BM' ? await readBitmap(file) : sharp(file, { failOn: 'error' });
  const { width, height } = await source.metadata();
  const scale = Math.sqrt(MOST_PIXELS / (width * height));
  const longest = Math.round(Math.max(width, height) * scale); // Whichever side that is once it is upright.
  const fitting = scale < 1 ? source.resize({ width: longest, height: longest, fit: 'inside' }) : source;
  const { data, info } = await fitting
    .autoOrient()
    .toColourspace('srgb')
    .ensureAlpha()
    .raw({ depth: 'uchar' })
    .toBuffer({ resolveWithObject: true });
  return { pixels: data, width: info.width, height: info.height };
}

/** The one kind of picture that the image library does not know. */
async function readBitmap(file: Buffer): Promise<Sharp> {
  if (file.length < file.readUInt32LE(LENGTH_OF_BITMAP)) throw new Error('The bitmap ends too early');
  const mupdf = await import('../pdf/mupdf.ts');
  const image = new mupdf.Image(file);
  const decoded = image.toPixmap();
  const picture = decoded.convertToColorSpace(mupdf.ColorSpace.DeviceRGB, true);
  const raw = { width: picture.getWidth(), height: picture.getHeight(), channels: picture.getNumberOfComponents() };
  const pixels = Buffer.from(picture.getPixels());
  for (const each of [picture, decoded, image]) each.destroy();
  return sharp(pixels, { raw: raw as CreateRaw });
}

export async function writePicture({ pixels, width, height }: Picture, path: string): Promise<void> {
  const png = sharp(pixels, { raw: { width, height, channels: 4 } }).png({ compressionLevel: 3 });
  writeWhole(path, await png.toBuffer());
}
