/** Lets a number of tasks run at once; the others wait in the order in which they came. */
export class Semaphore {
  readonly #limit: number;
  readonly #waiting: (() => void)[] = [];
  #active = 0;

  constructor(limit: number) {
    this.#limit = Math.max(1, limit);
  }

  async run<T>(task: () => T | Promise<T>): Promise<T> {
    if (this.#active < this.#limit) this.#active += 1;
    else await new Promise<void>((proceed) => this.#waiting.push(proceed));
    try {
      return await task();
    } finally {
      const next = this.#waiting.shift();
      if (next)
        next(); // The slot passes to it: nobody who comes now can get in before.
      else this.#active -= 1;
    }
  }
}
