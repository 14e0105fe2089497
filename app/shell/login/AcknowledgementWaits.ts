import type { LoginAcknowledgement } from '../../service/link/QKIdentityService.ts';

const LIMIT_MS = 8000;

/** Waits for the web service to confirm the start of a login, at most one for each identity. */
export class AcknowledgementWaits {
  readonly #waits = new Map<string, (answer: LoginAcknowledgement | null) => void>();

  /** Answers null when none comes in time, when the wait is cancelled, or when a newer one takes its place. */
  begin(qkId: string): Promise<LoginAcknowledgement | null> {
    this.cancel(qkId);
    return new Promise((resolve) => {
      const timer = setTimeout(() => this.cancel(qkId), LIMIT_MS);
      this.#waits.set(qkId, (answer) => {
        clearTimeout(timer);
        this.#waits.delete(qkId);
        resolve(answer);
      });
    });
  }

  resolve(acknowledgement: LoginAcknowledgement): void {
    if (acknowledgement.qkId) this.#waits.get(acknowledgement.qkId)?.(acknowledgement);
  }

  cancel(qkId: string): void {
    this.#waits.get(qkId)?.(null);
  }
}
