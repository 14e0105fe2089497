/*
 * Checks how events travel through linked bus nodes: order of delivery, answers, one-time
 * observers, failures, dotted keys and handlers found on classes. Each test starts with a new node
 * and an empty `heard`, into which observers, some senders and the replaced console write, so its
 * order shows what ran when. Notifications reach observers only after the sender has gone on, so
 * tests await `settled` before they read the log.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { BaseMediator, type ObserverOptions } from './BaseMediator.ts';

/** The bus without its event types, so that the tests can make events up. */
interface Bus {
  parent: unknown;
  addObserver(
    key: string,
    observer: object | null,
    callBack: (data: never) => unknown,
    options?: ObserverOptions,
  ): () => void;
  notification(key: string, data?: unknown): void;
  request(key: string, data?: unknown): Promise<unknown>;
  requestAll(key: string, data?: unknown): Promise<unknown[]>;
  setMediators(table: Record<string, object>): void;
}

const newBus = (parent: unknown = null) => Object.assign(new BaseMediator() as unknown as Bus, { parent });
/**
 * `setImmediate` fires only after the microtask queue has run empty, so queued observers and the
 * awaits chained to them are done by then.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));

describe('the event bus', () => {
  let bus: Bus;
  let heard: string[];
  const hear = (text: string) => () => void heard.push(text);

  beforeEach(() => {
    bus = newBus();
    heard = [];
    for (const level of ['warn', 'error'] as const) {
      vi.spyOn(console, level).mockImplementation((...words) => void heard.push(words.join(' ')));
    }
  });

  it('tells observers by priority, then age, and only after the sender has gone on', async () => {
    const parent = newBus();
    bus.parent = parent;
    parent.parent = bus; // A loop: each node is still visited once.
    // The walk finishes one node before it climbs to the next, so the parent's 9 still comes after
    // the child's 5 and 0.
    parent.addObserver('News', null, hear('parent'), 9);
    bus.addObserver('News', null, hear('first'));
    bus.addObserver('News', null, hear('second'));
    bus.addObserver('News', null, hear('urgent'), { priority: 5 });

    bus.notification('News');
    heard.push('sender');
    await settled();

    expect(heard).toEqual(['sender', 'urgent', 'first', 'second', 'parent']);
  });

  // `notification` collects its observers before it queues them: `leaver` is still called after it
  // was taken off, and `latecomer` is not.
  it('delivers a notification to the observers there were when it was raised', async () => {
    bus.addObserver('News', null, () => bus.addObserver('News', null, hear('latecomer')));
    const leave = bus.addObserver('News', null, hear('leaver'));
    bus.notification('News');
    leave();
    await settled();
    expect(heard).toEqual(['leaver']);
  });

  it('keeps one entry for one callback of one observer; the newest options hold', async () => {
    const observer = {};
    const callBack = hear('known');
    const leave = bus.addObserver('News', observer, callBack, true);
    // Same observer and same callback, so the known entry is updated: `once` turns from true to
    // false, and both notifications are heard.
    bus.addObserver('News', observer, callBack);
    bus.notification('News');
    bus.notification('News');
    await settled();
    expect(heard).toEqual(['known', 'known']);

    leave();
    bus.notification('News');
    await settled();
    expect(heard).toHaveLength(2);
  });

  it('keeps a failing observer away from the sender and from the others', async () => {
    bus.addObserver('News', null, () => Promise.reject(new Error('broken')), true);
    bus.addObserver('News', null, hear('sound'));
    bus.notification('News');
    await settled();
    // The rejection is caught a few microtasks later, when the next observer has already run;
    // hence its line comes second.
    expect(heard).toEqual(['sound', '[Mediator] handler error for News: Error: broken']);
    await expect(bus.request('News')).rejects.toThrow('broken'); // A failing once-observer stays.
  });

  it('asks the nearest, most urgent observer at once and passes its answer or failure on', async () => {
    const child = newBus(bus);
    bus.addObserver('Question', null, () => 'from the parent', true);
    const leave = child.addObserver('Question', null, () => 'from the child');
    child.addObserver('Question', null, (data: number) => heard.push(`asked ${data}`) && undefined, 1);

    const answer = child.request('Question', 7);
    expect(heard).toEqual(['asked 7']);
    // Undefined is an answer too: the search ends at priority 1, and neither the child's other
    // observer nor the parent is asked.
    expect(await answer).toBeUndefined();

    child.addObserver('Question', null, () => 'chosen', 2);
    expect(await child.request('Question')).toBe('chosen');
    leave();

    // The node in between has no observers. The once-entry is removed from the node that holds it,
    // so the second request finds nobody.
    const grandchild = newBus(newBus(bus));
    expect(await grandchild.request('Question')).toBe('from the parent');
    expect(await grandchild.request('Question')).toBeNull(); // It answered once, and was taken off where it stood.
    expect(heard.at(-1)).toBe('[Mediator] No responder for: Question');
  });

  it('collects the answers of all observers in order, without those that failed', async () => {
    // This one answers only after a `setImmediate`, yet 1 comes first, because the next observer
    // is not asked before it is done.
    bus.addObserver('Question', null, () => settled().then(() => 1));
    bus.addObserver('Question', null, () => {
      throw new Error('broken');
    });
    bus.addObserver('Question', null, () => 3);
    expect(await bus.requestAll('Question')).toEqual([1, 3]);
    expect(await bus.requestAll('Nobody')).toEqual([]);
  });

  it('understands dotted keys and drops those it does not know', async () => {
    bus.addObserver('NEST.START_NESTING', null, hear('started'));
    // An unknown dotted key is registered under its raw text, but sending resolves it to no name,
    // so this observer is out of reach.
    bus.addObserver('NEST.NO_SUCH_EVENT', null, hear('never'));
    bus.notification('StartNesting');
    bus.notification('NEST.NO_SUCH_EVENT');
    bus.notification('constructor.name');
    expect(await bus.request('NEST.NO_SUCH_EVENT')).toBeNull();
    expect(await bus.requestAll('')).toEqual([]);
    await settled();
    expect(heard.filter((line) => !line.startsWith('[Mediator] Event path not found: '))).toEqual(['started']);
    expect(heard).toHaveLength(5);
  });

  it('finds the handlers that a class declares itself', async () => {
    class Base {
      respondToInherited() {
        heard.push('inherited');
      }
    }
    class Screen extends Base {
      name = 'screen';
      /**
       * A field sits on the instance and `respondToInherited` on the parent's prototype;
       * registration looks only at the class's own prototype.
       */
      respondToField = hear('field');
      respondToNews(data: string) {
        heard.push(`${this.name} ${data}`);
      }
    }
    const table = { screen: new Screen() };
    bus.setMediators(table);
    // The second pass meets the same observer and method, so one entry remains and `News` is heard
    // once.
    bus.setMediators(table);
    for (const event of ['News', 'Inherited', 'Field']) bus.notification(event, 'today');
    await settled();
    expect(heard).toEqual(['screen today']);
  });
});
