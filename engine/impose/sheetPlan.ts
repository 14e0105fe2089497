import type { ImposeLayout } from '../../app/shared/impose/imposeCommand.ts';

/**
 * Everything that is drawn on the sheets: the layout places the pages, and what the press adds comes on top. Lengths
 * are millimetres from the top left of the sheet.
 */
export interface SheetPlan {
  layout: ImposeLayout;
  /** One for each face of the layout. */
  additions: FaceAdditions[];
}

export interface FaceAdditions {
  /** Crop and bleed marks. */
  lines: MarkLine[];
  /** Page numbers and the file's name. */
  texts: PlacedText[];
}

export interface MarkLine {
  from: readonly [x: number, y: number];
  to: readonly [x: number, y: number];
}

export interface PlacedText {
  text: string;
  /** Of the baseline's beginning, middle or end, */
  x: number;
  y: number;
  align: 'left' | 'center' | 'right';
  /** about which the text is turned, clockwise in degrees. */
  rotate: number;
  /** In points. */
  size: number;
}
