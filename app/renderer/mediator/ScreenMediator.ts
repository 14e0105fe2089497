import { BaseMediator } from '../../shared/mediator/BaseMediator.ts';
import type { ApplicationEvent, Key, PayloadArgument } from '../../shared/mediator/events.ts';
import type { AppMediator, Controllers } from './AppMediator.ts';

export interface ScreenOptions {
  readonly parent: AppMediator;
}

/**
 * Base of every controller of the window. Its constructor only keeps fields: elements are looked up and events bound
 * in `init`, when the page and all other controllers are there.
 */
export abstract class ScreenMediator extends BaseMediator {
  declare parent: AppMediator;

  constructor({ parent }: ScreenOptions) {
    super();
    this.parent = parent;
  }

  init(): void {}

  /** The other controllers, by name. Those with a `?` belong to screens that are not written yet. */
  protected get screens(): Controllers {
    return this.parent.mediators;
  }

  /**
   * Raises an event on the application's main bus. The window hears it too: the main bus sends every event back.
   * For an event that only the window knows, use `notification`.
   */
  protected tellApplication<K extends Key<ApplicationEvent>>(key: K, ...payload: PayloadArgument<K>): void {
    window.qk.notify(key, ...payload).catch((error: unknown) => console.warn(`[Window] ${key} was not sent:`, error));
  }
}
