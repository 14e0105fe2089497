/*
 * Splits a request into batch files, has processes compute them and gathers the packed answers
 * with their statistics. A fixed number of lanes takes batches from one shared counter, and each
 * batch is written, run and read in that order. If one of these steps fails, the batch is computed
 * in this process by the clipping library instead. Outcomes are listed in the order they finish,
 * so only startIndex tells which pairs they belong to.
 */
import { randomInt } from 'node:crypto';
import { mkdir, readFile, rmdir, unlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { NfpPair, NoFitAnswer } from '../../shared/geometry/nofit.ts';
import { SerialQueue } from '../../shared/serial.ts';
import { readAnswerFile } from './answerFile.ts';
import { type BatchFile, batchFiles } from './batchFiles.ts';
import { byFallback, rebuilt } from './computePairs.ts';
import { addStats, type EngineStats, emptyStats } from './engineStats.ts';
import { type BatchAnswers, type BatchRequest, type BatchStats, packAnswers } from './messages.ts';

/** Computes one batch file into another, in a process of its own. */
export interface BatchProcesses {
  /**
   * A rejection sends the batch to the fallback, and so does an output file that can't be read.
   */
  run(inputFile: string, outputFile: string, timeLimitMs: number): Promise<void>;
}

interface WrittenBatch extends BatchFile {
  inputFile: string;
  written: Promise<void>;
}

interface Outcome extends BatchAnswers {
  method: 'native' | 'clipperlib';
  engineStats?: EngineStats;
  outputFile: string;
}

/** Runs a request's pairs in batches, several processes side by side. A batch whose process fails is computed here. */
export async function runBatches(
  {
    pairs,
    nfpBatchSize = 500,
    maxParallelProcesses = 8,
    nfpEngine = 'boost',
  }: Partial<BatchRequest> & Pick<BatchRequest, 'pairs'>,
  processes: BatchProcesses,
): Promise<{ results: BatchAnswers[]; stats: BatchStats }> {
  // Each run has a folder of its own, so file names need to differ only between the batches of one
  // run.
  const folder = join(tmpdir(), 'moxtrel-nfp-cache', runId());
  await mkdir(folder, { recursive: true });

  // The files of later batches are written while the processes compute the first.
  const writing = new SerialQueue();
  const batches = batchFiles(pairs, nfpBatchSize, nfpEngine).map((batch) => {
    const inputFile = join(folder, `nfp-input-${batch.label}.json`);
    const written = writing.run(() => writeFile(inputFile, batch.content()));
    // Attached at once because a write may fail long before a lane awaits it, and Node by default
    // ends the process on an unhandled rejection. The stored promise still rejects for runBatch.
    written.catch(ignore); // Whoever runs the batch hears of it.
    return { ...batch, inputFile, written };
  });
  const outcomes: Outcome[] = [];
  let next = 0;
  const lane = async () => {
    while (next < batches.length) {
      // No await stands between the check and the increment, so two lanes can't take the same
      // batch.
      const index = next++;
      try {
        outcomes.push(await runBatch(batches[index]!, folder, processes));
      } catch (error) {
        // Reached when the fallback fails too, for instance because its file can't be written. The
        // batch is then missing from the results, and the lane goes on with the next.
        console.error(`[NFPWorker] Batch ${index} failed:`, error);
      }
    }
  };
  // With 3 batches and a limit of 8 there are three lanes; without batches there are none and the
  // results are empty.
  await Promise.all(Array.from({ length: Math.min(maxParallelProcesses, batches.length) }, lane));

  // The total comes from the request, so it includes the pairs of batches that were lost.
  const stats = gather(outcomes, pairs.pairs.length, nfpEngine);
  await Promise.all(outcomes.map(({ outputFile }) => unlink(outputFile).catch(ignore)));
  await rmdir(folder).catch(ignore); // Not empty after a failure that left files behind.
  return { results: outcomes.map(({ startIndex, answers }) => ({ startIndex, answers })), stats };
}

async function runBatch(batch: WrittenBatch, folder: string, processes: BatchProcesses): Promise<Outcome> {
  const { label, startIndex, count, inputFile, written } = batch;
  const outputFile = join(folder, `nfp-output-${label}.json`);
  try {
    // The process must not start on a file that is still being written; a failed write surfaces
    // here.
    await written;
    // Three seconds for each pair but at least two minutes: 500 pairs get 1,500,000 ms, and up to
    // 40 pairs get the minimum.
    await processes.run(inputFile, outputFile, Math.max(120_000, 3000 * count));
    const { answers, engineStats } = readAnswerFile(await readFile(outputFile));
    await unlink(inputFile).catch(ignore);
    return { startIndex, answers, engineStats, method: 'native', outputFile };
  } catch (error) {
    console.error(`[NFPWorker] Batch ${label}: its ${count} pairs are computed by the fallback, since`, error);
    // Either file may not exist, depending on the step that failed, so errors are ignored.
    await Promise.all([inputFile, outputFile].map((file) => unlink(file).catch(ignore)));
    return { startIndex, ...(await computeByFallback(batch, folder)), method: 'clipperlib' };
  }
}

async function computeByFallback({ label, startIndex, content }: BatchFile, folder: string) {
  const started = performance.now();
  // The content is produced again from the batch, so this works even when the input file was never
  // written.
  const { pairs } = JSON.parse(content().toString()) as { pairs: NfpPair[] };
  const results: NoFitAnswer[] = [];
  for (const pair of pairs) {
    const A = rebuilt(pair.A);
    const B = rebuilt(pair.B);
    // Applies the same minimum of three points as computePairs, and null keeps the pair's place.
    results.push(A.length < 3 || B.length < 3 ? null : await byFallback(pair, A, B));
  }
  const outputFile = join(folder, `nfp-output-${label}-clipper.json`);
  const duration = performance.now() - started;
  const record = { batchLabel: label, startIndex, count: pairs.length, results, duration, method: 'clipperlib' };
  await writeFile(outputFile, JSON.stringify(record));
  return { answers: packAnswers(results), outputFile };
}

/**
 * Counts pairs, not batches, as sizes has one entry for each pair. Sizes of 3, −1 and 0 add three
 * pairs and two successes, because an empty answer still is one.
 */
function gather(outcomes: readonly Outcome[], totalPairs: number, engine: string): BatchStats {
  const stats = { totalPairs, successCount: 0, nativeCount: 0, clipperCount: 0, engineStats: emptyStats(engine) };
  for (const { answers, method, engineStats } of outcomes) {
    stats[method === 'native' ? 'nativeCount' : 'clipperCount'] += answers.sizes.length;
    stats.successCount += answers.sizes.filter((size) => size >= 0).length;
    addStats(stats.engineStats, engineStats);
  }
  return stats;
}

function runId(): string {
  return (
    Date.now().toString(36) +
    randomInt(36 ** 5)
      .toString(36)
      .padStart(5, '0')
  );
}

function ignore(): void {
  // What fails here is heard of elsewhere, or left a file in the system's temporary folder, which harms nothing.
}
