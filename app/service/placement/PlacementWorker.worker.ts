/*
 * Takes trial requests from the parent thread, has a placement front fill the sheet, and posts
 * back the result or the error. Each request gets a front and a cache of its own. Answers bear no
 * id, so a sender can tell them apart only by their order.
 */
import { parentPort } from 'node:worker_threads';
import { type PolygonRecord, withChildren } from '../../shared/geometry/polygon.ts';
import type { NfpCache } from './nfpCache.ts';
import type { PlacementConfig } from './PlacementBase.ts';
import { PlacementFront } from './PlacementFront.ts';
import type { PlacementPath, PlacementResult } from './records.ts';

/** Fills one sheet off the main thread: how a trial finds the rotations that suit a group of parts best. */

export interface TrialRequest {
  paths: PlacementPath[];
  binPolygon: PolygonRecord;
  /** The no-fit polygons by the text of their key. */
  nfpCacheData: Record<string, NfpCache extends Map<string, infer Value> ? Value : never>;
  config: Partial<PlacementConfig>;
}

export type TrialMessage =
  | { ready: true }
  | { success: true; result: PlacementResult | null }
  | { success: false; error: { message: string; stack?: string } };

const port = parentPort!;
const tell = (message: TrialMessage) => port.postMessage(message);

port.on('message', async ({ paths, binPolygon, nfpCacheData, config }: TrialRequest) => {
  try {
    const cache: NfpCache = new Map(Object.entries(nfpCacheData));
    const bin = withChildren(binPolygon.points, binPolygon.children);
    if (!bin.children) console.log('[PlacementWorker] WARNING: No exclusion zones in bin data!');
    // Awaited inside the `try`, so that a rejected placement also reaches the `catch`.
    tell({ success: true, result: await new PlacementFront(config).placePaths(paths, bin, cache) });
  } catch (error) {
    const { message, stack } = error as Error;
    tell({ success: false, error: { message, ...(stack && { stack }) } });
  }
});
// Sent once the listener is in place, as the sign that requests can be posted.
tell({ ready: true });
