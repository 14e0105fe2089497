import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { Views } from './context.ts';
import { createMemoryShell } from './memoryShell.ts';
import type { ServiceTable } from './services.ts';
import { shutDownBeforeQuit } from './shutDown.ts';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => {}); // What fails or hangs here is logged.
});
afterEach(() => vi.useRealTimers());

const forever = new Promise<never>(() => {});

async function running(hanging: boolean) {
  const memory = await createMemoryShell();
  const steps: string[] = [];
  const does = (name: string) => () => void steps.push(name);
  const hangs = (name: string) => () => {
    steps.push(name);
    return hanging ? forever : Promise.resolve();
  };
  memory.services.r2 = {
    shutdownOutlineQueue() {
      steps.push('outlines');
      throw new Error('already stopped');
    },
    flushIntakeResults: hangs('results'),
  } as Partial<ServiceTable['r2']> as ServiceTable['r2'];
  const views = { saveAdminCookieBackup: hangs('cookies') } as unknown as Views;
  shutDownBeforeQuit(memory.shell, views, {
    shutdownDaemon: does('daemon'),
    killAllSpawnedProcesses: does('runs'),
    killEngineProcesses: does('processes'),
  });
  return { life: memory.host.life, steps };
}

const ALL = ['outlines', 'results', 'daemon', 'runs', 'processes', 'cookies'];

it('puts everything away before the application ends', async () => {
  const { life, steps } = await running(false);
  life.quit();
  expect(life.exitCode).toBeNull();
  await vi.advanceTimersByTimeAsync(0);
  expect(steps).toEqual(ALL);
  expect(life.exitCode).toBe(0);
});

it('waits two seconds for results and three for cookies, not more', async () => {
  const { life, steps } = await running(true);
  life.quit();
  await vi.advanceTimersByTimeAsync(4999);
  expect(life.exitCode).toBeNull();
  await vi.advanceTimersByTimeAsync(1);
  expect(life.exitCode).toBe(0);
  expect(steps).toEqual(ALL);
});

it('ends at once when asked a second time', async () => {
  const { life } = await running(true);
  life.quit();
  life.quit();
  expect(life.exitCode).toBe(0);
});
