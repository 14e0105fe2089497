/*
 * Tests runBatches with a fake in place of the child processes, which reads the real input files
 * and writes real output files. Ten pairs in batches of three give batches that start at 0, 3, 6
 * and 9. Each B has a side of its own, and the fake answers with that side, so an answer in the
 * wrong place shows. The cases cover batches that finish out of order, a process that fails, and a
 * request without pairs.
 */
import { EventEmitter, once } from 'node:events';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { NfpPair, NoFitAnswer } from '../../shared/geometry/nofit.ts';
import type { Polygon } from '../../shared/geometry/polygon.ts';
import { answerFileText } from './answerFile.ts';
import { readBatchFile } from './batchFiles.ts';
import { emptyStats } from './engineStats.ts';
import { packPairs, unpackAnswers } from './messages.ts';
import { type BatchProcesses, runBatches } from './runBatches.ts';

const square = (side: number): Polygon => [
  { x: 0, y: 0 },
  { x: side, y: 0 },
  { x: side, y: side },
  { x: 0, y: side },
];
/**
 * The sides of B run from 1 to 10. Each pair gets a new A, and as packPairs recognises outlines by
 * identity, these equal squares are packed separately.
 */
const pairs = Array.from({ length: 10 }, (_, index) => ({
  A: square(10),
  B: square(index + 1),
  typeKeyA: `"${index}"`,
}));

beforeEach(() => {
  // Keeps the errors that runBatches logs for a failed batch out of the test output.
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
});
afterEach(() => vi.restoreAllMocks());

/**
 * Stands for the child processes: answers each pair with the side of its B, and remembers what it saw. The first batch
 * is done after another one.
 */
function processes(misbehave: (startIndex: number, output: string) => void = () => undefined) {
  const seen = { folder: '', pairs: [] as NfpPair[], limits: [] as number[], running: 0, most: 0 };
  const others = new EventEmitter();
  const run: BatchProcesses['run'] = async (inputFile, outputFile, limit) => {
    // Runs before the first await, so calls that overlap are seen together.
    seen.most = Math.max(seen.most, ++seen.running);
    const batch = readBatchFile(readFileSync(inputFile, 'utf8'));
    seen.folder = dirname(inputFile);
    seen.pairs.push(...batch.pairs);
    seen.limits.push(limit);
    // Needs a second lane: with only one, no other batch could emit the event and this would wait
    // forever.
    if (batch.startIndex === 0) await once(others, 'done');
    else others.emit('done');
    seen.running--;
    // The second corner's x is the side of B. The small addition shows whether decimals survive
    // the files: side 3 must come back as 3.00000015.
    const results: NoFitAnswer[] = batch.pairs.map(({ B }) => [[{ x: (B as Polygon)[1]!.x + 1.5e-7, y: 0 }]]);
    const engineStats = { ...emptyStats('c2'), c2Pairs: results.length };
    writeFileSync(
      outputFile,
      answerFileText({ startIndex: batch.startIndex, count: results.length, results, duration: 1, engineStats }),
    );
    // Comes after the output is written, so that a test can cut the file short or fail with a
    // complete one left behind.
    misbehave(batch.startIndex, outputFile);
  };
  return { seen, run };
}

/** The rightmost position in each pair's answer. */
const reaches = ({ results }: Awaited<ReturnType<typeof runBatches>>) => {
  const all: (number | undefined)[] = [];
  for (const { startIndex, answers } of results) {
    for (const [at, answer] of unpackAnswers(answers).entries()) {
      // Batches arrive in the order they finish, so the start index puts each answer back in its
      // place.
      all[startIndex + at] = answer ? Math.max(...(answer as Polygon[]).flat().map(({ x }) => x)) : undefined;
    }
  }
  return all;
};

test('every pair gets its answer, whichever batch is done first, and no file stays behind', async () => {
  const children = processes();
  const run = await runBatches(
    { pairs: packPairs(pairs), nfpBatchSize: 3, maxParallelProcesses: 2, nfpEngine: 'c2' },
    children,
  );
  expect(reaches(run)).toEqual(pairs.map((_, index) => index + 1 + 1.5e-7));
  expect(run.stats).toMatchObject({ totalPairs: 10, successCount: 10, nativeCount: 10, engineStats: { c2Pairs: 10 } });
  expect(children.seen.pairs.find(({ B }) => (B as Polygon)[1]!.x === 5)).toMatchObject(pairs[4]!);
  // Four batches, at most two at a time. Three pairs would get 9,000 ms, so the minimum of 120,000
  // applies.
  expect([children.seen.most, children.seen.limits]).toEqual([2, [120_000, 120_000, 120_000, 120_000]]);
  expect(existsSync(children.seen.folder)).toBe(false);
});

test.each([
  [
    'crashes',
    () => {
      throw new Error('exit code 1');
    },
  ],
  ['leaves half a file', (output: string) => writeFileSync(output, readFileSync(output).subarray(0, 150))],
])('a process that %s costs only its batch, which is computed all the same', async (_name, misbehave) => {
  // Only the batch with pairs 3 to 5 goes wrong.
  const children = processes((startIndex, output) => startIndex === 3 && misbehave(output));
  const run = await runBatches(
    { pairs: packPairs(pairs), nfpBatchSize: 3, maxParallelProcesses: 2, nfpEngine: 'c2' },
    children,
  );
  // The fallback computes real no-fit polygons for pairs 3 to 5: B's first corner can go as far
  // right as A's side, 10, whatever B's own side. The others show the fake's answers, with the
  // small addition rounded away.
  expect(reaches(run).map((x) => Math.round(x!))).toEqual([1, 2, 3, 10, 10, 10, 7, 8, 9, 10]);
  // The failed batch brings no engine statistics, so c2Pairs stays at 7.
  expect(run.stats).toMatchObject({ successCount: 10, nativeCount: 7, clipperCount: 3, engineStats: { c2Pairs: 7 } });
  expect(existsSync(children.seen.folder)).toBe(false);
});

test('no pairs, no processes', async () => {
  const { results, stats } = await runBatches({ pairs: packPairs([]) }, processes());
  expect([results, stats.totalPairs]).toEqual([[], 0]);
});
