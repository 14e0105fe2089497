import { setTimeout as pause } from 'node:timers/promises';
import type { ServiceMediator } from '../base/ServiceMediator.ts';

/** A large sheet takes a while to copy; nobody has to hear of that. */
const LATE_MS = 10_000;

/** Right after the computer has started, a drive may not be connected yet. */
const TRY_AGAIN_MS = [1000, 2000, 4000, 8000, 15_000, 30_000];

let lateSteps = 0;

/** Says that sheets wait for their output folder, for as long as a step of some delivery does. */
export async function tellWhenLate<T>(bus: ServiceMediator, folder: string, step: Promise<T>): Promise<T> {
  let isLate = false;
  const timer = setTimeout(() => {
    isLate = true;
    lateSteps += 1;
    bus.notification('TroubleChanged', { spot: 'output', trouble: { kind: 'outputSilent', folder } });
  }, LATE_MS);
  try {
    return await step;
  } finally {
    clearTimeout(timer);
    if (isLate) lateSteps -= 1;
    if (isLate && lateSteps === 0) bus.notification('TroubleChanged', { spot: 'output', trouble: null });
  }
}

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
