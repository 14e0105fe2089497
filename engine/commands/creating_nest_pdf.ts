/*
 * Turns a finished nesting into `nested.pdf` in the same folder. The placement is read first,
 * because that fills the map of outlines from which the cut names are gathered. A page is then
 * copied for each placed copy, given an area of its own, and drawn with the register marks above
 * it. With `finalize` the cut files are written too, and the sheet gets a press profile and white
 * under its marks; without it the cut names are noted in the catalog.
 */
import { basename, join } from 'node:path';
import { readWhenFree } from '../../app/node/filesNow.ts';
import type { FinishedCut, NestPdf, RegisterMark, WhiteUnder } from '../../app/shared/engineCommands.ts';
import { perMM } from '../../app/shared/units.ts';
import { queuedJob } from '../hotfolder/queuedJobs.ts';
import { cutNamesOf, rememberCutNames, USUAL_CUT_NAMES, USUAL_KISS_NAME } from '../nesting/cutLineNames.ts';
import { markSurroundings } from '../nesting/markSurroundings.ts';
import { ownAreas } from '../nesting/ownAreas.ts';
import { copyPages, drawPages, fontsMissingIn, type PlacedPage } from '../nesting/pages.ts';
import { type PlacedCopy, type Placement, readPlacement } from '../nesting/readPlacement.ts';
import { writeCutFiles } from '../nesting/writeCutFiles.ts';
import { type PartOutline, readOutline } from '../outline/svg.ts';
import { asForm, inMatrix } from '../pdf/drawing.ts';
import { finishSheet } from '../pdf/finishSheet.ts';
import { addProfile } from '../pdf/outputIntent.ts';
import type { PageForm } from '../pdf/PageCopier.ts';
import { PdfWriter } from '../pdf/PdfWriter.ts';
import { drawRegisterMarks, REGISTER_MARKS } from '../pdf/registerMarks.ts';
import { SheetLayers } from '../pdf/SheetLayers.ts';
import type { Command } from '../runCommand.ts';

export const run: Command<'creating_nest_pdf'> = async (payload) => {
  const { process_id: id, hotfolder, ratio } = payload;
  const folder = join(hotfolder, 'processing', 'nesting', plainName(id));
  const outlines = new Map<string, PartOutline>();
  const outlineOf = (partId: string) => {
    // Copies of one part share its outline, so the file is read on the first request only.
    const known = outlines.get(partId) ?? readOutline(readWhenFree(partOf(partId).outline).toString());
    outlines.set(partId, known);
    return known;
  };
  const partOf = (partId: string) => queuedJob(hotfolder, plainName(partId));

  // Has to come before the cut names are gathered, since `outlines` is filled only through
  // `outlineOf`.
  const placement = readPlacement(readWhenFree(join(folder, `${id}_final.svg`)).toString(), ratio, outlineOf);
  const output = join(folder, 'nested.pdf');
  const writer = new PdfWriter(output);
  let fonts: string[];
  try {
    const cutNames = new Set([...outlines.values()].flatMap(({ cutLineNames }) => cutLineNames));
    fonts = writeSheet(writer, placement, { folder, payload, cutNames, pdfOf: (partId) => partOf(partId).pdf });
  } catch (error) {
    // Drops the half-written sheet before the error goes on to the caller.
    writer.discard();
    throw error;
  }
  // Spreading a length of 0 adds no entry, so `fonts_missing` is in the answer only when it has
  // names to give.
  return { output, count: placement.copies.length, ...(fonts.length && { fonts_missing: fonts }) };
};

/** What a folder is called by. */
function plainName(name: string): string {
  // For 'a/b' `basename` gives 'b', which differs and is refused. For '..' it gives '..' again, so
  // that name needs a check of its own.
  if (!name || name === '..' || basename(name) !== name) throw new Error(`'${name}' is no name of a job`);
  return name;
}

interface Job {
  folder: string;
  payload: NestPdf;
  cutNames: Set<string>;
  pdfOf(partId: string): string;
}

/** Answers the names of fonts that the sheet lacks. */
function writeSheet(writer: PdfWriter, placement: Placement, { folder, payload, cutNames, pdfOf }: Job): string[] {
  const { width, height, copies } = placement;
  const { finalize } = payload;
  const layers = new SheetLayers(writer);
  const laserCuts = finalize ? [...cutNames, ...cutNamesOf(finalize), ...USUAL_CUT_NAMES] : [];
  // Asks for one page per copy in the order of `copies`, so that `pages[at]` belongs to
  // `copies[at]` from here on.
  const pages = copyPages(
    writer,
    copies.map(({ partId }) => ({ path: pdfOf(partId), page: 0 })),
    {
      layers,
      ...(finalize && {
        cutLineNames: [...laserCuts, USUAL_KISS_NAME], // The laser can't make such a cut, but it is no print either.
        rgbProfile: addProfile(writer, finalize.srgbProfilePath),
      }),
    },
  );
  // The same mark decides what the pages keep clear of, goes into the cut files and is drawn, so
  // the three agree.
  const mark = registerMark(payload);
  const placed = placePages(placement, pages, mark);
  if (finalize) {
    const sheet = { width, height, pages: placed, mark, layerNames: layers.names, cutNames: laserCuts };
    writeCutFiles(folder, sheet, finalize);
  }

  const marks = drawRegisterMarks(mark, finalize && whiteUnder(finalize), width / perMM, height / perMM);
  const missingFonts = fontsMissingIn(pages);
  // Marks are measured in millimetres downwards from the upper left corner, the PDF in points
  // upwards. A mark at 10, 20 lands at 10 * perMM, height - 20 * perMM.
  const drawnMarks = inMatrix([perMM, 0, 0, -perMM, 0, height], marks);
  finishSheet(writer, {
    width,
    height,
    drawings: [
      drawPages(placed, height),
      ...(marks.content ? [asForm(writer, REGISTER_MARKS, [0, 0, width, height], drawnMarks)] : []),
    ],
    layers: layers.properties(),
    press: finalize?.outputProfile,
    missingFonts,
    title: 'Moxtrel nesting',
    catalog: finalize ? {} : rememberCutNames([...cutNames]),
  });
  return missingFonts;
}

function placePages(placement: Placement, pages: readonly PageForm[], mark: RegisterMark): PlacedPage[] {
  const { copies, usable } = placement;
  // Applies the copy's matrix to the four corners of its page. With [0, 1, -1, 0, 50, 0] the
  // corner (30, 0) goes to (50, 30).
  const corners = ({ matrix }: PlacedCopy, { width, height }: PageForm) =>
    [[0, 0] as const, [width, 0] as const, [width, height] as const, [0, height] as const].map(([x, y]) => ({
      x: matrix[0] * x + matrix[2] * y + matrix[4],
      y: matrix[1] * x + matrix[3] * y + matrix[5],
    }));
  const keptClear = markSurroundings(
    mark,
    placement,
    copies.map(({ outline }) => outline),
  );
  const areas = ownAreas(
    copies.map((copy, at) => ({ outline: copy.outline, page: corners(copy, pages[at]!) })),
    { usable, keptClear },
  );
  return copies.map(({ matrix }, at) => ({ page: pages[at]!, matrix, area: areas[at] }));
}

/**
 * Radii become diameters. A second radius of 0 counts as not given: radii of 3 and 0 make both
 * diameters 6. Measures of the L shape are left out when undefined instead of being passed on as
 * such.
 */
function registerMark(payload: NestPdf): RegisterMark {
  const { mark_radius: radius, mark_radius2: smallRadius } = payload;
  return {
    enabled: payload.is_mark,
    type: payload.mark_type ?? 'circle',
    diameter: radius * 2,
    orientationDiameter: (smallRadius || radius) * 2,
    margin: payload.mark_margin,
    ...(payload.mark_l_length !== undefined && { lLength: payload.mark_l_length }),
    ...(payload.mark_l_line_width !== undefined && { lLineWidth: payload.mark_l_line_width }),
    ...(payload.mark_l_margin !== undefined && { lMargin: payload.mark_l_margin }),
  };
}

/**
 * White is printed only on an explicit true, and overprints unless that is explicitly false. A
 * size of 0 is kept, while an empty name falls back to 'Spot1'.
 */
function whiteUnder(finalize: FinishedCut): WhiteUnder {
  return {
    enabled: finalize.whiteUnderEnabled === true,
    size: finalize.whiteUnderSize ?? 7,
    spotName: finalize.whiteUnderSpotName || 'Spot1',
    overprint: finalize.whiteUnderOverprint !== false,
  };
}
