import { messageOf } from '../../shared/errors.ts';
import type { ServiceConsole } from '../base/Service.ts';

/** After the computer wakes up or the line comes back, several things tell of it within moments. */
const SETTLE_MS = 2000;
/** A run for this reason speaks up only when it found something. */
const QUIET = 'periodic';

/** Fetches what was missed while the computer slept or the line was down: one run at a time, and one for many calls. */
export class Recovery {
  #reason = '?';
  #timer: NodeJS.Timeout | undefined;
  #isRunning = false;
  #isPending = false;

  constructor(
    /** For the log: what is fetched. */
    private readonly name: string,
    /** Answers how many there were. */
    private readonly fetchMissed: () => Promise<number>,
    private readonly logger: ServiceConsole,
  ) {}

  trigger(reason: string): void {
    this.#reason = reason;
    clearTimeout(this.#timer);
    if (this.#isRunning) this.#isPending = true;
    else this.#timer = setTimeout(() => void this.run(reason), SETTLE_MS).unref();
  }

  async run(reason: string): Promise<void> {
    if (this.#isRunning) {
      this.#isPending = true;
      return;
    }
    this.#isRunning = true;
    const isQuiet = reason === QUIET;
    if (!isQuiet) this.logger.log(`[R2Service] ${this.name} 복구 시작:`, { reason });
    try {
      const files = await this.fetchMissed();
      if (!isQuiet || files > 0) this.logger.log(`[R2Service] ${this.name} 복구 끝:`, { reason, files });
    } catch (error) {
      this.logger.error(`[R2Service] ${this.name} 복구 실패:`, messageOf(error));
    }
    this.#isRunning = false;
    if (!this.#isPending) return;
    this.#isPending = false;
    this.trigger(`${this.#reason}+pending`);
  }

  stop(): void {
    clearTimeout(this.#timer);
    this.#isPending = false;
  }
}
