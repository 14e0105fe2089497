import { writeWhole } from '../../app/node/filesNow.ts';
import type { CutLineSearch, CutLineSource } from '../../app/shared/engineCommands.ts';
import { signedArea } from '../../app/shared/geometry/path.ts';
import type { CutLineFault } from '../../app/shared/partFaults.ts';
import { cutNamesToFind, rememberedCutNames } from '../nesting/cutLineNames.ts';
import { CutLineFinder } from '../pdf/CutLineFinder.ts';
import { type Curve, toCurve, toRing } from '../pdf/curves.ts';
import { joinCurves } from '../pdf/joinCurves.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { withPdf } from '../pdf/openPdf.ts';
import { loadPrintedPage } from '../pdf/printedPage.ts';
import { unpackJbig2 } from '../pdf/unpackJbig2.ts';
import { closeGaps } from './closeGaps.ts';
import { readSilhouette } from './silhouette.ts';
import { writeCutLine } from './svg.ts';

export interface CutLineJob {
  pdfPath: string;
  outputPath: string;
  search: CutLineSearch;
}

/** In square points. */
const SMALLEST_AREA = 0.1;
const DEFAULT_DPI = 300;

/** Gaps of up to twice this are closed between many pieces, in points. */
const REACH = 10;

/** Parts of a point that are told apart for clipping. */
const FINE = 1000;

/** Writes the cut line of a PDF's first page as an SVG. */
export function makeCutLine({ pdfPath, outputPath, search }: CutLineJob): CutLineSource | { fault: CutLineFault } {
  return withPdf(pdfPath, (pdf) => {
    const page = loadPrintedPage(pdf);
    try {
      const [left, top, right, bottom] = page.getBounds();
      const [width, height] = [right - left, bottom - top];
      if (!(width > 0 && height > 0)) return { fault: `ERR_INVALID_PAGE_SIZE|${width}x${height}` };
      const found = findCutLine(page, search, [cutNamesToFind(search), rememberedCutNames(pdf)]);
      if ('fault' in found) return found;
      const { curves, names } = found;
      const drawing = { width, height, ratio: search.ratio, curves, names, sought: search.layer };
      writeWhole(outputPath, Buffer.from(writeCutLine(drawing, search.size)));
      return found.source;
    } finally {
      page.destroy();
    }
  });
}

interface FoundCutLine {
  curves: Curve[];
  source: CutLineSource;
  /** Of the layers that were looked for, separated by commas. */
  names: string;
}

/** PDFs of our own remember what their cut lines are called: that helps where none of the other names is found. */
function findCutLine(
  page: mupdf.PDFPage,
  search: CutLineSearch,
  [names = [], ...others]: readonly (readonly string[])[],
): FoundCutLine | { fault: CutLineFault } {
  const { lines, isThere } = new CutLineFinder(names).readPage(page);
  if (!isThere) {
    if (others.length) return findCutLine(page, search, others);
    if (!search.fallback_image_area) return { fault: 'ERR_CUTLINE_NOT_FOUND' };
    unpackJbig2(page.getObject());
    const silhouette = readSilhouette(page, search.image_area_dpi || DEFAULT_DPI);
    return silhouette.length
      ? { curves: withoutGaps(silhouette), source: 'image_area', names: '' }
      : { fault: 'ERR_NO_PATHS' };
  }
  if (!lines.length) return { fault: `ERR_NO_PATH_IN_LAYER|${search.layer}` };
  const closed = joinCurves(lines.map(({ curve }) => curve)).filter((curve) => curve.closed);
  if (!closed.length) return { fault: 'ERR_NO_CLOSED_CURVE' };
  const areas = closed.filter((curve) => Math.abs(signedArea(toRing(curve, 8))) >= SMALLEST_AREA);
  return areas.length ? { curves: areas, source: 'layer', names: names.join(',') } : { fault: 'ERR_NO_VALID_PATHS' };
}

/** Print without a cut line is seldom in one piece: a page of text has thousands. */
function withoutGaps(silhouette: readonly Curve[]): Curve[] {
  const pieces = silhouette.map((curve) => toRing(curve, 1).map((points) => Math.round(points * FINE)));
  return closeGaps(pieces, REACH * FINE).map((piece) => toCurve(piece.map((at) => at / FINE)));
}
