import type { Drawing } from '../pdf/drawing.ts';
import type { PdfWriter } from '../pdf/PdfWriter.ts';
import type { PdfDictionary } from '../pdf/values.ts';

export interface WrittenPage extends Drawing {
  /** Of the medium and of the finished page, in points. */
  box: number[];
  trim: number[];
}

/**
 * Writes the pages and ends the file. The page objects stand together behind all else: readers fetch every one of them
 * before they show the first page, and the window gets the file piece by piece.
 */
export function writePages(writer: PdfWriter, pages: readonly WrittenPage[], catalog: PdfDictionary = {}): void {
  const contents = pages.map(({ content }) => writer.addStream({}, content));
  const Parent = writer.reserve();
  const Kids = pages.map(({ box, trim, resources }, at) =>
    writer.add({ Type: '/Page', Parent, MediaBox: box, TrimBox: trim, Resources: resources, Contents: contents[at]! }),
  );
  writer.add({ Type: '/Pages', Kids, Count: Kids.length }, Parent);
  writer.finish(writer.add({ Type: '/Catalog', Pages: Parent, ...catalog }));
}
