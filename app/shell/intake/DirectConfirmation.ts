import { randomBytes } from 'node:crypto';

const LIFETIME_MS = 600_000;

type Paths = readonly (string | null)[];

/** The one large batch that waits for the user's word. A newer one takes its place. */
export class DirectConfirmation {
  #held: { token: string; paths: Paths; since: number } | null = null;

  /** Answers the token that takes the batch out again. */
  hold(paths: Paths): string {
    const token = randomBytes(16).toString('hex');
    this.#held = { token, paths, since: performance.now() };
    return token;
  }

  /** The paths, once; null for a wrong or used token and for a batch that waited too long. */
  take(token: unknown): Paths | null {
    if (this.#held && performance.now() - this.#held.since > LIFETIME_MS) this.#held = null;
    if (!this.#held || this.#held.token !== token) return null;
    const { paths } = this.#held;
    this.#held = null;
    return paths;
  }
}
