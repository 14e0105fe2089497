/*
 * Turns a request into sheets, a layout file and an answer. Pages are read and planned while the
 * PDF is open; warnings about its content join the layout, and the sheets are written only if
 * nothing stops them. A file that can't be opened leads to an empty layout with one stop instead
 * of an error. Either way the layout is saved as JSON, and the answer is drawn from it.
 */
import { existsSync, readdirSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { writeWhole } from '../../app/node/filesNow.ts';
import { messageOf } from '../../app/shared/errors.ts';
import type {
  ImposeAnswer,
  ImposeDetect,
  ImposeEnginePreset,
  ImposeLayout,
  ImposeRequest,
  SizeRequest,
} from '../../app/shared/impose/imposeCommand.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { withPdf } from '../pdf/openPdf.ts';
import { BookAnnotations } from './BookAnnotations.ts';
import { planSheets } from './plan/planSheets.ts';
import { facesByPage } from './plan/printFaces.ts';
import { readBook } from './readBook.ts';
import { warnOfLayers } from './warnOfLayers.ts';
import { writeSheets } from './writeSheets.ts';

/** Writes the sheets, unless there is a stop; the layout tells in any case how they look. */
export function imposeBook(request: ImposeRequest): ImposeAnswer {
  const start = performance.now();
  const layout = layOut(request);
  // Saved before the answer is returned, and also when there are stops: whoever reads the answer
  // finds the layout in place.
  writeWhole(request.layout_path, Buffer.from(JSON.stringify(layout)));
  const { stats, warnings, stops, detect, creep } = layout;
  return {
    ...(!stops.length && { output: request.output }),
    stats,
    warnings,
    stops,
    detect,
    ...(creep && { creep }),
    elapsed_ms: Math.round(performance.now() - start),
  };
}

/**
 * Plans as for printing but writes nothing. Errors in opening the file aren't turned into a stop
 * here: they reach the caller.
 */
export function detectSize({ input, preset, choices, file_label }: SizeRequest): ImposeDetect {
  return withPdf(input, (pdf) => planSheets(readBook(pdf), preset, choices, file_label).layout.detect);
}

/** Why no page of a file can be had; anything else that goes wrong is no fault of the file. */
const OPEN_REASONS: Record<string, string> = {
  ERR_PDF_NOT_FOUND: 'missing',
  ERR_PDF_PASSWORD: 'password',
  ERR_PDF_NO_PAGE: 'no_pages',
  ERR_NO_PDF: 'damaged',
  ERR_PDF_DAMAGED: 'damaged',
  ERR_PDF_INCOMPLETE: 'damaged',
};

function layOut(request: ImposeRequest): ImposeLayout {
  try {
    return withPdf(request.input, (pdf) => layOutPages(pdf, request));
  } catch (error) {
    // Found by the message of the error, which must be exactly one of these codes. Anything else
    // is thrown again, so a full disk isn't reported as a damaged file.
    const reason = OPEN_REASONS[messageOf(error)];
    if (!reason) throw error;
    return layoutWithoutPages(request.preset, reason);
  }
}

function layOutPages(pdf: mupdf.PDFDocument, request: ImposeRequest): ImposeLayout {
  const { output, preset, choices, font_path, file_label } = request;
  const plan = planSheets(readBook(pdf), preset, choices, file_label);
  const { layout } = plan;
  const facesOf = facesByPage(layout.sheets);
  // Pages that stand on no face are left out, so BookAnnotations is given only those that get
  // printed.
  const printed = layout.pages.map(({ index }) => index).filter((page) => facesOf([page]).length > 0);
  const annotations = new BookAnnotations(pdf, printed);
  const ofContent = [...annotations.warnings(preset.annots), ...warnOfLayers(pdf)];
  // Added even when there are stops, so that the user learns of everything at once. A warning that
  // names no pages gets the faces of an empty list.
  layout.warnings.push(...ofContent.map((warning) => ({ ...warning, faces: facesOf(warning.pages ?? []) })));
  if (!layout.stops.length) {
    annotations.settle(preset.annots);
    clearUnfinished(output);
    writeSheets(output, pdf, plan, font_path);
  }
  return layout;
}

/** A run that was ended in the middle leaves its part of the sheets, which can take hundreds of megabytes. */
function clearUnfinished(output: string): void {
  const [folder, name] = [dirname(output), basename(output)];
  if (!existsSync(folder)) return;
  // For an output sheets.pdf this takes sheets.pdf.1.tmp, but neither sheets.pdf itself nor
  // other.pdf.1.tmp.
  const unfinished = readdirSync(folder).filter((file) => file.startsWith(`${name}.`) && file.endsWith('.tmp'));
  for (const file of unfinished) rmSync(join(folder, file), { force: true });
}

/**
 * Has every part that a layout needs, so that its readers need no special case: there are no
 * sheets or pages, the counts are 0, and the size is the one set in the preset.
 */
function layoutWithoutPages(preset: ImposeEnginePreset, reason: string): ImposeLayout {
  const { w, h, bleed } = preset.trim;
  return {
    method: preset.method,
    duplex: preset.duplex,
    flip_axis: preset.flip_axis,
    sheet: preset.sheet,
    sheets: [],
    stops: [{ code: 'open_failed', page: null, options: [], values: { reason } }],
    warnings: [],
    stats: { sheets: 0, faces: 0, pages: 0, blanks: 0, duplex: preset.duplex },
    detect: {
      base: { w, h, source: 'fallback', bleed },
      groups: [],
      scan: false,
      reason: { code: 'fallback', visible: [0, 0] },
    },
    pages: [],
  };
}
