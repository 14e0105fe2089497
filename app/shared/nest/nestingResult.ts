import type { CutWarning } from '../engineCommands.ts';
import type { Polygon } from '../geometry/polygon.ts';

/** A copy in its place: every point of `polygon` plus x and y. Coordinates are nesting units. */
export interface PlacedPart {
  x: number;
  y: number;
  /** Turned by `rotation` already, in the part's own frame. */
  polygon: Polygon;
  /** The whole turn since the part's file, in degrees; 360 and more occur. */
  rotation: number;
  uuid: string;
  /** The copy's number in what the placer was given: `id` from the row, remnant and small-bin placers. */
  id?: number;
  index?: number;
  source?: string;
  /** The scan that tries single positions found it. */
  _source?: 'GridScan';
}

/** Where the page of a turned part goes, measured from where its outline lies; lengths are points. */
export interface OffsetEntry {
  /** The part's uuid with "_part" behind it. */
  polygon_id: string;
  rotate: number;
  x: number;
  y: number;
  pdfW: number;
  pdfH: number;
  translateX?: number;
  translateY?: number;
}

/** The number under which the completion window showed the sheet: the confirmation takes it when it is still free. */
export interface OutputHint {
  /** YYYYMMDD. */
  dateKey: string;
  seq: number;
}

/** The separate print and cut PDF, by the names they will get. */
export interface QkOutput {
  printName: string;
  cutName: string;
  printSize: number;
  cutSize: number;
  cutPreviewPath: string | null;
  outputHint: OutputHint;
  warnings: CutWarning[];
}

/** A part that the sheet does not hold all copies of. */
export interface LeftOverPart {
  uuid: string;
  fileName: string;
  copies: number;
  /** Not even an empty sheet has room for it. */
  isTooLarge: boolean;
}

/** A finished nesting job, as the window shows it. */
export interface NestingResult {
  jobId: string;
  /** The first part's uuid, and the name of the folder that holds the job's files. */
  processId: string;
  /** The product's work folder. */
  hotfolder: string;
  groups: readonly { groupIndex: number; groupKey: string; resultSvg: string; placement: { polygons: PlacedPart[] } }[];
  totalGroups: number;
  finalSvg: string | null;
  offsets: OffsetEntry[];
  /** 0: the PDF was made. */
  pdfResult: 0 | null;
  spotColorResult: 0 | null;
  /** The cut lines kept their own colours: a cutter that goes by the ink's name finds none. */
  lacksCutInk: boolean;
  totalParts: number;
  durationMs: number;
  sheets: 1;
  nestedPdfPath: string | null;
  nestedPdfSize: number;
  /** Written after the window has heard of the result; it may never come. */
  nestedThumbPath: string | null;
  /** Copies by part. */
  requestedQuantities: Record<string, number>;
  leftOver: LeftOverPart[];
  /** Names of fonts that the parts use and do not hold: the press replaces them by others. */
  missingFonts: string[];
  /** In millimetres. */
  binWidth: number;
  binHeight: number;
  productType: string;
  /** Per cent of the usable sheet. */
  nestingYield: number;
  qkOutput: QkOutput | null;
}

/** What the window sends back when the user accepts a result. */
export interface NestingConfirmation
  extends Partial<
    Pick<
      NestingResult,
      | 'jobId'
      | 'hotfolder'
      | 'processId'
      | 'totalGroups'
      | 'totalParts'
      | 'durationMs'
      | 'binWidth'
      | 'binHeight'
      | 'productType'
      | 'pdfResult'
      | 'nestedPdfPath'
      | 'requestedQuantities'
    >
  > {
  outputHint?: OutputHint | null;
  __stickerDispatch?: boolean;
}

/** The confirmation with the delivered files. */
export interface DeliveredNesting extends NestingConfirmation {
  cutPdfPath: string | null;
  /** The print PDF's layers from top to bottom. */
  pdfLayers: string[] | null;
}
