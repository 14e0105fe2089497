import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { ImposeCommands } from '../../app/shared/impose/imposeCommand.ts';
import { perMM } from '../../app/shared/units.ts';
import { PdfWriter } from '../pdf/PdfWriter.ts';
import { writeNumbers } from '../pdf/values.ts';
import { SheetTexts } from './SheetTexts.ts';
import { writePages } from './writePages.ts';

type SampleBook = ImposeCommands['impose_sample']['payload'];

/** Answers where the book lies. One of the same size is there already after the first time. */
export function writeSampleBook({ trim_w, trim_h, bleed, pages, cache_dir, font_path }: SampleBook): string {
  const path = join(cache_dir, `${pages}-${trim_w}x${trim_h}-${bleed}.pdf`);
  if (existsSync(path)) return path;
  const writer = new PdfWriter(path);
  try {
    const [width, height, edge] = [trim_w * perMM, trim_h * perMM, bleed * perMM];
    const texts = new SheetTexts(font_path);
    const contents = Array.from({ length: pages }, (_, at) => drawPage(width, height, edge, at + 1, texts));
    const resources = texts.embed(writer);
    const box = [-edge, -edge, width + edge, height + edge];
    writePages(
      writer,
      contents.map((content) => ({ box, trim: [0, 0, width, height], content, resources })),
    );
  } catch (error) {
    writer.discard();
    throw error;
  }
  return path;
}

/** All by the page's shorter side. */
const PANEL_MARGIN = 0.08;
const NUMBER_SIZE = 0.5;
const ARROW_SIZE = 0.09;

/** Colour up to the edge of the bleed, in it a white panel with the number and an arrow to the page's head. */
function drawPage(width: number, height: number, bleed: number, page: number, texts: SheetTexts): string {
  const side = Math.min(width, height);
  const [margin, size, arrow] = [side * PANEL_MARGIN, side * NUMBER_SIZE, side * ARROW_SIZE];
  const [middle, baseline] = [width / 2, height / 2 - size * 0.36];
  const arrowFoot = baseline + size * 0.95;
  const number = { text: String(page), x: 0, y: 0, align: 'center', rotate: 0, size } as const;
  return [
    '0.3 0.13 0 0 k',
    `${writeNumbers(-bleed, -bleed, width + 2 * bleed, height + 2 * bleed)} re f`,
    '1 g',
    `${writeNumbers(margin, margin, width - 2 * margin, height - 2 * margin)} re f`,
    '0 0 0 0.85 k',
    `${writeNumbers(middle - arrow, arrowFoot)} m ${writeNumbers(middle + arrow, arrowFoot)} l`,
    `${writeNumbers(middle, arrowFoot + arrow)} l f`,
    texts.draw(number, [middle, baseline]),
  ].join('\n');
}
