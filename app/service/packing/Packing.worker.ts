/*
 * Runs one sheet search in a worker thread, on the request, seed and shared buffers that its
 * starter passes as workerData.
 */
import { workerData } from 'node:worker_threads';
import { type PackingRequest, SharedSheet, SheetSearch } from '../../lib/node-nofit/index.ts';

export interface SearchOrder {
  request: PackingRequest;
  best: SharedArrayBuffer;
  tables: SharedArrayBuffer;
  seed: number;
}

const { request, best, tables, seed } = workerData as SearchOrder;
new SheetSearch(request, new SharedSheet(best), seed, undefined, tables).run();
