import { dirname } from 'node:path';
import type { EnginePayload } from '../../app/shared/engineCommands.ts';
import { signedArea } from '../../app/shared/geometry/path.ts';
import { perMM } from '../../app/shared/units.ts';
import { foundCutNames } from '../hotfolder/queuedJobs.ts';
import {
  rememberCutNames,
  rememberedCutNames,
  STICKER_DIE_LAYER,
  STICKER_TITLE,
  USUAL_CUT_NAMES,
  USUAL_KISS_NAME,
} from '../nesting/cutLineNames.ts';
import { drawPages } from '../nesting/pages.ts';
import { readSilhouette } from '../outline/silhouette.ts';
import { type Curve, toCurve, toRing, transformed } from '../pdf/curves.ts';
import { finishSheet } from '../pdf/finishSheet.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { withPdf } from '../pdf/openPdf.ts';
import { PageCopier, type PageForm } from '../pdf/PageCopier.ts';
import { PdfWriter } from '../pdf/PdfWriter.ts';
import { loadPrintedPage } from '../pdf/printedPage.ts';
import { SheetLayers } from '../pdf/SheetLayers.ts';
import { boundsOf, cutAround, FINE, outerOutlines } from './cutAround.ts';
import { drawLines, namesOf, type StickerLine } from './writeSticker.ts';

type Resizing = EnginePayload<'sticker_resize_diecut'>;

const DPI = 300;

/** Writes a sticker anew on a page of the size asked for, whose edge is the die-cut line. */
export function resizeDieCut(payload: Resizing): void {
  const width = payload.die_cut_width_mm * perMM;
  const height = payload.die_cut_height_mm * perMM;
  const writer = new PdfWriter(payload.output_pdf);
  try {
    const layers = new SheetLayers(writer);
    // The input is closed before the output takes its place.
    const { page, edge } = withPdf(payload.input_pdf, (pdf) => {
      const cutLineNames = cutNames(payload, rememberedCutNames(pdf));
      const page = new PageCopier(writer, pdf, { layers, cutLineNames }).copyPages([0]).get(0)!;
      return { page, edge: formerEdge(pdf, page) };
    });
    const { minX, minY, width: formerWidth, height: formerHeight } = edge.box;
    const [left, top] = [(width - formerWidth) / 2 - minX, (height - formerHeight) / 2 - minY];
    const lines = newLines(payload, transformed(kissCutIn(edge, payload), [1, 0, 0, 1, left, top]));
    finishSheet(writer, {
      width,
      height,
      drawings: [drawPages([{ page, matrix: [1, 0, 0, 1, left, top] }], height), ...drawLines(layers, lines, height)],
      layers: layers.properties(),
      missingFonts: page.missingFonts,
      title: STICKER_TITLE,
      catalog: rememberCutNames(namesOf(lines)),
    });
  } catch (error) {
    writer.discard();
    throw error;
  }
}

/** Stickers of our own say what their lines are called, however the shop named them then. */
function cutNames(payload: Resizing, remembered: string[]): string[] {
  if (remembered.length) return remembered;
  const { existing_die_cut, die_cut_option, kiss_cut_regen, input_pdf } = payload;
  const { spot_color_name, layer_name } = existing_die_cut;
  const namesNow = [die_cut_option.spot_color_name, kiss_cut_regen.kiss_cut_spot_color_name].filter(
    (name) => name !== null,
  );
  const known = [spot_color_name, layer_name, ...namesNow, USUAL_KISS_NAME, ...USUAL_CUT_NAMES];
  return [...known, ...foundCutNames(dirname(input_pdf))];
}

interface FormerEdge {
  curves: Curve[];
  box: { minX: number; minY: number; width: number; height: number };
  /** Else it is the edge of what is printed. */
  isDieCut: boolean;
}

/** The outermost cut line, or the picture's edge where there is none. */
function formerEdge(pdf: mupdf.PDFDocument, { cutLines, width, height }: PageForm): FormerEdge {
  const areaOf = (curve: Curve) => Math.abs(signedArea(toRing(curve, 10)));
  const [dieCut] = cutLines
    .map(({ curve }) => curve)
    .filter(({ closed }) => closed)
    .sort((one, other) => areaOf(other) - areaOf(one));
  if (dieCut) return { curves: [dieCut], box: boundsOf(dieCut), isDieCut: true };
  const page = loadPrintedPage(pdf);
  try {
    return { curves: readSilhouette(page, DPI), box: { minX: 0, minY: 0, width, height }, isDieCut: false };
  } finally {
    page.destroy();
  }
}

function kissCutIn({ curves, isDieCut }: FormerEdge, { kiss_cut_regen: rules }: Resizing): Curve {
  const distance = rules.kiss_cut_offset_mm - (isDieCut ? rules.offset_mm : 0);
  const rings = outerOutlines(curves.map((curve) => toRing(curve, 20).map((value) => Math.round(value * FINE))));
  const [line] = cutAround(rings, [distance], {
    cusp_round_mm: 0,
    simplify_tolerance_mm: 0, // The former line has had its share.
    bezier_fit_tolerance_mm: rules.simplify_tolerance_mm,
  });
  return line!;
}

function newLines(payload: Resizing, kissCut: Curve): StickerLine[] {
  const { die_cut_option: die, kiss_cut_regen: kiss } = payload;
  const [right, bottom] = [payload.die_cut_width_mm * perMM, payload.die_cut_height_mm * perMM];
  return [
    {
      curve: toCurve(Float64Array.of(0, 0, right, 0, right, bottom, 0, bottom)),
      width: die.cutline_width_pt,
      ink: die.spot_color_enabled ? die.spot_color_name : null,
      cmyk: die.spot_color_cmyk,
      layer: STICKER_DIE_LAYER,
    },
    {
      curve: kissCut,
      width: kiss.kiss_cut_width_pt,
      ink: kiss.kiss_cut_spot_enabled ? kiss.kiss_cut_spot_color_name : null,
      cmyk: kiss.kiss_cut_spot_color_cmyk,
      layer: USUAL_KISS_NAME,
    },
  ];
}
