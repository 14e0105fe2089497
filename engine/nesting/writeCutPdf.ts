import type { CutWarning, FinishedCut, RegisterMark, Rgb } from '../../app/shared/engineCommands.ts';
import { roundMarks } from '../../app/shared/nest/registerMarks.ts';
import { perMM } from '../../app/shared/units.ts';
import { CutLineFinder } from '../pdf/CutLineFinder.ts';
import type { CutLine } from '../pdf/cutLines.ts';
import { drawCutLines } from '../pdf/drawCutLines.ts';
import { type Drawing, onLayer } from '../pdf/drawing.ts';
import { finishSheet } from '../pdf/finishSheet.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { withPdf } from '../pdf/openPdf.ts';
import { PdfWriter } from '../pdf/PdfWriter.ts';
import { disc } from '../pdf/registerMarks.ts';
import { SheetLayers } from '../pdf/SheetLayers.ts';
import { writeNumbers } from '../pdf/values.ts';

export interface CutSheet {
  /** In points. */
  width: number;
  height: number;
  lines: readonly CutLine[];
  mark: RegisterMark;
}

const CUT_LAYER = 'Cut';
const MARK_LAYER = 'Register Mark';

/** Millimetres. Drivers cut along lines up to this width and engrave wider ones. */
const WIDEST_CUT = 0.0254;
const HAIRLINE = 0.01;

/** Writes what a laser cuts: nothing but lines, in the colours by which it tells them apart. */
export function writeCutPdf(path: string, sheet: CutSheet, settings: FinishedCut): CutWarning[] {
  const widths = sheet.lines.map(({ pen }) => Math.round((pen.width / perMM) * 1e4) / 1e4);
  const lines = sheet.lines.map((line, index) => ({
    ...line,
    pen: { ...line.pen, width: cutWidth(settings, widths[index]!) * perMM },
  }));
  const cut = colorOf(settings.cutRgb, { r: 255, g: 0, b: 0 });
  const marks = drawMarks(sheet, settings, cut);

  const writer = new PdfWriter(path);
  try {
    const layers = new SheetLayers(writer);
    const content = `${cut} RG\n${drawCutLines(lines, sheet.height)}`;
    const drawings = [onLayer(layers.add(CUT_LAYER), { content, resources: {} })];
    if (marks.drawing) drawings.push(onLayer(layers.add(MARK_LAYER), marks.drawing));
    finishSheet(writer, { ...sheet, drawings, layers: layers.properties() });
  } catch (error) {
    writer.discard();
    throw error;
  }
  return [...(settings.cutWidthMode === 'original' ? widthWarnings(widths) : []), ...marks.warnings];
}

/** The cut lines of a cut PDF as it lies on the disk. */
export function readCutPdf(path: string): CutLine[] {
  return withPdf(path, (pdf) => new CutLineFinder([CUT_LAYER]).readPage(pdf.loadPage(0) as mupdf.PDFPage).lines);
}

/** In millimetres. */
function cutWidth({ cutWidthMode, cutWidthMm = 0 }: FinishedCut, original = 0): number {
  const width = cutWidthMode === 'custom' ? cutWidthMm : cutWidthMode === 'original' ? original : HAIRLINE;
  return width > 0 ? width : HAIRLINE;
}

function widthWarnings(widths: readonly number[]): CutWarning[] {
  const zero = widths.filter((width) => width === 0);
  const wide = widths.filter((width) => width > WIDEST_CUT);
  return [
    ...(zero.length ? [{ code: 'cut_width_zero', count: zero.length } as const] : []),
    ...(wide.length ? [{ code: 'cut_width_over', count: wide.length, max_mm: Math.max(...wide) } as const] : []),
  ];
}

function drawMarks(
  { mark, width, height }: CutSheet,
  settings: FinishedCut,
  cut: string,
): { drawing?: Drawing; warnings: CutWarning[] } {
  const { cutPdfMarkMode: mode, cutPdfMarkRgb } = settings;
  const marks =
    mark.enabled && (mode === 'outline' || mode === 'trotec') ? roundMarks(mark, width / perMM, height / perMM) : [];
  if (!marks.length) return { warnings: [] };
  const color = mode === 'trotec' ? '0 0 0' : colorOf(cutPdfMarkRgb, { r: 0, g: 0, b: 255 });
  // The laser could not tell them from the cut lines.
  if (color === cut) return { warnings: [{ code: 'cut_mark_color_conflict', count: marks.length }] };
  const discs = marks.map(({ centre: [x, y], radius }) =>
    disc({ centre: [x * perMM, height - y * perMM], radius: radius * perMM }),
  );
  const paint = mode === 'trotec' ? 'B' : 'S';
  const content = `${color} RG ${color} rg ${writeNumbers(cutWidth(settings) * perMM)} w\n${discs.map((one) => `${one}${paint}\n`).join('')}`;
  return { drawing: { content, resources: {} }, warnings: [] };
}

function colorOf(chosen: Rgb | undefined, fallback: Rgb): string {
  const isColor = (color: Rgb) =>
    [color.r, color.g, color.b].every((value) => Number.isInteger(value) && value >= 0 && value <= 255);
  const { r, g, b } = chosen && isColor(chosen) ? chosen : fallback;
  return writeNumbers(r / 255, g / 255, b / 255);
}
