import type { Unsubscribe } from './index.ts';

/** Everyone who wants to know of one happening. */
export class Listeners<A extends unknown[] = []> {
  readonly #all = new Set<(...args: A) => void>();

  get count(): number {
    return this.#all.size;
  }

  /** Can be handed on as it is, for others to listen. */
  readonly add = (listener: (...args: A) => void): Unsubscribe => {
    // Its own entry for each call, so that listening twice means being told twice.
    const own = (...args: A) => listener(...args);
    this.#all.add(own);
    return () => void this.#all.delete(own);
  };

  emit(...args: A): void {
    for (const listener of [...this.#all]) listener(...args);
  }
}
