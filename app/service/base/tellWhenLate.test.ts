import { afterEach, expect, it, vi } from 'vitest';
import { ServiceMediator } from './ServiceMediator.ts';
import { tellWhenLate } from './tellWhenLate.ts';

afterEach(() => void vi.useRealTimers());

it('says that sheets wait until the last of them has arrived or failed', async () => {
  vi.useFakeTimers();
  const bus = new ServiceMediator();
  const told: unknown[] = [];
  bus.addObserver('TroubleChanged', null, ({ trouble }) => told.push(trouble?.folder ?? null));
  const ends: ((how: Promise<void>) => void)[] = [];
  const step = () =>
    tellWhenLate(bus, 'output', '/share', new Promise<void>((resolve) => ends.push(resolve))).catch(() => {});
  await tellWhenLate(bus, 'output', '/share', Promise.resolve());
  const late = [step(), step()];
  await vi.advanceTimersByTimeAsync(60_000);
  ends[0]!(Promise.reject(new Error('gone')));
  await late[0];
  await vi.advanceTimersByTimeAsync(1);
  expect(told).toEqual(['/share', '/share']);
  ends[1]!(Promise.resolve());
  await late[1];
  await vi.advanceTimersByTimeAsync(1);
  expect(told).toEqual(['/share', '/share', null]);
});
