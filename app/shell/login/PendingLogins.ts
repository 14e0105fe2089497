import { randomBytes } from 'node:crypto';

/** A login that takes longer than this has to be started again. */
export const LOGIN_LIFETIME_MS = 300_000;

export type Redemption = 'accepted' | 'unknown_state' | 'expired';

/** The state values of logins that were started here and are not completed yet. Each one counts once. */
export class PendingLogins {
  readonly #startedAt = new Map<string, number>();

  begin(): string {
    const state = randomBytes(32).toString('hex');
    this.#startedAt.set(state, performance.now());
    return state;
  }

  redeem(state: string): Redemption {
    const startedAt = this.#startedAt.get(state);
    if (startedAt === undefined) return 'unknown_state';
    this.#startedAt.delete(state);
    return isOver(startedAt) ? 'expired' : 'accepted';
  }

  forget(state: string): void {
    this.#startedAt.delete(state);
  }

  prune(): void {
    for (const [state, startedAt] of this.#startedAt) if (isOver(startedAt)) this.#startedAt.delete(state);
  }
}

function isOver(startedAt: number): boolean {
  return performance.now() - startedAt > LOGIN_LIFETIME_MS;
}
