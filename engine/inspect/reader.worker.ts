/*
 * Runs the first reader in a thread of its own and reports to the parent as it goes. Its `phases`
 * object times each phase, catches its errors and posts its result; `isDone` follows only when the
 * document has been read to the end.
 */
import { openSync } from 'node:fs';
import { parentPort, workerData } from 'node:worker_threads';
import type { Inspection, InspectPhase } from '../../app/shared/intake/inspectCommand.ts';
import { leavesDisorder } from '../leavesDisorder.ts';
import type { PhaseResult, Phases } from './phases.ts';
import { type ReadingTimes, readDocument } from './readDocument.ts';

export interface ReaderTask extends ReadingTimes {
  input: string;
  /** Phases in which an earlier thread came to grief. */
  without: readonly InspectPhase[];
}

export type ReaderNews =
  | { phase: InspectPhase; done: number; total: number }
  | { phase: InspectPhase; result: PhaseResult; ms: number }
  | { stage: NonNullable<Inspection['stage']> }
  | { isDone: true };

/** In milliseconds. */
const TELL_EVERY = 200;

const tell = (news: ReaderNews) => parentPort?.postMessage(news);
const task = workerData as ReaderTask;

const phases: Phases = {
  async run(phase, work) {
    // A skipped phase looks like a failed one to the reader: no value, and no news either.
    if (task.without.includes(phase)) return undefined;
    const started = performance.now();
    const finish = (result: PhaseResult) => tell({ phase, result, ms: Math.round(performance.now() - started) });
    // Told before the work begins, so that the phase is known if the thread ends in it.
    tell({ phase, done: 0, total: 0 });
    let told = started;
    const onProgress = (done: number, total: number) => {
      // Spares the parent a message for every single page or picture.
      if (performance.now() - told < TELL_EVERY) return;
      told = performance.now();
      tell({ phase, done, total });
    };
    try {
      // The value stays in this thread, so it may hold objects that cannot be posted.
      const { value, ...result } = await work(onProgress);
      finish(result);
      return value;
    } catch (error) {
      if (leavesDisorder(error)) throw error; // The thread ends, and the next one goes on without this phase.
      finish({ isIncomplete: true });
      return undefined;
    }
  },
  reached: (stage) => tell({ stage }),
};

await readDocument(openSync(task.input, 'r'), task, phases);
tell({ isDone: true });
