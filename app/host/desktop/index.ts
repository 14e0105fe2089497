import type { ApplicationLife, CredentialStore, Desktop, Dialogs, Rectangle, UserDataProtection } from '../index.ts';

/** The parts of the host that need no browser. */
export interface DesktopParts {
  readonly life: Pick<ApplicationLife, 'takeSingleInstanceLock' | 'onSecondStart' | 'onResume'>;
  readonly dialogs: Dialogs;
  readonly desktop: Desktop;
  readonly credentials: CredentialStore;
  readonly protection: UserDataProtection;
  readonly windowPlace: WindowPlaceMemory;
  /** Closes open dialogs, writes what is still to be written and lets go of the single-instance lock. */
  close(): Promise<void>;
}

export interface DesktopOptions {
  readonly userDataDir: string;
  log(message: string): void;
}

/** Where the main window was and how large. */
export interface WindowPlaceMemory {
  /**
   * The place for a new main window, moved and shrunk so that it lies whole on one of the screens.
   * `screens` are their work areas, the main one first.
   */
  recall(screens: readonly Rectangle[]): Promise<WindowPlace>;
  /** Call it as often as the window moves: the file is written when it has come to rest. */
  remember(place: WindowPlace): void;
}

export interface WindowPlace extends Rectangle {
  /** The rectangle is then the one to go back to. */
  readonly maximized: boolean;
}

export function createDesktop(_options: DesktopOptions): DesktopParts {
  throw new Error('The desktop parts of the host are still being built');
}
