import type { PlacedSheetBox, SheetBox, SheetLayout, SheetPdfOrder } from '../channels/index.ts';
import type { RegisterMark, WhiteUnder } from '../engineCommands.ts';

/** One copy of a sheet PDF that waits to be placed. */
export interface SheetCopy extends SheetBox {
  file: string;
  folder: string;
  originalName: string;
}

export type PlacedSheetCopy = SheetCopy & PlacedSheetBox;

/** Packed sheets with the size and the marks they were packed for, in mm: drawn and printed are these alone. */
export interface SheetNestingResult extends SheetLayout {
  pages: PlacedSheetCopy[][];
  sheetW: number;
  sheetH: number;
  registerMark: RegisterMark;
  whiteUnder: WhiteUnder;
}

/** One packed sheet that shall be produced. */
export interface PackedSheet extends SheetPdfOrder {
  items: PlacedSheetCopy[];
}

/** The answer to a sheet some of whose copies were deleted, or are on another sheet, since it was packed. */
export const SHEET_OUTDATED = 'ERR_SHEET_OUTDATED';

/** Each copy of a job has an id of its own when there are several: the job's, an underscore and its number. */
export function copyId(jobId: string, number: number, quantity: number): string {
  return quantity > 1 ? `${jobId}_${number}` : jobId;
}

export function jobIdOf({ id }: SheetBox): string {
  return id.replace(/_\d+$/, '');
}

/** How many copies of each job are on a sheet. */
export function copiesByJob(boxes: readonly SheetBox[]): Map<string, number> {
  const copies = new Map<string, number>();
  for (const jobId of boxes.map(jobIdOf)) copies.set(jobId, (copies.get(jobId) ?? 0) + 1);
  return copies;
}
