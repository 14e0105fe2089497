import type { Box } from '../../shared/geometry/polygon.ts';
import type { OutlinedPlacement, PlacementPath, PlacementResult } from '../placement/records.ts';

/** Where rows may reach to. */
export type SheetBounds = Box;

/** One copy in a row. Later groups read where it lies; the row's own steps read the rest. */
export interface RowPartPlacement extends OutlinedPlacement {
  /**
   * The copy as it was given. Its unturned outline and its rotations are always read from here: once a copy has been
   * skipped, the places in the two lists differ.
   */
  path: PlacementPath;
  rowNumber: number;
  partIndexInRow: number;
}

/**
 * A group laid in rows. The nesting job cuts the remnant for the next group out of the placed outlines, and offers the
 * copies in `unplaced`, unturned as they came, to that remnant and to the last retry.
 */
export interface RowPlacementResult extends PlacementResult {
  placements: RowPartPlacement[][];
}
