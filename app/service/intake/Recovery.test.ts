import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Recovery } from './Recovery.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('many calls make one run, and those that come during a run make one more', async () => {
  const log = vi.fn();
  const ends: (() => void)[] = [];
  const fetchMissed = vi.fn(() => new Promise<number>((resolve) => ends.push(() => resolve(0))));
  const recovery = new Recovery('intake', fetchMissed, { ...console, log });
  const runs = async () => {
    await vi.advanceTimersByTimeAsync(2000);
    return fetchMissed.mock.calls.length;
  };

  for (const reason of ['power-resume', 'socket-reconnect']) recovery.trigger(reason);
  expect(await runs()).toBe(1);
  for (const reason of ['periodic', 'socket-reconnect', 'power-resume']) recovery.trigger(reason);
  expect(await runs()).toBe(1);
  ends[0]?.();
  expect(await runs()).toBe(2);
  ends[1]?.();
  expect(await runs()).toBe(2);
  expect(log.mock.calls.map(([, facts]) => facts.reason)).toEqual([
    ...['socket-reconnect', 'socket-reconnect'],
    ...['power-resume+pending', 'power-resume+pending'],
  ]);

  recovery.trigger('periodic');
  expect(await runs()).toBe(3);
  ends[2]?.();
  expect(log).toHaveBeenCalledTimes(4);
});
