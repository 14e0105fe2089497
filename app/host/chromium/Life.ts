import type { DesktopParts } from '../desktop/index.ts';
import type { ApplicationLife, Unsubscribe } from '../index.ts';
import { Listeners } from './Listeners.ts';

/** From the start of the application to its end. */
export class Life implements ApplicationLife {
  readonly allWindowsClosed = new Listeners<[]>();
  readonly mainWindowLost = new Listeners<[]>();
  readonly #beforeQuit = new Listeners<[quit: { hold(): void }]>();

  constructor(
    private readonly desktop: DesktopParts['life'],
    /** Ends everything that the host runs; it has no time to wait for anything. */
    private readonly endAll: () => void,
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
    return this.allWindowsClosed.add(listener);
  }

  onMainWindowLost(listener: () => void): Unsubscribe {
    return this.mainWindowLost.add(listener);
  }

  quit(): void {
    let held = false;
    this.#beforeQuit.emit({ hold: () => (held = true) });
    if (!held) this.exit(0);
  }

  exit(code: number): never {
    this.endAll();
    process.exit(code);
  }
}
