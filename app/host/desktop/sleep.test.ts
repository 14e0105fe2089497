/*
 * Fake timers and a made-up count of seconds since boot let the test sleep for an hour at once:
 * what it adds to the count is time in which no tick ran.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { onResume } from './sleep.ts';

afterEach(() => vi.useRealTimers());

it('tells that the computer slept, not that it was busy', () => {
  vi.useFakeTimers();
  let sleptSeconds = 0;
  const start = Date.now();
  const resumed = vi.fn();
  const stop = onResume(resumed, () => (Date.now() - start) / 1000 + sleptSeconds);

  vi.advanceTimersByTime(60_000);
  // The next tick measures 5 + 8 = 13 seconds, which stays below the limit of 20.
  sleptSeconds += 8;
  vi.advanceTimersByTime(60_000);
  expect(resumed).not.toHaveBeenCalled();

  sleptSeconds += 3600;
  vi.advanceTimersByTime(60_000);
  expect(resumed).toHaveBeenCalledOnce();

  stop();
  sleptSeconds += 3600;
  vi.advanceTimersByTime(60_000);
  expect(resumed).toHaveBeenCalledOnce();
});
