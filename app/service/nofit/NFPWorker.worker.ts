/*
 * Takes a message with a list of pairs, computes them one after another with the native module and
 * posts the results in pieces, followed by one closing message of success or failure. A pair that
 * throws becomes null and does not end the run.
 */
import { parentPort } from 'node:worker_threads';
import { calculateIFP, calculateNFP } from '../../lib/node-nofit/index.ts';
import type { NfpPair, NoFit } from '../../shared/geometry/nofit.ts';
import { rebuilt } from './computePairs.ts';

/** Computes a list of no-fit pairs inside this thread and sends the results back in chunks. */

export type PairsMessage =
  | { ready: true }
  | { chunk: true; results: { index: number; result: NoFit | null }[]; current: number; total: number }
  | { success: true; duration: number; stats: { clipperCount: 0; nativeCount: number } }
  | { success: false; error: { message: string; stack?: string } };

const CHUNK = 500;
const port = parentPort!;
const tell = (message: PairsMessage) => port.postMessage(message);

port.on('message', ({ pairs }: { pairs: NfpPair[] }) => {
  const started = performance.now();
  try {
    for (let from = 0; from < pairs.length; from += CHUNK) {
      // The index counts from the start of the whole list, not of the chunk: 1200 pairs arrive as
      // 500, 500 and 200 results, with `current` at 500, 1000 and 1200.
      const results = pairs.slice(from, from + CHUNK).map((pair, at) => ({ index: from + at, result: compute(pair) }));
      tell({ chunk: true, results, current: from + results.length, total: pairs.length });
    }
    // Counts every pair of the request, those that ended as null included.
    const stats = { clipperCount: 0, nativeCount: pairs.length } as const;
    tell({ success: true, duration: performance.now() - started, stats });
  } catch (error) {
    const { message, stack } = error as Error;
    tell({ success: false, error: { message, ...(stack && { stack }) } });
  }
});
// Sent once the listener above is in place.
tell({ ready: true });

function compute({ A, B, inside, searchEdges }: NfpPair): NoFit | null {
  try {
    const pair = { A: rebuilt(A), B: rebuilt(B), ...(searchEdges !== undefined && { searchEdges }) };
    return inside ? calculateIFP(pair) : calculateNFP(pair);
  } catch (error) {
    console.error('[NFPWorker] A pair failed:', error);
    return null;
  }
}
