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

  /** A service that fails to start ends the run: the ones after it stay unstarted. */
  async startAll(): Promise<void> {
    for (const service of this.#services.values()) await service.start();
  }
}

export const serviceRegistry = new ServiceRegistry();
