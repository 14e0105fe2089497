import { expect, it, vi } from 'vitest';
import { ServiceMediator } from '../service/base/ServiceMediator.ts';
import { ServiceRegistry } from '../service/base/ServiceRegistry.ts';
import { TroubleService } from '../service/base/TroubleService.ts';
import { buildServices } from './buildServices.ts';
import { createMemoryShell } from './memoryShell.ts';

it('starts every service that has work to do at the start', async () => {
  const { host } = await createMemoryShell();
  const bus = new ServiceMediator();
  const registry = new ServiceRegistry();
  buildServices(bus, registry, host);
  const atStart = Object.entries(bus._services).filter(([, service]) =>
    Object.hasOwn(Object.getPrototypeOf(service), 'start'),
  );
  expect(atStart.map(([key]) => key)).toContain('nestingComplete');
  for (const [key, service] of atStart) expect(registry.get(key as 'settings'), key).toBe(service);
});

it('starts the others when a service fails', async () => {
  const registry = new ServiceRegistry();
  const context = { serviceMediator: new ServiceMediator(), logger: { ...console, error: vi.fn() } };
  const [failing, next] = [new TroubleService(context), new TroubleService(context)];
  failing.start = () => Promise.reject(new Error('locked'));
  next.start = vi.fn();
  registry.register('troubles', failing);
  registry.register('db', next as never);
  await registry.startAll();
  expect(next.start).toHaveBeenCalled();
});
