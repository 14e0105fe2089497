import { getPolygonBounds, type Polygon } from '../../shared/geometry/polygon.ts';
import type { NestOptions } from '../../shared/mediator/defaultOptions.ts';
import type { PolygonInstance } from '../nesting/records.ts';
import type { PlacementBase } from '../placement/PlacementBase.ts';
import { findPlace } from './findPlace.ts';

/** A part together with the turns that are open to it. */
export interface TurnablePart extends PolygonInstance {
  rotations: readonly number[];
  area: number;
}

interface FailedPart extends TurnablePart {
  identity: string | null;
  boxes: Size[];
}

type Size = readonly [width: number, height: number];

const ROUNDING = 1e-9;

/**
 * The parts that found no place during one scan. Free space only shrinks, so a copy of such a part, and by the user's
 * choice also a larger part, need not be tried.
 */
export class FailedParts {
  readonly skipped = { identical: 0, footprint: 0 };
  readonly #failed: FailedPart[] = [];

  constructor(
    private readonly mode: NestOptions['gridScanFootprintMode'],
    private readonly geometry: PlacementBase,
  ) {}

  add(part: TurnablePart): void {
    this.#failed.push({ ...part, identity: identityOf(part), boxes: boxesOf(part) });
  }

  tellAgainst(part: TurnablePart): boolean {
    const identity = identityOf(part);
    const boxes = boxesOf(part);
    for (const failed of this.#failed) {
      if (identity !== null && identity === failed.identity) {
        this.skipped.identical++;
        return true;
      }
      if (this.mode === 'identical' || part.area < failed.area || !coversSome(boxes, failed.boxes)) continue;
      if (this.mode === 'bbox' || failedPartFitsInside(failed, part, this.geometry)) {
        this.skipped.footprint++;
        return true;
      }
    }
    return false;
  }
}

/** Whether a failed part lies within another one, however that one is turned: then the other has no place either. */
export function failedPartFitsInside(
  failed: Pick<TurnablePart, 'polygon' | 'rotations'>,
  { polygon: bin, rotations }: Pick<TurnablePart, 'polygon' | 'rotations'>,
  geometry: PlacementBase,
): boolean {
  const { minX, maxX, minY, maxY } = getPolygonBounds(bin);
  const scan = { scanStep: 0.2, padding: 0, startX: minX, maxX, startY: minY, maxY, timeoutMs: 30 };
  const fits = (rotation: number) => {
    const relative = new Set(failed.rotations.map((other) => turn(other - rotation)));
    const config = { ...scan, rotations: [...relative].sort((a, b) => a - b) };
    return typeof findPlace(geometry, { part: failed.polygon, bin, exclusions: [], placed: [], config }) !== 'string';
  };
  try {
    return rotations.every(fits);
  } catch {
    return false; // The other part is then tried like any.
  }
}

/** The same for all copies of a part that end up with the same turns. */
function identityOf({ uuid, polygon, rotation, rotations }: TurnablePart): string | null {
  if (!uuid) return null;
  const turns = rotations.map((other) => turn(rotation + other)).sort((a, b) => a - b);
  return `${uuid}|${polygon.length}|${turns.join(',')}`;
}

function turn(degrees: number): number {
  return (((Math.round(degrees * 1e6) / 1e6) % 360) + 360) % 360;
}

/** The boxes that a part can have; with odd turns, one that stands for all. */
function boxesOf({ polygon, rotations }: { polygon: Polygon; rotations: readonly number[] }): Size[] {
  const { width, height } = getPolygonBounds(polygon);
  const offSquare = (rotation: number) => Math.abs(rotation / 90 - Math.round(rotation / 90)) * 90 >= ROUNDING;
  if (rotations.some(offSquare)) return [[Math.min(width, height), Math.max(width, height)]];
  const upright: Size = [width, height];
  const canLie = rotations.some((rotation) => Math.round(rotation / 90) % 2 !== 0);
  return canLie ? [upright, [height, width]] : [upright];
}

/** Whether each box is at least as large, in both directions, as some of the others. */
function coversSome(boxes: readonly Size[], others: readonly Size[]): boolean {
  return boxes.every(([width, height]) => {
    return others.some(([otherWidth, otherHeight]) => {
      return width >= otherWidth - ROUNDING && height >= otherHeight - ROUNDING;
    });
  });
}
