/*
 * Puts pages of PDFs into given boxes on a sheet, stretched to the box and turned where asked, and
 * adds register marks. Places are kept in points from the upper left corner until drawing, where
 * the sheet's height turns them upwards. With `production` the names of cut lines are collected
 * before the pages are copied, and the copied lines are then sorted into die and kiss cuts for the
 * sticker layout; otherwise the drawings are just the pages and the marks above them.
 */
import { resolve } from 'node:path';
import type { SheetItem, SheetPdf, StickerProductionPdf } from '../../app/shared/engineCommands.ts';
import { perMM } from '../../app/shared/units.ts';
import { foundCutNames } from '../hotfolder/queuedJobs.ts';
import { type CutKinds, cutKindsOfPage } from '../nesting/cutKinds.ts';
import { copyPages, drawPages, fontsMissingIn, type PlacedPage } from '../nesting/pages.ts';
import { layStickerSheet, stickerCutNames } from '../nesting/stickerProduction.ts';
import { moved } from '../pdf/cutLines.ts';
import { inMatrix } from '../pdf/drawing.ts';
import { finishSheet } from '../pdf/finishSheet.ts';
import type { Matrix } from '../pdf/mupdf.ts';
import { addProfile } from '../pdf/outputIntent.ts';
import type { PageForm } from '../pdf/PageCopier.ts';
import { PdfWriter } from '../pdf/PdfWriter.ts';
import { drawRegisterMarks } from '../pdf/registerMarks.ts';
import { SheetLayers } from '../pdf/SheetLayers.ts';
import type { Command } from '../runCommand.ts';

export const run: Command<'creating_sheet_nest_pdf'> = async (sheet) => {
  const writer = new PdfWriter(sheet.output_path);
  try {
    writeSheet(writer, sheet);
  } catch (error) {
    // A sheet that lacks a part must not stay on disk, so it is dropped before the error goes on.
    writer.discard();
    throw error;
  }
  return { output: sheet.output_path, count: sheet.items.length };
};

function writeSheet(writer: PdfWriter, sheet: SheetPdf): void {
  const { items, production, output_profile: press } = sheet;
  const width = sheet.sheet_w_mm * perMM;
  const height = sheet.sheet_h_mm * perMM;
  const layers = new SheetLayers(writer);
  // Items often share a folder; the set has each searched for cut names once.
  const jobFolders = new Set(items.map(({ folder }) => folder));
  // Keeps the order of the items, so `pages[at]` is the page of `items[at]`. An item without a
  // page number takes the first page.
  const pages = copyPages(
    writer,
    items.map(({ folder, file, page = 0 }) => ({ path: resolve(folder, file), page })),
    {
      layers,
      ...(production && {
        cutLineNames: [...stickerCutNames(production), ...[...jobFolders].flatMap(foundCutNames)],
        rgbProfile: addProfile(writer, production.srgb_profile_path),
      }),
    },
  );
  const placed = items.map((item, at) => ({ page: pages[at]!, matrix: boxMatrix(item, pages[at]!) }));
  const image = drawPages(placed, height);
  const marks = inMatrix(
    [perMM, 0, 0, -perMM, 0, height],
    drawRegisterMarks(sheet.register_mark, sheet.white_under, sheet.sheet_w_mm, sheet.sheet_h_mm),
  );
  const drawings = production
    ? layStickerSheet(layers, { height, image, marks, cuts: cutsOf(placed, production) }, production)
    : [image, marks];
  finishSheet(writer, {
    width,
    height,
    drawings,
    layers: layers.properties({ areInside: Boolean(production) }),
    press,
    missingFonts: fontsMissingIn(pages),
    ...(production && { title: production.title }),
  });
}

/**
 * Sorts the lines once per page form, still in the page's own measures, and then moves them with
 * the matrix of each place where that form lies.
 */
function cutsOf(placed: readonly PlacedPage[], production: StickerProductionPdf): CutKinds {
  const kinds = new Map(placed.map(({ page }) => [page, cutKindsOfPage(page.cutLines, production)]));
  const onSheet = (kind: keyof CutKinds) =>
    placed.flatMap(({ page, matrix }) => kinds.get(page)![kind].map((line) => moved(line, matrix)));
  return { die: onSheet('die'), kiss: onSheet('kiss') };
}

/** Fits a page into the item's box on the sheet, both measured in points from the upper left corner. */
function boxMatrix({ x, y, w, h, rot, rotated }: SheetItem, { width, height }: PageForm): Matrix {
  // `rot` wins over `rotated`, even when it is 0. A page of 100 by 50 turned into a box at 10, 20
  // of 20 by 40 gets [0, 0.4, -0.4, 0, 30, 20]: its upper left corner goes to 30, 20, the upper
  // right of the box.
  const inMillimetres: Matrix =
    (rot ?? (rotated ? 90 : 0)) === 90 ? [0, h / width, -w / height, 0, x + w, y] : [w / width, 0, 0, h / height, x, y];
  return inMillimetres.map((value) => value * perMM) as Matrix;
}
