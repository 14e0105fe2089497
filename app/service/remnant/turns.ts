import { setImmediate as otherWork } from 'node:timers/promises';

const LONGEST_TURN_MS = 50;

/** Called again and again during long work, it lets the process see to everything else in between. */
export function inTurns(): () => Promise<void> {
  let began = performance.now();
  return async () => {
    if (performance.now() - began < LONGEST_TURN_MS) return;
    await otherWork();
    began = performance.now();
  };
}
