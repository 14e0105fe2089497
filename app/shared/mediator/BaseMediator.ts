import { config } from './Config.ts';
import type {
  Answer,
  Handler,
  HandlersOf,
  Key,
  NotificationName,
  PayloadArgument,
  Question,
  RequestName,
} from './events.ts';

type CallBack = (data: unknown) => unknown;

export interface ObserverEntry {
  readonly observer: object | null;
  readonly callBack: CallBack;
  /** The entry goes after its first successful call. */
  once: boolean;
  /** Higher runs and answers first; among equals the earlier registration. */
  priority: number;
  readonly order: number;
}

/** A bare boolean stands for `once`, a bare number for `priority`. */
export type ObserverOptions = boolean | number | { once?: boolean; priority?: number };

/** An observer found on the way up, with the node that holds it. */
interface Found {
  node: BaseMediator;
  entry: ObserverEntry;
}

const HANDLER_PREFIX = 'respondTo';

/**
 * A node of the event bus. Events travel from the node they are raised on up through its parents.
 * The types admit only events and payloads of the event tables; `notificationFromOutside` is the one door for
 * names that this code did not write.
 */
export class BaseMediator {
  readonly observers = new Map<string, ObserverEntry[]>();
  parent: BaseMediator | null = null;
  readonly config = config;

  _orderSeq = 0;
  #mediators: object = {};

  get mediators(): object {
    return this.#mediators;
  }

  set mediators(table: object) {
    this.#mediators = table;
    for (const observer of Object.values(table)) this.#registerHandlers(observer);
  }

  /** Registers the `respondTo…` methods that the class of each object declares itself. */
  setMediators<Table extends { [K in keyof Table]: HandlersOf<Table[K]> }>(table: Table): void {
    this.mediators = table;
  }

  /** The event name behind a dotted key; none when the key is unknown. Any other text is a name already. */
  resolveEventName(key: string): string | undefined {
    return typeof key === 'string' && key.includes('.') ? config.getEvent(key) : key;
  }

  /** Answers a function that takes the observer off again. */
  addObserver<K extends Key<NotificationName | RequestName>>(
    key: K,
    observer: object | null,
    callBack: Handler<K>,
    options?: ObserverOptions,
  ): () => void {
    return this.#add(key, observer, callBack as CallBack, options);
  }

  removeObserver<K extends Key<NotificationName | RequestName>>(
    key: K,
    observer: object | null,
    callBack: Handler<K>,
  ): void {
    this.#remove(this.resolveEventName(key) ?? key, observer, callBack as CallBack);
  }

  removeObserverByPath<K extends Key<NotificationName | RequestName>>(
    observer: object | null,
    key: K,
    callBack: Handler<K>,
  ): void {
    this.removeObserver(key, observer, callBack);
  }

  /** Tells every observer. It returns before the first one runs, and no failure of theirs comes back. */
  notification<K extends Key<NotificationName>>(key: K, ...[data]: PayloadArgument<K>): void {
    const name = this.#nameToSend(key);
    if (!name) return;
    for (const { node, entry } of [...this.#observersOf(name)]) {
      queueMicrotask(async () => {
        try {
          await node.#call(name, entry, data);
        } catch (error) {
          console.error(`[Mediator] handler error for ${name}:`, error);
        }
      });
    }
  }

  /** Raises an event whose name and data come from a page, the web service or the Illustrator plug-in. */
  notificationFromOutside(key: string, data?: unknown): void {
    this.notification(key as 'NestSettingsChanged', data as undefined);
  }

  /** Asks the first observer; null when there is none. */
  async request<K extends Key<RequestName>>(key: K, ...[data]: Question<K>): Promise<Answer<K> | null> {
    const name = this.#nameToSend(key);
    if (!name) return null;
    for (const { node, entry } of this.#observersOf(name)) {
      try {
        return (await node.#call(name, entry, data)) as Answer<K>;
      } catch (error) {
        console.error(`[Mediator] request handler error for ${name}:`, error);
        throw error;
      }
    }
    console.warn(`[Mediator] No responder for: ${name}`);
    return null;
  }

  /** Asks every observer, one after another; one that fails adds nothing to the answers. */
  async requestAll<K extends Key<RequestName>>(key: K, ...[data]: Question<K>): Promise<Answer<K>[]> {
    const name = this.#nameToSend(key);
    const answers: Answer<K>[] = [];
    if (!name) return answers;
    for (const { node, entry } of this.#observersOf(name)) {
      try {
        answers.push((await node.#call(name, entry, data)) as Answer<K>);
      } catch (error) {
        console.error(`[Mediator] requestAll handler error for ${name}:`, error);
      }
    }
    return answers;
  }

  #registerHandlers(observer: object): void {
    for (const method of Object.getOwnPropertyNames(Object.getPrototypeOf(observer))) {
      if (!method.startsWith(HANDLER_PREFIX)) continue;
      const callBack = (observer as Record<string, unknown>)[method];
      if (typeof callBack === 'function')
        this.#add(method.slice(HANDLER_PREFIX.length), observer, callBack as CallBack);
    }
  }

  #add(key: string, observer: object | null, callBack: CallBack, options: ObserverOptions = {}): () => void {
    const { once = false, priority = 0 } =
      typeof options === 'boolean' ? { once: options } : typeof options === 'number' ? { priority: options } : options;
    const name = this.resolveEventName(key) ?? key;
    if (!name) {
      console.warn(`[Mediator] Unknown event key: ${key}`);
      return () => {};
    }

    const entries = this.observers.get(name) ?? [];
    const known = entries.find((entry) => entry.observer === observer && entry.callBack === callBack);
    if (known) Object.assign(known, { once, priority });
    else entries.push({ observer, callBack, once, priority, order: ++this._orderSeq });
    entries.sort((a, b) => b.priority - a.priority || a.order - b.order);
    this.observers.set(name, entries);
    return () => this.#remove(name, observer, callBack);
  }

  #remove(name: string, observer: object | null, callBack: CallBack): void {
    const remaining = this.observers
      .get(name)
      ?.filter((entry) => entry.observer !== observer || entry.callBack !== callBack);
    if (remaining?.length) this.observers.set(name, remaining);
    else this.observers.delete(name);
  }

  async #call(name: string, entry: ObserverEntry, data: unknown): Promise<unknown> {
    const result = await entry.callBack.call(entry.observer, data);
    if (entry.once) this.#remove(name, entry.observer, entry.callBack);
    return result;
  }

  #nameToSend(key: string): string | undefined {
    const name = this.resolveEventName(key);
    if (!name) console.warn(`[Mediator] Event path not found: ${key}`);
    return name;
  }

  /** From this node up; the list of each node is taken as it stands when the walk reaches it. */
  *#observersOf(name: string): Generator<Found> {
    const visited = new Set<BaseMediator>();
    for (let node: BaseMediator | null = this; node && !visited.has(node); node = node.parent) {
      visited.add(node);
      for (const entry of [...(node.observers.get(name) ?? [])]) yield { node, entry };
    }
  }
}
