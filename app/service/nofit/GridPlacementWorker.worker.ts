import { parentPort } from 'node:worker_threads';
import { calculateGridPlacement, type GridRequest } from '../../lib/node-nofit/index.ts';

/** Runs one grid placement off the main thread. */

parentPort!.on('message', (request: GridRequest) => {
  try {
    parentPort!.postMessage({ success: true, result: calculateGridPlacement(request) });
  } catch (error) {
    parentPort!.postMessage({ success: false, error: (error as Error).message });
  }
});
