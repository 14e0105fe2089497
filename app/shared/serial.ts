/** Runs tasks one after another in the order they were handed in; a failed task does not stop the next. */
export class SerialQueue {
  #last: Promise<unknown> = Promise.resolve();

  run<T>(task: () => T | Promise<T>): Promise<T> {
    const result = this.#last.then(task);
    this.#last = result.catch(() => undefined);
    return result;
  }
}

/** One queue for each key: tasks of the same key run one after another, those of others beside them. */
export class KeyedQueue {
  readonly #last = new Map<string, Promise<unknown>>();

  run<T>(key: string, task: () => T | Promise<T>): Promise<T> {
    const result = (this.#last.get(key) ?? Promise.resolve()).then(task);
    const settled: Promise<void> = result.then(
      () => this.#forget(key, settled),
      () => this.#forget(key, settled),
    );
    this.#last.set(key, settled);
    return result;
  }

  isBusy(key: string): boolean {
    return this.#last.has(key);
  }

  /** Waits until every task that was handed in so far has ended. */
  async settled(): Promise<void> {
    await Promise.all(this.#last.values());
  }

  #forget(key: string, task: Promise<unknown>): void {
    if (this.#last.get(key) === task) this.#last.delete(key);
  }
}
