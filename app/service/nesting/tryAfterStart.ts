import { setTimeout as pause } from 'node:timers/promises';

/** Right after the computer has started, a drive may not be connected yet. */
const TRY_AGAIN_MS = [1000, 2000, 4000, 8000, 15_000, 30_000];

/** Tries a step of a sheet that the last run has left. Only the system's own failures have a code: others stay. */
export async function tryAfterStart<T>(step: () => Promise<T>): Promise<T> {
  for (const wait of TRY_AGAIN_MS) {
    try {
      return await step();
    } catch (error) {
      if (!(error as NodeJS.ErrnoException).code) throw error;
    }
    await pause(wait);
  }
  return step();
}
