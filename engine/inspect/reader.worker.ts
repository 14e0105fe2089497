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

const tell = (news: ReaderNews) => parentPort?.postMessage(news);
const task = workerData as ReaderTask;

const phases: Phases = {
  async run(phase, work) {
    if (task.without.includes(phase)) return undefined;
    const started = performance.now();
    const finish = (result: PhaseResult) => tell({ phase, result, ms: Math.round(performance.now() - started) });
    tell({ phase, done: 0, total: 0 });
    try {
      const { value, ...result } = await work((done, total) => tell({ phase, done, total }));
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
