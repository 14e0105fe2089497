import { expect, it } from 'vitest';
import { ServiceMediator } from '../service/base/ServiceMediator.ts';
import { ServiceRegistry } from '../service/base/ServiceRegistry.ts';
import { buildServices } from './buildServices.ts';
import { createMemoryShell } from './memoryShell.ts';

it('starts every service that has work to do at the start', async () => {
  const { host } = await createMemoryShell();
  const bus = new ServiceMediator();
  const registry = new ServiceRegistry();
  buildServices(bus, registry, host.life);
  const atStart = Object.entries(bus._services).filter(([, service]) =>
    Object.hasOwn(Object.getPrototypeOf(service), 'start'),
  );
  expect(atStart.map(([key]) => key)).toContain('nestingComplete');
  for (const [key, service] of atStart) expect(registry.get(key as 'settings'), key).toBe(service);
});
