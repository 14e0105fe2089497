import { config } from '../../shared/mediator/Config.ts';
import type { PlacementPath } from '../placement/records.ts';
import type { RowSheet } from './RowSheet.ts';
import type { Place } from './turnedPart.ts';

/** How the first row came to interlock; every later row repeats it. */
export interface RowPattern {
  /** From the left edge of a row's first copy to that of its second. */
  deltaX: number;
  /** From one pair of copies to the next, where it is more than two steps. */
  pairDeltaX?: number;
  part1Rotation: number;
  part2Rotation: number;
}

/** One group while it is laid in rows: the row being filled, and what the rows before it have shown. */
export class ThreePhaseState {
  /** The step in which places are tried along a row, and by which the scans of the no-fit module rank them. */
  readonly fineStep: number;
  readonly skippedPaths: PlacementPath[] = [];
  currentRowNumber = 0;
  currentRowY = 0;
  currentRowMaxY = 0;
  /** Where the next copy of the row goes. */
  currentRowX = 0;
  /** By their place in `allPlacements`. */
  currentRowParts: number[] = [];
  /** The place in its row of the copy at hand, from 1 on; copies that found no place count too. */
  phase2RowPartIndex = 1;
  phase2RowPart1Rotation = 0;
  phase2RowPart2Rotation: number | null = null;
  savedPattern: RowPattern | null = null;
  /** How the group's first two copies stand best beside each other, where that was looked for. */
  bestPairRotation: { part1: number; part2: number } | null = null;

  constructor(
    readonly sheet: RowSheet,
    /** Of the job; what earlier groups left of a sheet is scanned by a variant of its own. */
    readonly groupIndex: number,
    scanStep = config.nestOptions.gridScanStep,
  ) {
    this.fineStep = scanStep || 0.2;
  }

  /** From the second row on, rows repeat the first one's pattern, if that held more than one copy. */
  get rowPattern(): RowPattern | null {
    return this.currentRowNumber > 1 ? this.savedPattern : null;
  }

  startRow({ part, y }: Place): void {
    this.currentRowNumber += 1;
    this.currentRowY = y;
    this.currentRowMaxY = y;
    this.currentRowParts = [];
    this.phase2RowPartIndex = 1;
    this.phase2RowPart1Rotation = part.rotation;
    this.phase2RowPart2Rotation = this.savedPattern?.part2Rotation ?? null;
  }

  store(place: Place): void {
    const { currentRowParts, currentRowNumber, sheet } = this;
    currentRowParts.push(sheet.add(place, { rowNumber: currentRowNumber, partIndexInRow: currentRowParts.length }));
    this.currentRowX = place.x + place.part.width + sheet.padding;
    this.currentRowMaxY = Math.max(this.currentRowMaxY, place.y + place.part.height);
  }

  /** Brings the row's edges back to its copies, which may have moved. */
  followRow(): void {
    const boxes = this.currentRowParts.map((index) => this.sheet.boxOf(index));
    this.currentRowY = Math.min(...boxes.map(({ minY }) => minY));
    this.currentRowMaxY = Math.max(...boxes.map(({ maxY }) => maxY));
  }
}

/** The left edge of a row's copy number `k`, from 1 on, measured from that of its first. */
export function patternX({ deltaX, pairDeltaX }: Pick<RowPattern, 'deltaX' | 'pairDeltaX'>, k: number): number {
  if (pairDeltaX === undefined) return (k - 1) * deltaX;
  return Math.floor((k - 1) / 2) * pairDeltaX + (k % 2 === 0 ? deltaX : 0);
}
