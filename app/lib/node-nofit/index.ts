/**
 * Where can a part go? All operations are synchronous, take one record and fail by throwing. Lengths are the caller's
 * units, y grows downwards, rotations are degrees about the origin that turn from +x towards +y.
 */
export { calculateIFP, calculateNFP, calculateNFPC2 } from './pairs.ts';
export { findBestPositionXPriority, type Position, type ScanConfig, type Scene, type WindowConfig } from './scans.ts';
export {
  nfpPlacePathsC2,
  type SheetAnswer,
  type SheetPath,
  type SheetPlacement,
  type SheetRequest,
} from './sheet.ts';
export type { NoFitPair, Point, Polygon } from './types.ts';
