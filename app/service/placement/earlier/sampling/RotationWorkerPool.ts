/*
 * Spreads the rotations of one copy over worker threads and picks the answer with the lowest
 * score. The pool has to be initialized before a copy is judged. Both evaluatePath and the variant
 * with one shared list end in evaluateRotationsParallelWithCandidates, which sends a request per
 * rotation, waits for all answers and then compares them.
 */
import type { PlacementConfig } from '../../PlacementBase.ts';
import type { PoolMessage } from '../threads/PoolThread.ts';
import { spareProcessors, ThreadPool } from '../threads/ThreadPool.ts';
import type { RotationRequest, RotationResult, RotationScene } from './RotationWorker.worker.ts';
import type { RowCandidate } from './rowCandidates.ts';

/**
 * Keyed by rotation in degrees. A rotation without an entry gets an empty list, and the worker
 * then answers without a placement.
 */
type Candidates = ReadonlyMap<number, RowCandidate[]>;

interface PathRequest extends RotationScene {
  rotationsToTry: readonly number[];
  rotationCandidates: Candidates;
}

const MOST_THREADS = 4;

/** Judges all rotations of a copy at the same time. */
export class RotationWorkerPool extends ThreadPool {
  constructor({ maxWorkers = spareProcessors() } = {}) {
    super({
      name: 'RotationWorkerPool',
      script: 'RotationWorker.worker',
      size: Math.min(maxWorkers, MOST_THREADS),
      startWithinMs: 10_000,
    });
  }

  /** The configuration of the first call holds until the pool is stopped. */
  initialize(config: Partial<PlacementConfig>): Promise<void> {
    return this.start({ data: { config } });
  }

  async evaluatePath({ rotationsToTry, rotationCandidates, ...scene }: PathRequest): Promise<RotationResult | null> {
    return this.evaluateRotationsParallelWithCandidates(scene, rotationsToTry, rotationCandidates);
  }

  /** Of equally good rotations the first; null when the copy has no place in any. */
  async evaluateRotationsParallelWithCandidates(
    scene: RotationScene,
    rotations: readonly number[],
    candidates: Candidates,
  ): Promise<RotationResult | null> {
    // Has to come before the threads are used: with none, the remainder below would be NaN and no
    // thread would be found.
    this.requireStart();
    // Answers keep the order of the rotations, whichever thread is done first, so the choice
    // between equal scores does not depend on timing. One failed request rejects the whole call.
    const results = await Promise.all(
      rotations.map((rotation, index) => {
        const request = { ...scene, rotation, candidates: candidates.get(rotation) ?? [] };
        // Goes round the threads: with four of them, six rotations go to 0, 1, 2, 3, 0 and 1, so a
        // thread may have several requests waiting.
        return this._evaluateInWorker(index % this.threads.length, request);
      }),
    );
    let best: RotationResult | null = null;
    for (const result of results) {
      // Scores can be compared because all requests share one scene: isRemnantBin decides whether
      // x or y weighs more, and it is the same for each rotation.
      if (result.bestPlacement && (!best || result.bestScore < best.bestScore)) best = result;
    }
    return best;
  }

  /** The same with one list of candidates for all rotations. */
  async evaluateRotationsParallel(
    { candidates, ...scene }: RotationScene & { candidates: RowCandidate[] },
    rotations: readonly number[],
  ): Promise<RotationResult | null> {
    const shared = new Map(rotations.map((rotation) => [rotation, candidates]));
    return this.evaluateRotationsParallelWithCandidates(scene, rotations, shared);
  }

  async _evaluateInWorker(index: number, data: RotationRequest): Promise<RotationResult> {
    const thread = this.threads[index];
    if (!thread) throw new Error(`Worker ${index} not found`);
    const answer = await thread.ask<PoolMessage & { result: RotationResult }>({ type: 'evaluate', data }, 30_000);
    return answer.result;
  }
}

/** The one of this process. */
export const rotationWorkerPool = new RotationWorkerPool();
