import { uptime } from 'node:os';
import type { Unsubscribe } from '../index.ts';

const TICK_MS = 5_000;
/** Well above any delay of a busy process. */
const NOTABLE_GAP_S = 20;

/**
 * Tells when the computer has slept. While it sleeps no timer runs, but the system's count of the time since it
 * was booted goes on; unlike the clock it doesn't jump when somebody sets the time.
 */
export function onResume(listener: () => void, secondsSinceBoot: () => number = uptime): Unsubscribe {
  let last = secondsSinceBoot();
  const timer = setInterval(() => {
    const now = secondsSinceBoot();
    const gap = now - last;
    last = now;
    if (gap > NOTABLE_GAP_S) listener();
  }, TICK_MS);
  timer.unref();
  return () => clearInterval(timer);
}
