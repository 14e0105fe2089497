import { messageOf } from '../../shared/errors.ts';
import type { Service } from './Service.ts';
import type { Services } from './services.ts';

/** The services by key, started one after another in the order they were registered. */
export class ServiceRegistry {
  readonly #services = new Map<string, Service>();

  register<K extends keyof Services>(key: K, service: Services[K]): void {
    this.#services.set(key, service);
  }

  get<K extends keyof Services>(key: K): Services[K] | undefined {
    return this.#services.get(key) as Services[K] | undefined;
  }

  /** A service that fails to start does not keep the ones after it from starting. */
  async startAll(): Promise<void> {
    for (const [key, service] of this.#services) {
      try {
        await service.start();
      } catch (error) {
        service.logger.error(`[Services] "${key}" did not start: ${messageOf(error)}`);
      }
    }
  }
}

export const serviceRegistry = new ServiceRegistry();
