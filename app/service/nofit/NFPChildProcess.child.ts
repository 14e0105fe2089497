import { readFileSync, writeFileSync } from 'node:fs';
import * as engines from '../../lib/node-nofit/index.ts';
import { answerFileText } from './answerFile.ts';
import { readBatchFile } from './batchFiles.ts';
import { computePairs } from './computePairs.ts';

/**
 * Computes the no-fit pairs of one batch file into another: `NFPChildProcess <input file> <output file>`.
 * When its starter keeps a message channel to it, it stays and takes further pairs of files from there.
 */

const NAME = '[NFPChildProcess]';

async function compute(inputFile: string, outputFile: string): Promise<void> {
  console.log(`${NAME} Started, process ${process.pid}: ${inputFile} to ${outputFile}`);
  console.log(`${NAME} C2 engine: ${'calculateNFPC2' in engines ? 'available' : 'N/A'}`);
  const { pairs, startIndex, nfpEngine = 'boost' } = readBatchFile(readFileSync(inputFile, 'utf8'));
  console.log(`${NAME} ${pairs.length} pairs, engine ${nfpEngine}`);

  const started = performance.now();
  const debug = process.env['NFP_DEBUG'] === '1';
  const { results, engineStats, fallbackCount } = await computePairs(pairs, nfpEngine, engines, debug);
  const duration = performance.now() - started;
  console.log(`${NAME} Completed in ${(duration / 1000).toFixed(2)}s`);
  if (fallbackCount > 0) console.log(`${NAME} ${fallbackCount} pairs computed by the fallback`);

  writeFileSync(outputFile, answerFileText({ startIndex, count: pairs.length, results, duration, engineStats }));
  console.log(`${NAME} Saved: ${outputFile}`);
}

function fail(error: unknown): never {
  console.error(`${NAME} Fatal error:`, error);
  process.exit(1);
}

const [inputFile, outputFile] = process.argv.slice(2);
if (!inputFile || !outputFile) {
  console.error('Usage: NFPChildProcess <input file> <output file>');
  process.exit(1);
}
await compute(inputFile, outputFile).catch(fail);

if (process.send) {
  process.on('disconnect', () => process.kill(process.pid, 'SIGKILL')); // `exit()` can wait for the compiler for good.
  process.on('message', ([nextInput, nextOutput]: [string, string]) =>
    compute(nextInput, nextOutput).then(() => process.send?.('done'), fail),
  );
  process.send('done');
}
