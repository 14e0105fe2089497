import type { Area, Extent } from '../../app/shared/impose/imposeCommand.ts';

/** What the layout of a book depends on. */
export interface Book {
  pages: BookPage[];
}

/** Lengths in millimetres as the page is seen: turned, and with its own unit applied. */
export interface BookPage {
  visible: Extent;
  /** The trim box where the file has one of its own, from the top left of what is visible. */
  trim: Area | null;
  /** All that may be printed of the page, from the same corner: bleed often lies outside what is visible. */
  whole: Area;
  /** One picture covers all of it, and no text is to be seen. */
  isScan: boolean;
}
