import type { Service, ServiceKey, ServiceTable } from './services.ts';

/** The services in registration order, which is also the order in which they start. */
export class ServiceRegistry {
  readonly #services = new Map<ServiceKey, Service>();

  /** Registering a key again replaces its service and keeps its place. */
  register<K extends ServiceKey>(key: K, service: ServiceTable[K]): void {
    this.#services.set(key, service);
  }

  get<K extends ServiceKey>(key: K): ServiceTable[K] | undefined {
    return this.#services.get(key) as ServiceTable[K] | undefined;
  }

  /** One after another; the first failure ends the run and leaves the services after it unstarted. */
  async startAll(): Promise<void> {
    for (const service of this.#services.values()) await service.start();
  }
}
