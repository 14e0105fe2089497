import { setImmediate as otherWork } from 'node:timers/promises';

const LONGEST_TURN_MS = 50;

/** Called again and again during long work, it lets the process see to everything else in between. */
export function inTurns(longestTurnMs = LONGEST_TURN_MS): () => Promise<void> {
  let began = performance.now();
  return async () => {
    if (performance.now() - began < longestTurnMs) return;
    await otherWork();
    began = performance.now();
  };
}
