import type { Area, Extent } from '../../app/shared/impose/imposeCommand.ts';

/** What the layout of a book depends on; reading it takes no page apart. */
export interface Book {
  pages: BookPage[];
  annotations: BookAnnotations;
  /** Optional content that prints unlike it shows, or whose usual state the sheets can't keep. */
  layers: { differ: boolean; printState: boolean };
}

/** Lengths in millimetres as the page is seen: turned, and with its own unit applied. */
export interface BookPage {
  visible: Extent;
  /** The trim box where the file has one of its own, from the top left of what is visible. */
  trim: Area | null;
  /** All that the file holds of the page, from the same corner: bleed may lie outside what is visible. */
  whole: Area;
  /** One picture covers all of it. */
  isScan: boolean;
}

/** The ones that print, with form fields; and the others. */
export interface BookAnnotations {
  count: number;
  kinds: Record<string, number>;
  /** Boxes that only cover what lies under them. */
  white: number;
  /** Pages that have some, from 1. */
  pages: number[];
  noPrint: { count: number; pages: number[] };
}
