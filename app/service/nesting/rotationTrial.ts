import { inThread } from '../../node/inThread.ts';
import { workerScript } from '../../node/runtime.ts';
import { messageOf } from '../../shared/errors.ts';
import {
  type BinPolygon,
  getPolygonBounds,
  type Polygon,
  polygonArea,
  rotatePolygon,
  withChildren,
} from '../../shared/geometry/polygon.ts';
import type { RotationTrial, RotationTrialResult } from '../../shared/mediator/events.ts';
import type { NestItem } from '../../shared/nest/groupedItems.ts';
import { readOutline } from '../groupflow/partOutlines.ts';
import type { NfpCache } from '../placement/nfpCache.ts';
import type { TrialMessage, TrialRequest } from '../placement/PlacementWorker.worker.ts';
import type { PlacementPath, PlacementResult } from '../placement/records.ts';
import type { GroupPlacers, PlacementJob, PolygonInstance } from './records.ts';

/** Trials run on a sheet of a tenth of the size, with parts and gaps to match. */
const SCALE = 0.1;

interface TrialPart {
  uuid: string;
  polygon: Polygon;
  quantity: number;
}

/** Deals the turns of each option out to the copies, fills a sheet with them, and says which option placed the most. */
export async function simulateRotationEfficiency(
  job: PlacementJob,
  { calculateAllNFPs }: Pick<GroupPlacers, 'calculateAllNFPs'>,
  items: readonly NestItem[],
  bin: BinPolygon,
  options: readonly (readonly number[])[],
): Promise<RotationTrial> {
  const started = performance.now();
  const sheet = withChildren(
    scalePolygon(bin, SCALE),
    bin.children?.map((child) => scalePolygon(child, SCALE)),
  );
  const parts = await loadParts(job, items);
  const results: RotationTrialResult[] = [];
  for (const rotations of options) {
    try {
      const copies = dealOut(parts, rotations);
      const cache = await calculateAllNFPs(copies, sheet);
      const paths = copies.map(({ polygon, uuid, rotation }, id) => ({
        polygon,
        id,
        rotation: 0,
        source: `${uuid}_r${rotation}`,
      }));
      const { config } = job.placementAlgorithm;
      const answer = await runPlacementInWorker(paths, sheet, cache, { ...config, spacing: config.spacing * SCALE });
      results.push(judge([...rotations], copies, sheet, answer));
    } catch (error) {
      results.push({ ...failed([...rotations]), error: messageOf(error) });
    }
    const { placedCount, totalCount, score, error } = results.at(-1)!;
    job.logger.log(`Rotations ${rotations.join(', ')}: ${placedCount}/${totalCount}, score ${score} ${error ?? ''}`);
  }
  results.sort((a, b) => b.score - a.score);
  return { bestRotations: results[0]!.rotations, results, duration: performance.now() - started };
}

export function scalePolygon(polygon: Polygon, factor: number): Polygon {
  return polygon.map(({ x, y }) => ({ x: x * factor, y: y * factor }));
}

async function loadParts(job: PlacementJob, items: readonly NestItem[]): Promise<TrialPart[]> {
  const parts: TrialPart[] = [];
  for (const item of items) {
    try {
      const outline = await readOutline(job, item);
      const { x, y } = outline[0]!;
      const polygon = scalePolygon(
        outline.map((point) => ({ x: point.x - x, y: point.y - y })),
        SCALE,
      );
      parts.push({ uuid: item.uuid, polygon, quantity: item.quantity });
    } catch (error) {
      job.logger.error(`${item.fileName} is left out of the rotation trial: ${messageOf(error)}`);
    }
  }
  return parts;
}

/** The turns go round over all copies of all parts. */
function dealOut(parts: readonly TrialPart[], rotations: readonly number[]): PolygonInstance[] {
  const copies: PolygonInstance[] = [];
  for (const { uuid, polygon, quantity } of parts) {
    for (let copy = 0; copy < quantity; copy++) {
      const rotation = rotations[copies.length % rotations.length]!;
      copies.push({ uuid, rotation, polygon: rotation === 0 ? polygon : rotatePolygon(polygon, rotation) });
    }
  }
  return copies;
}

const failed = (rotations: number[], totalCount = 0): RotationTrialResult => ({
  rotations,
  placedCount: 0,
  totalCount,
  placementRatio: 0,
  efficiency: 0,
  maxY: Number.POSITIVE_INFINITY,
  score: 0,
});

function judge(
  rotations: number[],
  copies: readonly PolygonInstance[],
  sheet: BinPolygon,
  answer: PlacementResult | null,
): RotationTrialResult {
  const totalCount = copies.length;
  if (!answer?.placements) return failed(rotations, totalCount);
  const placed = answer.placements[0] ?? [];
  const placementRatio = totalCount > 0 ? placed.length / totalCount : 0;
  const placedArea = placed.reduce((sum, { id }) => sum + Math.abs(polygonArea(copies[id]!.polygon)), 0);
  const binArea = Math.abs(polygonArea(sheet));
  const efficiency = binArea > 0 ? placedArea / binArea : 0;
  const maxY = Math.max(0, ...placed.map(({ y, id }) => y + getPolygonBounds(copies[id]!.polygon).height));
  // The copies placed decide, then the area covered, then how far down they reach.
  const score = placementRatio * 1000 + efficiency * 100 + (1 - maxY / getPolygonBounds(sheet).height) * 10;
  const fitness = answer.fitness || 0;
  return {
    rotations,
    placedCount: placed.length,
    totalCount,
    placementRatio,
    placedArea,
    binArea,
    efficiency,
    maxY,
    fitness,
    score,
  };
}

function runPlacementInWorker(
  paths: PlacementPath[],
  bin: BinPolygon,
  nfpCache: NfpCache,
  config: TrialRequest['config'],
): Promise<PlacementResult | null> {
  return inThread<TrialMessage, PlacementResult | null>(workerScript('PlacementWorker.worker'), (message, thread) => {
    if ('ready' in message) {
      const binPolygon = { points: [...bin], children: bin.children ?? [] };
      thread.post({ paths, binPolygon, nfpCacheData: Object.fromEntries(nfpCache), config: { ...config } });
    } else if (message.success) thread.resolve(message.result);
    else thread.reject(new Error(message.error.message));
  });
}
