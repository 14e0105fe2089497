import {
  type BestPositionConfig,
  findBestPositionXPriority,
  type LiftRequest,
  type Position,
  type ScanConfig,
  type Scene,
} from '../../lib/node-nofit/index.ts';
import { getPolygonBounds, type Point, type Polygon } from '../../shared/geometry/polygon.ts';
import type { PlacementPath } from '../placement/records.ts';
import { boxGap, pointInPolygon } from './gapChecks.ts';
import type { PlacedCopy } from './PlacedCopy.ts';
import { outlinesOf, type Remnant } from './Remnant.ts';

/** Steps of the search for a box that is free, when no position for the outline was found. */
const GRID_STEP = 1;

/** No scan gets the parts of earlier groups: the remnant's outline keeps the gap to them. */
export function scene({ binPolygon, placed }: Remnant, { polygon }: PlacementPath): Scene {
  return { part: polygon, bin: binPolygon, exclusions: [], placed: outlinesOf(placed) };
}

/** The same for scans that lift a copy among others. */
export function liftScene(
  { binPolygon }: Remnant,
  { path }: PlacedCopy,
  others: readonly PlacedCopy[],
): Omit<LiftRequest<unknown>, 'config'> {
  const counted = (points: Polygon) => ({ points, num_points: points.length });
  return {
    part: counted(path.polygon),
    binPoints: binPolygon,
    exclusions: [],
    placed: others.map(({ outline }) => counted(outline)),
  };
}

export function scanConfig({ padding, scanStep, coarseScanStep }: Remnant, rotations: number[]): ScanConfig {
  return { padding, exclusionPadding: padding, scanStep, coarseScanStep, rotations };
}

type Window = Pick<BestPositionConfig, 'startX' | 'maxX' | 'startY' | 'maxY'>;

/** The topmost free position, in the whole remnant or in a part of it. */
export function topmostPosition(
  remnant: Remnant,
  path: PlacementPath,
  rotations: number[],
  window: Partial<Window> = {},
): Position {
  const { minX, maxX, minY, maxY } = remnant.binBounds;
  const config = { ...scanConfig(remnant, rotations), startX: minX, maxX, startY: minY, maxY, ...window };
  return findBestPositionXPriority({ ...scene(remnant, path), config });
}

/** The position with a rotation that the part may have, should a scan ever answer another. */
export function allowed(
  { logger }: Remnant,
  position: Position,
  rotations: number[],
  id: number,
  tag = 'scan',
): Position {
  if (rotations.includes(position.rotation)) return position;
  const rotation = rotations.includes(0) ? 0 : rotations[0]!;
  const answered = `Part ${id} (${tag}): rotation ${position.rotation}`;
  logger.warn(`${answered} not in allowedRotations=[${rotations}], clamped to ${rotation}`);
  return { ...position, rotation };
}

/** Room anywhere in the remnant. The second search looks at boxes only: the caller tests the outline. */
export function fullBinScanFallback(remnant: Remnant, path: PlacementPath, rotations: number[]): Position | null {
  const found = topmostPosition(remnant, path, rotations);
  if (found.valid) return found;
  const free = freeBox(remnant, path);
  if (!free) return null;
  remnant.logger.fileOnly(`Part ${path.id} may fit into the free box at (${free.x}, ${free.y})`);
  return { valid: true, ...free, rotation: 0 };
}

function freeBox({ binPolygon, binBounds, padding, placed }: Remnant, path: PlacementPath): Point | null {
  const { width, height } = getPolygonBounds(path.polygon);
  for (let y = binBounds.minY + padding; y <= binBounds.maxY - height - padding; y += GRID_STEP) {
    const beside = placed.filter(({ bounds }) => bounds.minY - padding < y + height && bounds.maxY + padding > y);
    for (let x = binBounds.minX + padding; x <= binBounds.maxX - width - padding; x += GRID_STEP) {
      const box = { minX: x, minY: y, maxX: x + width, maxY: y + height, width, height };
      const corners = [
        { x, y },
        { x: box.maxX, y },
        { x: box.maxX, y: box.maxY },
        { x, y: box.maxY },
      ];
      const taken = beside.some(({ bounds }) => boxGap(box, bounds) < padding);
      if (!taken && corners.every((corner) => pointInPolygon(corner, binPolygon))) return { x, y };
    }
  }
  return null;
}
