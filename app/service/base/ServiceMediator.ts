import { join } from 'node:path';
import { runtime } from '../../node/runtime.ts';
import { BaseMediator } from '../../shared/mediator/BaseMediator.ts';
import type { HandlersOf, Key, NotificationName, PayloadArgument } from '../../shared/mediator/events.ts';
import type { Service } from './Service.ts';

/** The bus of the main process: one node, which holds all services. */
export class ServiceMediator extends BaseMediator {
  _services: Record<string, Service> = {};
  readonly #followers: ((event: string, data: unknown) => void)[] = [];

  /** Hears every event the moment it is raised, before any observer runs. */
  follow(listener: (event: string, data: unknown) => void): void {
    this.#followers.push(listener);
  }

  override notification<K extends Key<NotificationName>>(key: K, ...payload: PayloadArgument<K>): void {
    super.notification(key, ...payload);
    const event = this.resolveEventName(key);
    if (event) for (const follower of this.#followers) follower(event, payload[0]);
  }

  /** Registers the handlers of every service, in the table's order. */
  setServices<Table extends { [K in keyof Table]: Service & HandlersOf<Table[K]> }>(services: Table): void {
    this._services = services;
    this.mediators = this._services;
  }

  addService<S extends Service>(key: string, service: S & HandlersOf<S>): void {
    this._services[key] = service;
    this.mediators = this._services;
  }

  get assetsDir(): string {
    const { isPackaged, resourcesDir, appDir } = runtime();
    return join(isPackaged ? resourcesDir : appDir, 'assets');
  }

  /** A colour profile that the application ships. */
  iccPath(fileName: string): string {
    return join(this.assetsDir, 'profiles', fileName);
  }
}

export const serviceMediator = new ServiceMediator();
