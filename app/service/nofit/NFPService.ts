/*
 * Answers geometry requests for outlines that must not overlap. Single pairs and grid placements
 * are checked for their shape and computed on the calling thread, so the caller waits for them. A
 * batch is planned first, its pairs are packed in the planned order and sent to a batch thread,
 * and the answers are put back in the caller's order. Threads move between a set of busy ones and
 * one idle slot, and stopping the service ends both kinds. Failures are logged here and thrown on
 * to the caller.
 */
import { availableParallelism } from 'node:os';
import {
  calculateGridPlacement,
  calculateIFP,
  calculateNFP,
  checkRowCandidates,
  type GridAnswer,
  type GridRequest,
  scanNewRowPosition,
} from '../../lib/node-nofit/index.ts';
import type { GridPlacementOrder, NfpPair, NoFit, NoFitAnswer } from '../../shared/geometry/nofit.ts';
import { config } from '../../shared/mediator/Config.ts';
import type { Responds } from '../../shared/mediator/events.ts';
import { Service } from '../base/Service.ts';
import { createLogger } from '../base/ServiceLogger.ts';
import { BatchThread } from './BatchThread.ts';
import { planBatch } from './batchPlan.ts';
import type { EngineStats } from './engineStats.ts';
import { packPairs, unpackAnswers } from './messages.ts';
import { computeInThread, computeInWaves, placeGridInThread } from './threads.ts';

const log = createLogger('NFPService');

/**
 * Counted from the end of the latest batch, since each thread that is kept gets a new timer.
 */
const KEEP_IDLE_MS = 30_000;

/** Computes no-fit polygons: single ones at once, batches in a thread that runs child processes side by side. */
export class NFPService
  extends Service
  implements Responds<'CalculateNFP' | 'CalculateIFP' | 'BatchCalculateNFP' | 'CalculateGridPlacement'>
{
  /**
   * Threads with a batch under way. They are held here so that `stop` can reach them too.
   */
  readonly #busy = new Set<BatchThread>();
  /** The last thread to finish stays a while with its child processes: jobs ask for several batches in a row. */
  #idle: { thread: BatchThread; timer: NodeJS.Timeout } | undefined;

  override async start(): Promise<void> {
    this.logger.log('[NFPService] Started');
  }

  override async stop(): Promise<void> {
    const threads = [...this.#busy];
    const idle = this.#takeIdle();
    await Promise.all((idle ? [...threads, idle] : threads).map((thread) => thread.stop()));
  }

  respondToCalculateNFP({ A, B, inside, searchEdges }: NfpPair): NoFit {
    return logged('NFP/IFP calculation error:', () => {
      const pair = {
        A: outline(A, 'polygon A'),
        B: outline(B, 'polygon B'),
        ...(searchEdges !== undefined && { searchEdges }),
      };
      return inside ? calculateIFP(pair) : calculateNFP(pair);
    });
  }

  respondToCalculateIFP({ A, B }: NfpPair): NoFit {
    return logged('IFP calculation error:', () =>
      calculateIFP({ A: outline(A, 'container polygon A'), B: outline(B, 'part polygon B') }),
    );
  }

  /** One answer for each pair, in the order of the pairs; null for a pair that could not be computed. */
  async respondToBatchCalculateNFP({ pairs }: { pairs: NfpPair[] }): Promise<NoFitAnswer[]> {
    try {
      if (!Array.isArray(pairs)) throw new Error('pairs must be an array');
      return await this.#runBatch(pairs);
    } catch (error) {
      log.error('Batch NFP calculation error:', (error as Error).message);
      throw error;
    }
  }

  respondToCalculateGridPlacement(order: GridPlacementOrder): GridAnswer {
    return logged('Grid Placement error:', () => calculateGridPlacement(checkedOrder(order)));
  }

  async runGridPlacementInWorker(order: GridPlacementOrder): Promise<GridAnswer> {
    return placeGridInThread(checkedOrder(order));
  }

  checkRowCandidates(request: Parameters<typeof checkRowCandidates>[0]) {
    return checkRowCandidates(request);
  }

  scanNewRowPosition(request: Parameters<typeof scanNewRowPosition>[0]) {
    return scanNewRowPosition(request);
  }

  async _runSingleBatchInWorker(script: string, pairs: readonly NfpPair[]) {
    return computeInThread(script, pairs);
  }

  async _processMegaBatchWithWorkers(
    script: string,
    pairs: readonly NfpPair[],
    pairsPerThread: number,
    threads: number,
  ) {
    return computeInWaves(script, pairs, pairsPerThread, threads);
  }

  /**
   * Batches may overlap: the first takes the idle thread, if there is one, and another that starts
   * meanwhile gets a new thread. The thread goes back to the idle slot only after its answers were
   * unpacked without an error.
   */
  async #runBatch(pairs: readonly NfpPair[]): Promise<NoFitAnswer[]> {
    const { engine, batchSize, maxProcesses, order } = planBatch(pairs, config.nestOptions, availableParallelism());
    const thread = this.#takeIdle() ?? new BatchThread();
    this.#busy.add(thread);
    try {
      const { results, stats } = await thread.run(
        {
          pairs: packPairs(order.map((index) => pairs[index]!)),
          nfpBatchSize: batchSize,
          maxParallelProcesses: maxProcesses,
          nfpEngine: engine,
        },
        (progress) => this.logger.log('[NFPService] Progress:', progress),
      );
      if (stats.engineStats.engine !== 'boost') logEngines(stats.engineStats);
      // Filled with null first, so that a pair without an answer reads as not computed instead of
      // leaving a gap in the list.
      const answers = new Array<NoFitAnswer>(pairs.length).fill(null);
      for (const { startIndex, answers: batch } of results) {
        // Undoes the planned order. With 20 pairs in batches of 8 the order begins 0, 3, 6, 9, 12,
        // 15, 18, 1, 4, 7; the answer at 1 in the batch starting at 8 belongs to order[9], which
        // is pair 7.
        for (const [at, answer] of unpackAnswers(batch).entries()) answers[order[startIndex + at]!] = answer;
      }
      this.#keep(thread);
      return answers;
    } catch (error) {
      // A thread that failed is not used again. Its end is not awaited, so the caller gets the
      // error without delay.
      void thread.stop();
      throw error;
    } finally {
      this.#busy.delete(thread);
    }
  }

  /**
   * There is one idle slot: a thread already in it is stopped before the new one moves in.
   */
  #keep(thread: BatchThread): void {
    void this.#takeIdle()?.stop();
    // The callback can only meet the thread it was set for, because `#takeIdle` clears the timer
    // whenever the slot is emptied. Without `unref` the timer would hold the whole process open
    // until it fires.
    const timer = setTimeout(() => void this.#takeIdle()?.stop(), KEEP_IDLE_MS);
    this.#idle = { thread, timer: timer.unref() };
  }

  /**
   * Empties the slot and cancels its timer, so a thread given to a new batch cannot be stopped
   * halfway by an old timer. A thread that died while idle is dropped, and the caller starts
   * another.
   */
  #takeIdle(): BatchThread | undefined {
    const idle = this.#idle;
    this.#idle = undefined;
    clearTimeout(idle?.timer);
    return idle?.thread.alive ? idle.thread : undefined;
  }
}

function checkedOrder({ parts, bin, exclusions = [], config }: GridPlacementOrder): GridRequest {
  if (!Array.isArray(parts) || parts.length === 0) throw new Error('Invalid parts: must be non-empty array');
  if (!Array.isArray(bin) || bin.length < 3) throw new Error('Invalid bin: must be array with at least 3 points');
  // This `config` is the order's own and hides the imported one. The key is left out when the
  // order has none.
  return { parts, bin, exclusions, ...(config && { config }) };
}

function outline(polygon: NfpPair['A'], name: string) {
  if (!Array.isArray(polygon) || polygon.length < 3) {
    throw new Error(`Invalid ${name}: must be array with at least 3 points`);
  }
  return polygon;
}

function logged<Answer>(message: string, calculate: () => Answer): Answer {
  try {
    return calculate();
  } catch (error) {
    log.error(message, (error as Error).message);
    throw error;
  }
}

function logEngines({ mismatchSamples, ...stats }: EngineStats): void {
  const seconds = (milliseconds: number) => `${(milliseconds / 1000).toFixed(2)}s`;
  log.log(
    `[NFPEngine] mode=${stats.engine} boost=${seconds(stats.boostMs)} c2=${seconds(stats.c2Ms)} ` +
      `(compare=${stats.comparePairs}, c2only=${stats.c2Pairs}, mismatches=${stats.mismatches}, ` +
      `emptyFallback=${stats.c2EmptyFallbacks})`,
  );
  for (const { aLen, bLen, boostRegions, c2Regions, boostHoles, c2Holes, reason } of mismatchSamples) {
    log.log(
      `[NFPEngine] mismatch: A ${aLen} points, B ${bLen} points, regions ${boostRegions}/${c2Regions}, ` +
        `holes ${boostHoles}/${c2Holes}: ${reason}`,
    );
  }
}
