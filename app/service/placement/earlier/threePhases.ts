import { checkRowCandidates } from '../../../lib/node-nofit/index.ts';
import type { BinPolygon, Polygon } from '../../../shared/geometry/polygon.ts';
import type { RowPlacementOptions } from '../../grid/GridPlacement.ts';
import { RowSheet } from '../../grid/RowSheet.ts';
import type { RowPlacementResult, SheetBounds } from '../../grid/rowRecords.ts';
import { ThreePhaseState } from '../../grid/ThreePhaseState.ts';
import { otherwiseTurned, type Place, rotationsOf, type TurnedPart, turned } from '../../grid/turnedPart.ts';
import type { PlacementBase } from '../PlacementBase.ts';
import { type PlacementPath, placedOutlines } from '../records.ts';
import { sheetFitness } from './sheetFitness.ts';

/** What two equal places may differ by. */
const ROUNDING = 1e-5;

/**
 * Lays copies in rows by their boxes alone, and lets the copies of each row close up when it is full. Nothing when there
 * is no bin. Rows are not held back by the bin's lower edge.
 */
export async function placeInThreePhases(
  paths: readonly PlacementPath[],
  bin: BinPolygon | null | undefined,
  sheetBounds: SheetBounds,
  { padding, externalExclusions = [], scanStep = 0.5 }: RowPlacementOptions,
  { config, logger }: PlacementBase,
): Promise<RowPlacementResult | null> {
  if (!bin?.length) {
    logger.error('[3-Phase] Invalid bin polygon');
    return null;
  }
  const sheet = new RowSheet(bin, sheetBounds, externalExclusions, padding ?? config.spacing, logger);
  const rows = new EarlierRows(sheet, scanStep);
  const [first, ...others] = paths;
  const start = first && rows.findRow(first, rotationsOf(first));
  if (!start) {
    if (first) logger.error('[3-Phase] Phase 1 failed: Could not place Part 1');
    else logger.warn('[3-Phase] No paths to place');
    return { placements: [[]], fitness: Number.POSITIVE_INFINITY, unplaced: [...paths], area: sheet.binArea };
  }
  rows.open(start);
  for (const path of others) {
    if (!rows.place(path)) logger.warn(`Part ${path.id}: Could not find position for new row, skipping`);
  }
  rows.compact();

  const { allPlacements, binArea: area } = sheet;
  const fitness = sheetFitness(placedOutlines(allPlacements), area, paths.length - allPlacements.length);
  logger.log(
    `3-Phase Placement complete: ${allPlacements.length}/${paths.length} placed, fitness: ${fitness.toFixed(4)}`,
  );
  return { placements: [allPlacements], fitness, unplaced: rows.unplaced, area };
}

class EarlierRows {
  readonly #state: ThreePhaseState;

  constructor(
    private readonly sheet: RowSheet,
    private readonly scanStep: number,
  ) {
    this.#state = new ThreePhaseState(sheet, 1);
  }

  get unplaced(): PlacementPath[] {
    return this.#state.skippedPaths;
  }

  open(place: Place): void {
    this.#state.startRow(place);
    this.#state.store(place);
  }

  place(path: PlacementPath): boolean {
    const part = turned(path, rotationsOf(path)[0] ?? 0);
    const beside = this.#besideLast(part);
    if (beside) {
      this.#state.store(beside);
      return true;
    }
    this.compact();
    // Turned otherwise, it could hit what the scan has found it clear of.
    const start = this.findRow(path, [part.rotation]);
    if (start) this.open(start);
    else this.unplaced.push(path);
    return start !== null;
  }

  /** The whole bin is searched, so that gaps above are filled too. */
  findRow(path: PlacementPath, rotations: number[]): Place | null {
    return this.#scan(path, rotations, this.sheet.placedPolygons, this.sheet.binBounds.maxY);
  }

  /** Every copy of the row goes higher, or further left, if it can; one that moves may turn to get further still. */
  compact(): void {
    for (const index of this.#state.currentRowParts) {
      const now = this.sheet.placeOf(index);
      const moved = this.#findBetter(index, now.part, now.y);
      const isHigher = moved && moved.y < now.y - ROUNDING;
      if (!moved || (!isHigher && moved.x >= now.x - ROUNDING)) continue;
      this.sheet.move(index, this.#turnedFurther(index, now.part, moved) ?? moved);
    }
  }

  /** In the first rotation that gets the copy further. */
  #turnedFurther(index: number, part: TurnedPart, moved: Place): Place | null {
    for (const other of otherwiseTurned(part)) {
      const place = this.#findBetter(index, other, moved.y);
      if (place && isFurtherLeft(place, moved)) return place;
    }
    return null;
  }

  /** Past exclusions and the very first copy; null when the row is full, or another copy is in the way. */
  #besideLast(part: TurnedPart): Place | null {
    const { sheet } = this;
    const place = { part, x: this.#state.currentRowX, y: this.#state.currentRowY };
    while (sheet.fitsRow(part, place.x)) {
      const copy = sheet.boxHit(place);
      const obstacle = sheet.exclusionNear(place) ?? (copy === 0 ? sheet.boxOf(0) : undefined);
      if (!obstacle) return copy === undefined ? place : null;
      place.x = obstacle.maxX + sheet.padding;
    }
    return null;
  }

  /** No lower than `lowest`, and clear of all boxes. */
  #findBetter(index: number, part: TurnedPart, lowest: number): Place | null {
    const others = this.sheet.outlinesWithout([index]);
    const place = this.#scan(part.path, [part.rotation], others, lowest);
    return place && this.sheet.isClearOfBoxes(place, index) ? place : null;
  }

  #scan(path: PlacementPath, rotations: number[], placed: Polygon[], rowMaxY: number): Place | null {
    const { bin, exclusions, padding, binBounds } = this.sheet;
    const corner = { rowY: binBounds.minY + padding, startX: binBounds.minX + padding };
    const config = { scanStep: this.scanStep, padding, rowMaxY, rotations, ...corner };
    const [best] = checkRowCandidates({ part: path.polygon, bin, exclusions, placed, config }).candidates;
    return best ? { part: turned(path, best.rotation), x: best.x, y: best.y } : null;
  }
}

function isFurtherLeft(place: Place, than: Place): boolean {
  if (Math.abs(place.x - than.x) > ROUNDING) return place.x < than.x;
  return place.y < than.y - ROUNDING;
}
