/*
 * Writes large PDFs through PdfWriter. writeManyPages lays down the page tree and a shared font
 * and asks a callback for each page's content; writeScans is one such caller, with a full-page
 * picture on every page.
 */
import sharp from 'sharp';
import { PdfWriter } from '../pdf/PdfWriter.ts';
import type { PdfDictionary } from '../pdf/values.ts';

/** 1,000 pages and 350 MB, as they come from a scanner. */
export async function writeScans(path: string): Promise<void> {
  const [width, height] = [1200, 1700];
  // Scattered greys from 150 to 209; an even surface would compress to almost nothing.
  const grain = Buffer.from(Array.from({ length: width * height }, (_, at) => 150 + (((at * 2654435761) >>> 24) % 60)));
  const scan = await sharp(grain, { raw: { width, height, channels: 1 } })
    .jpeg({ quality: 62 })
    .toBuffer();
  const image = { Type: '/XObject', Subtype: '/Image', Width: width, Height: height, BitsPerComponent: 8 };
  writeManyPages(path, 1000, (writer) => {
    // Compressed once but added anew for each page, which makes the file large.
    const picture = writer.addRawStream({ ...image, ColorSpace: '/DeviceGray', Filter: '/DCTDecode' }, scan);
    return { Contents: writer.addStream({}, 'q 595 0 0 842 0 0 cm /Scan Do Q'), XObject: { Scan: picture } };
  });
}

/** `write` answers the content of a page, which may use the font `F`, and the pictures in it. */
export function writeManyPages(
  path: string,
  count: number,
  write: (writer: PdfWriter, page: number) => PdfDictionary,
): void {
  const writer = new PdfWriter(path);
  // Pages name their parent before it can be written, so its number is reserved.
  const tree = writer.reserve();
  const program = writer.addStream({}, 'an embedded font, which nobody draws here');
  const font = { Type: '/Font', Subtype: '/TrueType', BaseFont: '/Text', FontDescriptor: { FontFile2: program } };
  const F = writer.add(font);
  const pages = Array.from({ length: count }, (_, page) => {
    const { Contents, XObject } = write(writer, page);
    const Resources = { Font: { F }, XObject };
    return writer.add({ Type: '/Page', Parent: tree, MediaBox: [0, 0, 595, 842], Resources, Contents });
  });
  // Fills the reserved number, now that all pages are known.
  writer.add({ Type: '/Pages', Kids: pages, Count: count }, tree);
  writer.finish(writer.add({ Type: '/Catalog', Pages: tree }));
}
