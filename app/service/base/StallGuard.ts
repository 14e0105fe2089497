/** Gives a connection up on which nothing arrives any more: `restart` it with each piece, and `end` it. */
export class StallGuard {
  readonly #abort = new AbortController();
  #timer: NodeJS.Timeout;

  constructor(private readonly limitMs: number) {
    this.#timer = this.#start();
  }

  get signal(): AbortSignal {
    return this.#abort.signal;
  }

  restart(): void {
    clearTimeout(this.#timer);
    this.#timer = this.#start();
  }

  end(): void {
    clearTimeout(this.#timer);
  }

  #start(): NodeJS.Timeout {
    const tooLate = () => this.#abort.abort(new Error(`Nothing arrived for ${this.limitMs / 1000} seconds`));
    return setTimeout(tooLate, this.limitMs).unref();
  }
}
