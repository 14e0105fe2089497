/** When copies that did not arrive are tried again. */
export const MINUTE = 60_000;
const LONGEST_DELAY_MS = 30 * MINUTE;
const RETRY_DELAYS_MS = [1, 2, 5, 10].map((minutes) => minutes * MINUTE);

/** A copy that still does not arrive after that time is given up. */
export const MAX_AGE_MS = 3 * 24 * 60 * MINUTE;

/** After the start of the application has become quiet. */
export const START_DELAY_MS = 30_000;

export function retryDelayMs(attempts: number): number {
  return RETRY_DELAYS_MS[attempts - 1] ?? LONGEST_DELAY_MS;
}

/** Nothing when its time has come. Once the clock was set back, nobody waits until it shows the old time again. */
export function timeUntil(nextAt: number, now: number): number {
  const time = Math.max(0, nextAt - now);
  return time > LONGEST_DELAY_MS ? 0 : time;
}
