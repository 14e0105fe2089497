import type { BinPolygon, Bounds, Polygon } from '../../shared/geometry/polygon.ts';
import type { ServiceLogger } from '../base/ServiceLogger.ts';
import type { PlacedCopy } from './PlacedCopy.ts';

/** An outline where it stands. */
export type Standing = Pick<PlacedCopy, 'outline' | 'bounds'>;

/** What every step knows: the room that earlier groups left, its rules, and the copies that stand in it so far. */
export interface Remnant {
  readonly binPolygon: BinPolygon;
  readonly binBounds: Bounds;
  /** The gap between parts. */
  readonly padding: number;
  /** The parts of earlier groups. The bin's outline keeps the gap to them already. */
  readonly externalExclusions: readonly Standing[];
  /** Counted from 1. */
  readonly groupIndex: number;
  readonly scanStep: number;
  readonly coarseScanStep: number;
  /** In the order in which they were placed; steps replace entries and keep the order. */
  readonly placed: PlacedCopy[];
  readonly logger: ServiceLogger;
  isInsideBin(outline: Polygon): boolean;
  /** To be awaited between copies: the window must not wait for a whole group. */
  pause(): Promise<void>;
}

export const outlinesOf = (copies: readonly Standing[]): Polygon[] => copies.map(({ outline }) => outline);

export const othersThan = (copies: readonly PlacedCopy[], index: number): PlacedCopy[] =>
  copies.filter((_, other) => other !== index);
