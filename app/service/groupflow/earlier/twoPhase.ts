import { checkRowCandidates, scanNewRowPosition } from '../../../lib/node-nofit/index.ts';
import {
  type BinPolygon,
  type Bounds,
  getPolygonBounds,
  type Point,
  type Polygon,
  rotatePolygon,
  translatePolygon,
} from '../../../shared/geometry/polygon.ts';
import { config } from '../../../shared/mediator/Config.ts';
import type { NestItem } from '../../../shared/nest/groupedItems.ts';
import type { GroupPlacement, GroupPlacerOptions, PlacedPart, PlacementJob } from '../../nesting/records.ts';
import type { PlacementPath } from '../../placement/records.ts';
import { loadCopies } from '../partOutlines.ts';
import { gapInUnits } from '../rowGroups.ts';

/** A smaller move is not worth it. */
const LEAST_MOVE = 0.1;

interface RowPart extends PlacedPart {
  outline: Polygon;
  /** Put beside its neighbour by its box alone. */
  rough: boolean;
}

/**
 * Lays copies in rows as if all had the first one's size, then lets each row close up. Only the first copy chooses how
 * the copies are turned.
 */
export async function placePartsTwoPhase(
  job: PlacementJob,
  items: readonly NestItem[],
  bin: BinPolygon,
  { padding }: GroupPlacerOptions = {},
): Promise<GroupPlacement | null> {
  const copies = await loadCopies(job, items, job.getGroupPlacementRotations());
  if (copies.length === 0) {
    job.logger.warn('No parts loaded for 2-Phase placement');
    return null;
  }
  const parts = new Rows(bin, job.placedPartsExclusions, gapInUnits(job, padding)).fill(copies);
  if (parts.length === 0) {
    job.logger.warn('Phase 1: No valid position for Part 1');
    return null;
  }
  const polygons = parts.map(({ rough, outline, ...part }): PlacedPart => part);
  const { width, height } = getPolygonBounds(bin);
  const unplaced = copies.length - polygons.length;
  const fitness = polygons.length / copies.length;
  return { placements: [polygons], polygons, fitness, unplaced, area: width * height };
}

class Rows {
  readonly #parts: RowPart[] = [];
  readonly #binBounds: Bounds;
  readonly #scanStep = config.nestOptions.gridScanStep || 1;

  constructor(
    private readonly bin: BinPolygon,
    private readonly exclusions: Polygon[],
    private readonly padding: number,
  ) {
    this.#binBounds = getPolygonBounds(bin);
  }

  /** Stops at the first copy that finds no row. */
  fill(copies: readonly PlacementPath[]): RowPart[] {
    let rowNumber = 0;
    let rowStart = 0;
    for (const [index, copy] of copies.entries()) {
      const { source = '', allowedRotations = [0] } = copy;
      const beside = index > 0 ? this.#besideLast(copy) : null;
      if (beside) {
        const uuid = modifyUuidWithRow(source, rowNumber, index - rowStart);
        this.#parts.push({ ...standing(copy, this.#rotation, beside), uuid, rough: true });
        continue;
      }
      this.#compact(copies, rowStart);
      const row = this.#findRow(copy, index > 0 ? [this.#rotation] : allowedRotations);
      if (!row) break;
      rowStart = index;
      const uuid = index > 0 ? modifyUuidWithRow(source, ++rowNumber, 0) : source;
      this.#parts.push({ ...standing(copy, row.rotation, row), uuid, rough: false });
    }
    this.#compact(copies, rowStart);
    return this.#parts;
  }

  get #rotation(): number {
    return this.#parts[0]!.rotation;
  }

  /** Right of the last copy, level with the row's first one as it was found; null when the row is full there. */
  #besideLast({ polygon }: PlacementPath): Point | null {
    const { maxX: right, minY: y } = getPolygonBounds(this.#parts.at(-1)!.outline);
    const { width, height } = getPolygonBounds(rotatePolygon(polygon, this.#rotation));
    const { padding } = this;
    const x = right + padding;
    const isTaken = this.exclusions.map(getPolygonBounds).some((box) => {
      const apartX = box.minX - (x + width) >= padding || x - box.maxX >= padding;
      return !apartX && box.minY - (y + height) < padding && y - box.maxY < padding;
    });
    return x + width > this.#binBounds.maxX + padding || isTaken ? null : { x, y };
  }

  #findRow(part: PlacementPath, rotations: number[]) {
    const { minX, minY } = this.#binBounds;
    const place = { rowY: minY + this.padding, startX: minX + this.padding, rotations };
    return checkRowCandidates(this.#scene(part, this.#parts, place)).candidates[0];
  }

  #compact(copies: readonly PlacementPath[], rowStart: number): void {
    for (let index = rowStart + 1; index < this.#parts.length; index++) {
      const part = this.#parts[index]!;
      if (!part.rough) continue;
      const { minX: startX, minY: rowY } = getPolygonBounds(part.outline);
      const place = { rowY, startX, rotations: [part.rotation] };
      const found = scanNewRowPosition(this.#scene(copies[index]!, this.#parts.slice(0, index), place)).candidates[0];
      if (!found || Math.max(Math.abs(found.x - startX), Math.abs(found.y - rowY)) <= LEAST_MOVE) continue;
      this.#parts[index] = { ...part, ...standing(copies[index]!, part.rotation, found), rough: false };
    }
  }

  #scene(
    { polygon }: PlacementPath,
    placed: readonly RowPart[],
    place: { rowY: number; startX: number; rotations: number[] },
  ) {
    const { bin, exclusions, padding } = this;
    const rowMaxY = this.#binBounds.maxY - padding;
    const outlines = placed.map(({ outline }) => outline);
    const scan = { scanStep: this.#scanStep, padding, rowMaxY, ...place };
    return { part: polygon, bin, exclusions, placed: outlines, config: scan };
  }
}

/** With the upper left corner of its box at `corner`. */
function standing({ id, polygon: part }: PlacementPath, rotation: number, corner: Point) {
  const polygon = rotatePolygon(part, rotation);
  const { minX, minY } = getPolygonBounds(polygon);
  const x = corner.x - minX;
  const y = corner.y - minY;
  return { id, x, y, rotation, polygon, outline: translatePolygon(polygon, x, y) };
}

/** Writes a copy's row and its place in it into the part's uuid. */
export function modifyUuidWithRow(uuid: string, rowNumber: number, index: number): string {
  const [first, second, third, ...rest] = uuid.split('-');
  if (second === undefined || third === undefined) return `${uuid}-r${rowNumber}-${index}`;
  return [first, rowNumber, index, ...rest].join('-');
}
