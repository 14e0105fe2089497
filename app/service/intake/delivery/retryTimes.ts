/** When copies that did not arrive are tried again. */
export const MINUTE = 60_000;
const RETRY_DELAYS_MS = [1, 2, 5, 10, 30].map((minutes) => minutes * MINUTE);

/** A copy that still does not arrive after that time is given up. */
export const MAX_AGE_MS = 3 * 24 * 60 * MINUTE;

/** After the start of the application has become quiet. */
export const START_DELAY_MS = 30_000;

export function retryDelayMs(attempts: number): number {
  return RETRY_DELAYS_MS[attempts - 1] ?? RETRY_DELAYS_MS.at(-1)!;
}
