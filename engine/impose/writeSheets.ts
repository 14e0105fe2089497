/*
 * Writes the planned sheets into a new PDF. The pages in use are copied from the book first, then
 * each face is drawn from its cells with the marks and texts on top, and at the end the font is
 * embedded and the page objects are written. The plan measures in millimetres from the top left,
 * the file in points from the bottom left, so lengths are converted on the way.
 */
import type { ImposeCell } from '../../app/shared/impose/imposeCommand.ts';
import { perMM } from '../../app/shared/units.ts';
import { drawPages, type PlacedPage } from '../nesting/pages.ts';
import type { Drawing } from '../pdf/drawing.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { ObjectCopier } from '../pdf/ObjectCopier.ts';
import { PageCopier, type PageForm } from '../pdf/PageCopier.ts';
import { PdfWriter } from '../pdf/PdfWriter.ts';
import { SheetLayers } from '../pdf/SheetLayers.ts';
import { writeNumbers } from '../pdf/values.ts';
import { SheetTexts } from './SheetTexts.ts';
import type { FaceAdditions, SheetPlan } from './sheetPlan.ts';
import { writePages } from './writePages.ts';

/** In points. */
const MARK_WIDTH = 0.25;

/** Each page of the book is copied once, however often it stands on the sheets. */
export function writeSheets(path: string, book: mupdf.PDFDocument, plan: SheetPlan, fontPath: string): void {
  const writer = new PdfWriter(path);
  try {
    const { sheets, sheet } = plan.layout;
    const [width, height] = [sheet.w * perMM, sheet.h * perMM];
    const layers = new SheetLayers(writer);
    // Cells count pages from 1, the copier from 0: page 5 is asked for as 4. Blank cells have no
    // page and drop out.
    const used = sheets.flatMap(({ cells }) => cells.flatMap(({ page }) => (page === null ? [] : page - 1)));
    const pages = new PageCopier(writer, book, { layers, isWhole: true }).copyPages(used);
    const texts = new SheetTexts(fontPath);
    const drawings = sheets.map(({ cells }, at): Drawing => {
      const placed = cells.flatMap((cell) => (cell.page === null ? [] : placePage(cell, pages.get(cell.page - 1)!)));
      const { content, resources } = drawPages(placed, height);
      // `additions` runs parallel to the faces of the layout, so both must have the same order and
      // length.
      return { content: content + drawAdditions(plan.additions[at]!, texts, height), resources };
    });
    // Comes after all faces have drawn their texts. Below, this `Font` replaces one that the
    // drawing's own resources may hold.
    const { Font } = texts.embed(writer);
    const box = [0, 0, width, height];
    writePages(
      writer,
      drawings.map(({ content, resources }) => ({ content, resources: { ...resources, Font }, box, trim: box })),
      {
        OCProperties: layers.properties(),
        // What the inks of the book mean.
        OutputIntents: new ObjectCopier(writer, book).copy(book.getTrailer().get('Root', 'OutputIntents')) ?? undefined,
      },
    );
  } catch (error) {
    // Drops the output that was begun; the caller still gets the error.
    writer.discard();
    throw error;
  }
}

/** Nothing of a page shows outside its `clip`. */
function placePage({ place, clip, rotate = 0 }: ImposeCell, page: PageForm): PlacedPage[] {
  // A cell that was planned with a problem has a place but no clip, and stays empty on the sheet.
  if (!place || !clip) return [];
  // Here the tuple holds x, y, width and height, while the next one holds the corners of the clip.
  const [x, y, w, h] = [place.x, place.y, place.w, place.h].map((length) => length * perMM) as mupdf.Rect;
  const [left, top, right, bottom] = [clip.x, clip.y, clip.x + clip.w, clip.y + clip.h].map(
    (at) => at * perMM,
  ) as mupdf.Rect;
  const { width, height } = page;
  // Each matrix stretches the whole page onto the place and moves its origin to the corner where
  // the turn puts it. At 90 and 270 the sides swap: the page's width is scaled to the height of
  // the place.
  const matrices: Record<number, mupdf.Matrix> = {
    0: [w / width, 0, 0, h / height, x, y],
    90: [0, h / width, -w / height, 0, x + w, y],
    180: [-w / width, 0, 0, -h / height, x + w, y + h],
    270: [0, -h / width, w / height, 0, x, y + h],
  };
  return [
    { page, matrix: matrices[rotate]!, area: [Float64Array.of(left, top, right, top, right, bottom, left, bottom)] },
  ];
}

function drawAdditions({ lines, texts }: FaceAdditions, setter: SheetTexts, height: number): string {
  // Turns the y axis over: on a sheet 297 mm high, a point 10 mm from the top lies 287 mm above
  // the bottom.
  const onSheet = (x: number, y: number) => [x * perMM, height - y * perMM] as const;
  // These only build the path; a single `S` strokes all of them together.
  const marks = lines.map(
    ({ from, to }) => `${writeNumbers(...onSheet(...from))} m ${writeNumbers(...onSheet(...to))} l\n`,
  );
  const drawn = texts.map((text) => setter.draw(text, onSheet(text.x, text.y)));
  // Black ink alone: others would cost each page as much as a coloured one.
  return `${marks.length ? `0 0 0 1 K ${MARK_WIDTH} w\n${marks.join('')}S\n` : ''}${drawn.length ? `0 0 0 1 k\n${drawn.join('')}` : ''}`;
}
