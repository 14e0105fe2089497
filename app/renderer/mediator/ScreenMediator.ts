import { BaseMediator } from '../../shared/mediator/BaseMediator.ts';
import type { ApplicationEvent, Key, PayloadArgument } from '../../shared/mediator/events.ts';
import type { AppMediator } from './AppMediator.ts';
import type { Controllers } from './Controllers.ts';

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

  /** The other controllers, by name. */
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
