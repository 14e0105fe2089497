import { join } from 'node:path';
import { writeWhole } from '../../app/node/filesNow.ts';
import type { CutWarning, FinishedCut, RegisterMark } from '../../app/shared/engineCommands.ts';
import { pathData } from '../outline/svg.ts';
import { type CutLine, comparable, moved } from '../pdf/cutLines.ts';
import { type CutOrder, cutOrder } from './cutOrder.ts';
import type { PlacedPage } from './pages.ts';
import { readCutPdf, writeCutPdf } from './writeCutPdf.ts';

export interface PrintSheet {
  /** In points. */
  width: number;
  height: number;
  /** With their cut lines beside them. */
  pages: readonly PlacedPage[];
  mark: RegisterMark;
  layerNames: string[];
  /** Of the cut lines that the laser follows. */
  cutNames: readonly string[];
}

/** Writes what belongs to a print PDF without cut lines: the cut PDF, its picture, and what to know about both. */
export function writeCutFiles(folder: string, sheet: PrintSheet, settings: FinishedCut): void {
  const { width, height, pages, mark, layerNames } = sheet;
  const names = new Set(sheet.cutNames.map(comparable));
  const isCut = (line: CutLine) => line.names.some((name) => names.has(name));
  const forms = new Set(pages.map(({ page }) => page));
  const orders = new Map(Array.from(forms, (page) => [page, cutOrder(page.cutLines.filter(isCut))]));
  const copies = pages.map(({ page, matrix }) => ({ matrix, order: orders.get(page)! }));
  const lines = copies.flatMap(({ matrix, order }) => order.lines.map((line) => moved(line, matrix)));

  const cutPdf = join(folder, 'nested_cut.pdf');
  const warnings: CutWarning[] = [
    ...writeCutPdf(cutPdf, { width, height, lines, mark }, settings),
    ...orderWarnings(copies.map(({ order }) => order)),
  ];
  const about = { layers: layerNames, cut_pdf_warnings: warnings };
  writeWhole(join(folder, 'nested.layers.json'), Buffer.from(JSON.stringify(about, null, 2)));

  const path = pathData(readCutPdf(cutPdf).map(({ curve }) => curve));
  const picture = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}"><path fill="none" stroke="#f00" d="${path}"/></svg>\n`;
  writeWhole(join(folder, 'nested_cut_preview.svg'), Buffer.from(picture));
}

function orderWarnings(orders: readonly CutOrder[]): CutWarning[] {
  const sum = (count: (order: CutOrder) => number) => orders.reduce((total, order) => total + count(order), 0);
  const warnings: CutWarning[] = [
    { code: 'cut_near_duplicate', count: sum(({ nearDuplicates }) => nearDuplicates) },
    { code: 'cut_order_excluded', count: sum(({ unordered }) => unordered) },
  ];
  return warnings.filter(({ count }) => count);
}
