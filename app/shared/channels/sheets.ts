import type { RegisterMark, SheetItem, WhiteUnder } from '../engineCommands.ts';
import type { Box } from '../geometry/polygon.ts';
import type { RoundMark } from '../nest/registerMarks.ts';
import type { PackedSheet } from '../nest/sheetNesting.ts';
import type { Outcome } from './outcome.ts';

/** A rectangle to place on a sheet, in mm; further fields travel with it. */
export interface SheetBox {
  id: string;
  w: number;
  h: number;
  /** So many boxes in one: on the sheets each has an id of its own. */
  copies?: number;
  [field: string]: unknown;
}

export interface PlacedSheetBox extends SheetBox {
  x: number;
  y: number;
  rotated?: boolean;
}

export interface SheetLayout {
  pages: PlacedSheetBox[][];
  unplaced: SheetBox[];
  stats: {
    totalBoxes: number;
    placedCount: number;
    unplacedCount: number;
    pageCount: number;
    /** Used area of each sheet in per cent. */
    fillRates: number[];
  };
}

/** One sheet to write as a PDF. */
export interface SheetPdfOrder {
  items: SheetItem[];
  outputDir: string;
  /** Without a name the next free number of the folder is taken. */
  outputFileName?: string;
  sheetW: number;
  sheetH: number;
  registerMark?: RegisterMark | null;
  whiteUnder?: WhiteUnder | null;
  /** The items bring their cut lines along: all of them stay, whatever the settings say of new ones. */
  isFinished?: boolean;
  /** Product whose output profile goes into the PDF. */
  outputProfile?: string;
}

export interface BoxNestOptions {
  /** Gap between boxes. */
  padding?: number;
  /** Kept free on every side of the sheet. */
  margin?: number;
  /** Boxes may be turned by 90 degrees. */
  rotate?: boolean;
  /** Longest boxes first. */
  sort?: boolean;
  /** The boxes for which these don't suffice stay unplaced. */
  mostSheets?: number;
  /** When as many copies have their places, no further sheet is begun. */
  mostCopies?: number;
  /** Areas of every sheet, measured from its margin, from which boxes keep the gap away. */
  taken?: readonly Box[];
  /** Marks of every sheet, measured from its corner. Only boxes that are too large for any place beside them cover some. */
  marks?: readonly RoundMark[];
}

export interface SheetChannels {
  'sheet:nestBoxes': (order: {
    boxes: SheetBox[];
    sheetW: number;
    sheetH: number;
    options?: BoxNestOptions;
  }) => SheetLayout;
  'sheet:createNestPdf': (order: SheetPdfOrder) => Outcome<{ output: string; count: number }>;
  /** Writes a sheet, puts it on record and takes its copies off the list; what is cut off goes on at the next start. */
  'sheet:completeNest': (sheet: PackedSheet) => Outcome<{ output: string }>;
}

export interface SheetPushes {
  'sheet:dimsUpdated': unknown;
  'sheet:extractDimsRequest': { job_id: string; pdf_path: string };
}
