/*
 * Turns a book, its preset and the user's choices into a full plan: the layout of each face, plus
 * the lines and texts printed on it. The page format comes first, since fitting the pages and
 * laying out the cells both need it. The order of pages then fills the cells, fronts are built
 * before backs, and stops and warnings are gathered once the faces are known. Pages keep their
 * original numbers throughout, also when others are left out.
 */
import { type CreepPlan, creepPlan } from '../../../app/shared/impose/creep.ts';
import type {
  EngineCreep,
  ImposeEnginePreset,
  ImposeFace,
  PageChoice,
} from '../../../app/shared/impose/imposeCommand.ts';
import type { Book } from '../book.ts';
import type { SheetPlan } from '../sheetPlan.ts';
import { rounded } from './areas.ts';
import { findBookFormat } from './bookFormat.ts';
import { layCells, sheetOf } from './cellBlock.ts';
import { findStops, findWarnings } from './findings.ts';
import { drawMarks, placeFileName } from './marks.ts';
import { fitPages } from './pageFit.ts';
import { numberPages, placeNumber } from './pageNumbers.ts';
import { backOf, facesByPage, frontOf, type LeafSide, printCell } from './printFaces.ts';
import { orderPages } from './sheetOrder.ts';

/**
 * What goes where. A stop in the layout means that nothing may be written: the layout then shows the sheets as they
 * would be. The book has at least one page.
 */
export function planSheets(
  book: Book,
  preset: ImposeEnginePreset,
  choices: Record<string, PageChoice>,
  fileLabel: string,
): SheetPlan {
  const pages = rounded(book.pages);
  const format = findBookFormat(pages, preset);
  const fitted = fitPages(pages, format, choices);
  // Whoever leaves out one page after the other ends with none, though the last ones are like one another.
  const isNothingLeft = fitted.every(({ page }) => choices[page] === 'skip');
  // Pages left out drop from the order but stay in fitted, because the faces look up a page there
  // by its number less one.
  const used = isNothingLeft ? [] : fitted.filter(({ choice }) => choice !== 'skip');

  const sheet = sheetOf(preset);
  const block = layCells(preset, sheet, format.cell, format.bleed);
  const order = orderPages(
    used.map(({ page }) => page),
    preset,
    block.cells.length,
  );
  // The shifts are one per sheet, so the order has to be settled first.
  const creep = preset.method === 'saddle' ? planCreep(preset.saddle.creep, order.sheets.length) : null;
  // A stitched book is printed on both sides whatever the preset says.
  const duplex = preset.duplex || preset.method === 'saddle';

  const sides = order.sheets.flatMap((leaves, at): Side[] => {
    const index = at + 1;
    const front = frontOf(leaves, block, sheet, preset, creep?.shifts[at] ?? 0);
    if (!duplex) return [{ index, side: 'front', leaves: front }];
    // Made from the finished front, so that both sides of a leaf meet on the sheet.
    const back = backOf(front, leaves, sheet, preset.flip_axis);
    return [
      { index, side: 'front', leaves: front },
      { index, side: 'back', leaves: back },
    ];
  });
  const faces = sides.map(
    ({ index, side, leaves }): ImposeFace => ({
      index,
      side,
      cells: leaves.map((leaf) => printCell(leaf, leaf.page === null ? undefined : fitted[leaf.page - 1])),
      ...(creep && { creep: creep.shifts[index - 1]! }),
    }),
  );
  const planned = { preset, sheet, format, block, fitted, used, creep, faces, facesOf: facesByPage(faces) };

  // Counts all pages of the book, so leaving one out doesn't change the numbers of the rest or the
  // total.
  const numbers = preset.numbers.enabled ? numberPages(pages.length, preset.numbers) : new Map<number, string>();
  const lines = rounded(drawMarks(block, sheet, preset.marks));
  const fileName = preset.marks.file_name ? placeFileName(fileLabel, block, sheet) : [];
  return {
    layout: rounded({
      method: preset.method,
      duplex,
      flip_axis: preset.flip_axis,
      sheet,
      sheets: faces,
      stops: findStops(planned),
      warnings: findWarnings(planned),
      stats: { sheets: order.sheets.length, faces: faces.length, pages: pages.length, blanks: order.blanks, duplex },
      detect: format.detect,
      pages: pages.map(({ visible }, at) => ({ index: at + 1, visible_w: visible.w, visible_h: visible.h })),
      ...(creep && {
        creep: { max_shift_mm: creep.max, total_mm: creep.total, step_mm: creep.step, sheets: creep.sheets },
      }),
    }),
    additions: sides.map(({ leaves }) => ({
      lines,
      texts: rounded([
        ...leaves.flatMap((leaf) => {
          // A blank leaf looks up 0, which has no text as long as numbering starts at page 1 or
          // later.
          const text = numbers.get(leaf.page ?? 0);
          return text === undefined ? [] : placeNumber(text, leaf, format.cell, preset.numbers);
        }),
        ...fileName,
      ]),
    })),
  };
}

interface Side extends Pick<ImposeFace, 'index' | 'side'> {
  leaves: LeafSide[];
}

function planCreep(creep: EngineCreep, sheets: number): CreepPlan | null {
  // The total from the preset only counts in 'total' mode; otherwise null leaves the thickness to
  // decide.
  const manual = creep.mode === 'total' ? creep.total_mm : null;
  return creepPlan({ enabled: creep.enabled, paper: 'thickness', thickness: creep.thickness_mm, manual }, sheets);
}
