/**
 * Where can a part go? All operations are synchronous, take one record and fail by throwing. Lengths are the caller's
 * units, y grows downwards, rotations are degrees about the origin that turn from +x towards +y.
 */
export { calculateIFP, calculateNFP, calculateNFPC2 } from './pairs.ts';
export type { NoFitPair, Point, Polygon } from './types.ts';
