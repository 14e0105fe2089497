import { setTimeout as pause } from 'node:timers/promises';
import { answerWithin } from '../../shared/timeLimit.ts';
import type { DesktopParts } from '../desktop/index.ts';
import type { ApplicationLife, Unsubscribe } from '../index.ts';
import { Listeners } from '../Listeners.ts';

/** Longer than a browser gets that does not end by itself. */
const END_LIMIT_MS = 4000;

/** For what is still being written. */
const FILES_LIMIT_MS = 2000;

/** From the start of the application to its end. */
export class Life implements ApplicationLife {
  readonly #allWindowsClosed = new Listeners<[]>();
  readonly #mainWindowLost = new Listeners<[]>();
  readonly #beforeQuit = new Listeners<[quit: { hold(): void }]>();
  #isQuitting = false;
  #ended: Promise<unknown> | undefined;

  constructor(
    private readonly desktop: DesktopParts['life'],
    /** Ends everything that the host runs. */
    private readonly endAll: () => Promise<unknown>,
  ) {}

  takeSingleInstanceLock(): Promise<boolean> {
    return this.desktop.takeSingleInstanceLock();
  }

  onSecondStart(listener: () => void): Unsubscribe {
    return this.desktop.onSecondStart(listener);
  }

  onResume(listener: () => void): Unsubscribe {
    return this.desktop.onResume(listener);
  }

  onBeforeQuit(listener: (quit: { hold(): void }) => void): Unsubscribe {
    return this.#beforeQuit.add(listener);
  }

  onAllWindowsClosed(listener: () => void): Unsubscribe {
    return this.#allWindowsClosed.add(listener);
  }

  onMainWindowLost(listener: () => void): Unsubscribe {
    return this.#mainWindowLost.add(listener);
  }

  /** The last window has closed, or a crash has taken the main one. While the application quits, all of them go. */
  windowsGone(how: 'closed' | 'lost'): void {
    if (!this.#isQuitting) (how === 'lost' ? this.#mainWindowLost : this.#allWindowsClosed).emit();
  }

  quit(): void {
    this.#isQuitting = true;
    this.desktop.quitting();
    let held = false;
    this.#beforeQuit.emit({ hold: () => (held = true) });
    if (!held) void this.exit(0);
  }

  async exit(code: number): Promise<never> {
    this.#isQuitting = true;
    this.desktop.quitting();
    this.#ended ??= answerWithin(END_LIMIT_MS, this.endAll());
    await this.#ended.catch(() => undefined); // There is nothing left to do about it.
    if (!(await areFilesDone())) process.kill(process.pid, 'SIGKILL');
    process.exit(code);
  }
}

/** Node.js ends only after each file operation that it has begun. On a share that doesn't answer, one has no end. */
async function areFilesDone(): Promise<boolean> {
  for (let waited = 0; waited < FILES_LIMIT_MS; waited += 50) {
    if (!process.getActiveResourcesInfo().some((name) => name.startsWith('FSReq'))) return true;
    await pause(50);
  }
  return false;
}
