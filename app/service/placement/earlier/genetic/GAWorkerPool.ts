import type { PoolMessage } from '../threads/PoolThread.ts';
import { spareProcessors, ThreadPool } from '../threads/ThreadPool.ts';
import type { GeneticScene, Individual, Score } from './GAWorker.worker.ts';

/** Scores the individuals of a generation side by side. */
export class GAWorkerPool extends ThreadPool {
  constructor(maxWorkers = spareProcessors()) {
    super({ name: 'GAWorkerPool', script: 'GAWorker.worker', size: maxWorkers, startWithinMs: 10_000 });
  }

  /** The configuration of the first call holds until the pool is stopped. */
  initialize(config: { clipperScale: number; spacing: number }): Promise<void> {
    return this.start({ data: { config } });
  }

  /** In the order of the population. Every thread gets its next individual when it has scored the one before. */
  async evaluatePopulation(population: readonly Individual[], scene: GeneticScene): Promise<Score[]> {
    this.requireStart();
    const scores: Score[] = [];
    const { threads } = this;
    await Promise.all(
      threads.map(async (thread, first) => {
        for (let index = first; index < population.length; index += threads.length) {
          const request = { type: 'evaluate', data: { ...scene, individual: population[index] } };
          scores[index] = (await thread.ask<PoolMessage & { result: Score }>(request, 60_000)).result;
        }
      }),
    );
    return scores;
  }
}

/** The one of this process: searches run one at a time. */
export const gaWorkerPool = new GAWorkerPool();
