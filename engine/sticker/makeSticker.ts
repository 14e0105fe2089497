/*
 * Turns the cut-out picture of a job into its PDF, a cut line drawing and an outline.
 * `printPicture` gives the visible edges, and `drawCuts` lays the lines around them and moves
 * everything so that the page starts at zero. The PDF gets all lines, while the drawing has only
 * the curve of the first one, and `makeOutline` then works from that drawing.
 */
import { join } from 'node:path';
import { writeWhole } from '../../app/node/filesNow.ts';
import { defaultNestOptions } from '../../app/shared/mediator/defaultOptions.ts';
import type { CutLineOption, KissCutOption } from '../../app/shared/sticker/stickerCommands.ts';
import { perMM } from '../../app/shared/units.ts';
import { queuedJob } from '../hotfolder/queuedJobs.ts';
import { makeOutline } from '../outline/makeOutline.ts';
import { writeCutLine } from '../outline/svg.ts';
import { transformed } from '../pdf/curves.ts';
import { boundsOf, cutAround } from './cutAround.ts';
import { type PrintedPicture, printPicture } from './printedPicture.ts';
import { namesOf, type StickerLine, writeSticker } from './writeSticker.ts';

export interface StickerOptions {
  cutLine: CutLineOption;
  kissCut: KissCutOption;
  pressProfilePath?: string | undefined;
  rgbProfilePath: string;
}

/**
 * Both steps of a job build the path here, so the one that reads looks where the other wrote.
 */
export const cutOutPicture = (workFolder: string, jobId: string) =>
  join(workFolder, 'queued', jobId, 'derived', 'rembg', 'original_rembg.png');

/** Makes the PDF of a part from its picture without background, and the drawings that nesting reads. */
export async function makeSticker(workFolder: string, jobId: string, options: StickerOptions) {
  const { cutLine, kissCut } = options;
  const picture = await printPicture(cutOutPicture(workFolder, jobId), cutLine);
  // Nothing visible is left, or only specks below the smallest area. The code reaches the message,
  // since `outcomeOf` lets `ERR_` texts through.
  if (!picture) throw new Error('ERR_NO_PATHS');
  const { left, top, width, height, lines } = drawCuts(picture, cutLine, kissCut);
  const job = queuedJob(workFolder, jobId);
  await writeSticker(
    job.pdf,
    { width, height, lines },
    {
      picture,
      left,
      top,
      maskOffset: cutLine.mask_offset_mm,
      layer: cutLine.png_layer_name,
      rgbProfilePath: options.rgbProfilePath,
    },
    options.pressProfilePath,
  );

  const { nestRatio, lineEpsilon, polygonOffset, polygonOffsetK } = defaultNestOptions();
  // The first line is the die-cut line. A kiss cut appears here by its name only.
  const drawing = { width, height, ratio: nestRatio, curves: [lines[0]!.curve], names: namesOf(lines).join(',') };
  writeWhole(job.cutLine, Buffer.from(writeCutLine(drawing)));
  // Gets the path and not the curve, so the drawing has to be on disk before this call.
  makeOutline({
    cutLinePath: job.cutLine,
    outputPath: job.outline,
    samples: 20,
    tolerance: lineEpsilon,
    decimals: 4,
    growth: polygonOffset,
    adaptiveGrowth: polygonOffsetK,
  });
  // Rounds to two decimals: 50.006 mm becomes 50.01.
  const inMillimetres = (points: number) => Math.round((points / perMM) * 100) / 100;
  // These fields end up in the job's message. At 200 dpi with 300 asked for, the warning is added;
  // at 300 it is left out, as spreading `false` adds nothing.
  return {
    pdf_size_mm: [inMillimetres(width), inMillimetres(height)] as [number, number],
    ...(picture.dpi < cutLine.dpi && { dpi_warning: `해상도 ${picture.dpi}dpi (권장 ${cutLine.dpi}dpi)` }),
  };
}

/** The page is the box around the die-cut line; the picture's upper left corner lies at `left`, `top`. */
function drawCuts(picture: PrintedPicture, cutLine: CutLineOption, kissCut: KissCutOption) {
  // `cutAround` answers in this order, so the die-cut distance has to come first. Without a kiss
  // cut there is one curve and `kiss` is undefined; it is touched only under the same condition
  // below.
  const distances = [cutLine.offset_mm, ...(kissCut.enabled ? [kissCut.offset_mm] : [])];
  const [die, kiss] = cutAround(picture.edges, distances, cutLine);
  const { minX, minY, width, height } = boundsOf(die!);
  // Moves both curves by the same amount, which keeps the distance between them.
  const placed = (curve: typeof die) => transformed(curve!, [1, 0, 0, 1, -minX, -minY]);
  const lines: StickerLine[] = [
    {
      curve: placed(die),
      width: cutLine.cutline_width_pt,
      ink: cutLine.spot_color_name,
      cmyk: cutLine.spot_color_cmyk,
      layer: cutLine.cutline_layer_name,
    },
  ];
  if (kissCut.enabled) {
    lines.push({
      curve: placed(kiss),
      width: kissCut.width_pt,
      ink: kissCut.spot_color_name,
      cmyk: kissCut.spot_color_cmyk,
      layer: kissCut.layer_name,
    });
  }
  // The edges were measured from the picture's corner at 0, 0, so the picture moves along with the
  // lines: a `minX` of -8.5 puts it 8.5 points from the left.
  return { left: -minX, top: -minY, width, height, lines };
}
