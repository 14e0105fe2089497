import type { NfpPair } from '../../shared/geometry/nofit.ts';
import type { NestOptions } from '../../shared/mediator/defaultOptions.ts';

export interface BatchPlan {
  engine: string;
  /** Pairs that one child process takes at once. */
  batchSize: number;
  /** Child processes that run side by side. */
  maxProcesses: number;
  /** The pairs' indices in the order in which they are computed. */
  order: number[];
}

type Options = Pick<NestOptions, 'nfpEngine' | 'nfpBatchSize' | 'nfpWorkerRatio' | 'nfpMaxWorkers'>;

export function planBatch(pairs: readonly NfpPair[], options: Partial<Options>, processors: number): BatchPlan {
  const automaticSize = processors >= 16 ? 130 : processors >= 8 ? 150 : 200;
  // A small job still spreads over all processors, a large one keeps the size.
  const spread = Math.max(8, Math.ceil(pairs.length / Math.max(12, processors)));
  const batchSize = Math.min(options.nfpBatchSize || automaticSize, spread);
  const share = Math.floor(processors * (options.nfpWorkerRatio || 0.8));
  const cap = options.nfpMaxWorkers && options.nfpMaxWorkers > 0 ? options.nfpMaxWorkers : processors;
  return {
    engine: options.nfpEngine || 'boost',
    batchSize,
    maxProcesses: Math.max(1, Math.min(cap, share, processors)),
    order: balancedOrder(pairs, Math.ceil(pairs.length / batchSize)),
  };
}

/** Deals the pairs out, the costliest first, so that every batch holds a mix of expensive and cheap ones. */
function balancedOrder(pairs: readonly NfpPair[], batches: number): number[] {
  const costs = pairs.map((pair) => pointCount(pair?.A) * pointCount(pair?.B));
  const sorted = costs.map((_, index) => index).sort((a, b) => costs[b]! - costs[a]!);
  const order: number[] = [];
  for (let first = 0; first < batches; first++) {
    for (let at = first; at < sorted.length; at += batches) order.push(sorted[at]!);
  }
  return order;
}

function pointCount(polygon: NfpPair['A'] | undefined): number {
  const points = Array.isArray(polygon) ? polygon : polygon?.points;
  return Array.isArray(points) ? points.length : 0;
}
