/*
 * Measures the no-fit computation in two ways: pair by pair on this thread against a Minkowski sum
 * from the clipper module, and as a batch through the service against the same pairs computed on
 * this thread. In both, a ratio above 1 means that the measured way is faster than its yardstick.
 */
import { calculateNFP } from '../../lib/node-nofit/index.ts';
import { minkowskiSum } from '../../shared/geometry/clipper.ts';
import { toPath } from '../../shared/geometry/path.ts';
import type { Polygon } from '../../shared/geometry/polygon.ts';
import { serviceMediator } from '../base/ServiceMediator.ts';
import { NFPService } from './NFPService.ts';

export const benchmarks = [60, 120].flatMap((points) => [
  { name: `no-fit pairs of ${points} points (Minkowski sum)`, run: async () => singlePairs(points) },
  {
    name: `batch of 1,000 no-fit pairs of ${points} points (one thread)`,
    run: async () => quietly(() => batch(points)),
  },
]);

/** Parts as a nesting job has them: 45 different ones give a thousand pairs. */
function pairsOf(points: number): { A: Polygon; B: Polygon }[] {
  // 45 parts paired with themselves and all later ones give 45 * 46 / 2 = 1035 pairs, of which the
  // first 1000 are kept.
  const parts = Array.from({ length: 45 }, (_, part) =>
    Array.from({ length: points }, (_, corner) => {
      const angle = (corner / points) * 2 * Math.PI;
      const radius = (20 + part / 2) * (1 + 0.2 * Math.sin(3 * angle + part) + 0.1 * Math.cos(5 * angle + 2 * part));
      return { x: radius * Math.cos(angle), y: radius * Math.sin(angle) };
    }),
  );
  return parts.flatMap((A, index) => parts.slice(index).map((B) => ({ A, B }))).slice(0, 1000);
}

function singlePairs(points: number) {
  const pairs = pairsOf(points);
  const ours = best(3, () => computeAll(pairs)) / pairs.length;
  // Every 200th pair, five of the thousand, is enough for the yardstick; both times are divided by
  // their own number of pairs.
  const few = pairs.filter((_, index) => index % 200 === 0);
  const library =
    best(1, () => {
      // The negative scale mirrors B through the origin, which turns the Minkowski sum into a
      // no-fit outline.
      for (const { A, B } of few) minkowskiSum(toPath(A, 1e4), toPath(B, -1e4));
    }) / few.length;
  return { value: Math.round(1000 / ours), unit: 'pairs/s', ratio: library / ours };
}

async function batch(points: number) {
  const service = new NFPService({ serviceMediator, logger: { ...console, log: () => undefined } });
  const pairs = pairsOf(points);
  const oneThread = best(3, () => computeAll(pairs));
  let shortest = Number.POSITIVE_INFINITY;
  // The first batches start the processes and warm them up.
  for (let round = 0; round < 6; round++) {
    const started = performance.now();
    await service.respondToBatchCalculateNFP({ pairs });
    shortest = Math.min(shortest, performance.now() - started);
  }
  // Ends the idle thread and its processes now instead of after their waiting time.
  await service.stop();
  return { value: Math.round(shortest), unit: 'ms', ratio: oneThread / shortest };
}

/** The processes and their thread write what they do to standard output. */
async function quietly<Result>(work: () => Promise<Result>): Promise<Result> {
  const { write } = process.stdout;
  // Silences the whole process, not just this work, so the original function must come back even
  // when the work fails. Returning true tells writers that they need not wait.
  process.stdout.write = () => true;
  try {
    return await work();
  } finally {
    process.stdout.write = write;
  }
}

function computeAll(pairs: ReturnType<typeof pairsOf>): void {
  for (const pair of pairs) calculateNFP(pair);
}

function best(rounds: number, work: () => void): number {
  const times = Array.from({ length: rounds }, () => {
    const started = performance.now();
    work();
    return performance.now() - started;
  });
  return Math.min(...times);
}
