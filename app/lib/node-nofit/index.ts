/**
 * Where can a part go? All operations are synchronous, take one record and fail by throwing. Lengths are the caller's
 * units, y grows downwards, rotations are degrees about the origin that turn from +x towards +y.
 *
 * Outlines are recognised when they come again, so a list of points must not be changed point by point between calls:
 * whoever moves or reshapes a part passes a new list.
 */

// The no-fit polygon of two outlines, and the room of one inside another.

export { coverTeeth } from './bays.ts';
export { calculateIFP, calculateNFP, calculateNFPC2 } from './pairs.ts';
export type { NoFitPair, Point, Polygon } from './types.ts';

// Whole sheets.

export { calculateGridPlacement, type GridAnswer, type GridPlacement, type GridRequest } from './grid.ts';
export {
  nfpPlacePathsC2,
  type SheetAnswer,
  type SheetPath,
  type SheetPlacement,
  type SheetRequest,
} from './sheet.ts';

// Sheets that are searched for as long as there is time.

export type { PackedCopy, PackingPart, PackingRequest } from './packing/records.ts';
export { SharedSheet } from './packing/SharedSheet.ts';
export { SheetSearch } from './packing/SheetSearch.ts';

// Rows of copies.

export {
  checkRowCandidates,
  checkRowCandidatesForRemnant,
  findBestPairRotation,
  type NewRowConfig,
  type PairRequest,
  type PairRotation,
  type RowCandidates,
  type RowConfig,
  scanNewRowPosition,
} from './rows.ts';

// One more part among those placed.

export {
  type BestPositionConfig,
  type FixedXConfig,
  findBestPositionXPriority,
  findNextPositionNearPlaced,
  findPositionXFixedYPriority,
  type NextPositionConfig,
  optimizeRotationAtPosition,
  type Position,
  type RotationConfig,
  type ScanConfig,
  type Scene,
} from './scans.ts';

// A part that already stands somewhere.

export { type CollisionRequest, checkPolygonCollision } from './collision.ts';
export {
  type CountedPoints,
  findPositionStaircaseYScan,
  type LiftRequest,
  type RefineConfig,
  refineYPositionUpward,
  type StaircaseConfig,
} from './lifts.ts';
export { type Relocation, type RelocationRequest, relocateRejectedPart } from './relocate.ts';

// Parts that move together.

export { ShiftedGroup, type ShiftRequest } from './shifts.ts';
