/*
 * Checks when a wait for a folder is reported and when the report is withdrawn, with fake timers
 * in place of real delays. Three steps become late and then end one by one, and a single list
 * records reports and endings in their order.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { ServiceMediator } from './ServiceMediator.ts';
import { tellWhenLate } from './tellWhenLate.ts';

afterEach(() => void vi.useRealTimers());

it('names a folder for which sheets wait until the last of them has arrived or failed', async () => {
  vi.useFakeTimers();
  const bus = new ServiceMediator();
  const told: unknown[] = [];
  bus.addObserver('TroubleChanged', null, ({ trouble }) => told.push(trouble?.folder ?? null));
  const ends: ((how: Promise<void>) => void)[] = [];
  const step = (folder: string) =>
    tellWhenLate(bus, 'output', folder, new Promise<void>((resolve) => ends.push(resolve))).catch(() => {});
  await tellWhenLate(bus, 'output', '/share', Promise.resolve());
  const late = [step('/other'), step('/share'), step('/share')];
  await vi.advanceTimersByTimeAsync(60_000);
  // The failed step on /other makes /share the reported folder; the second end changes nothing, as
  // one step still waits there; the third gives null.
  for (const [index, how] of [Promise.reject(new Error('gone')), Promise.resolve(), Promise.resolve()].entries()) {
    ends[index]!(how);
    await late[index];
    await vi.advanceTimersByTimeAsync(1);
    told.push(`${index + 1} ended`);
  }
  expect(told).toEqual(['/other', '/share', '/share', '/share', '1 ended', '2 ended', null, '3 ended']);
});
