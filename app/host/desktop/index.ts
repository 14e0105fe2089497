/*
 * Builds the parts of the host that need no browser and joins them into one object. One Programs
 * and one Facilities are shared, so closing can end the programs that any of these parts started
 * through it. The single-instance lock is taken only on request; afterwards the owner announces
 * the end with quitting and finishes with close, which lets go of the lock last.
 */
import type { ApplicationLife, CredentialStore, Desktop, Dialogs, UserDataProtection } from '../index.ts';
import { createCredentialStore } from './credentials.ts';
import { createDialogs } from './dialogs.ts';
import { Facilities } from './Facilities.ts';
import { Programs } from './Programs.ts';
import { createProtection, keyFromCredentials, keySealedByWindows } from './protection.ts';
import { SingleInstance } from './SingleInstance.ts';
import { onResume } from './sleep.ts';
import { createSystemDesktop } from './systemDesktop.ts';
import { WindowPlaceMemory } from './windowPlace.ts';

export type { WindowPlaceMemory } from './windowPlace.ts';

/** The parts of the host that need no browser. */
export interface DesktopParts {
  readonly life: Pick<ApplicationLife, 'takeSingleInstanceLock' | 'onSecondStart' | 'onResume'> & {
    /** The application is about to end. */
    quitting(): void;
  };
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

export function createDesktop({ userDataDir, log }: DesktopOptions): DesktopParts {
  const programs = new Programs();
  const facilities = new Facilities(log);
  const instance = new SingleInstance(userDataDir, log);
  const windowPlace = new WindowPlaceMemory(userDataDir, log);
  const credentials = createCredentialStore(facilities);
  // Windows keeps the key in a sealed file in the user data folder, so its protection doesn't
  // depend on the credential store. Elsewhere the key is an entry of that store, and without a
  // store there is no protection.
  const keySource =
    process.platform === 'win32'
      ? keySealedByWindows(programs, facilities, userDataDir)
      : keyFromCredentials(credentials);

  return {
    life: {
      takeSingleInstanceLock: () => instance.take(),
      onSecondStart: instance.onSecondStart,
      // Call this before close: a note left from then on stays where it is, so the other start
      // keeps waiting for the lock instead of giving up.
      quitting: () => instance.stopAnswering(),
      onResume: (listener) => onResume(listener),
    },
    dialogs: createDialogs(programs, facilities),
    desktop: createSystemDesktop(programs, log),
    credentials,
    protection: createProtection(keySource),
    windowPlace,
    async close() {
      // A dialog whose program is ended this way has no exit code and counts as cancelled.
      programs.endAll();
      await windowPlace.flush();
      // Last, because a waiting start tries the lock every 50 ms and may use the folder as soon as
      // it is free; the window place must be written by then.
      instance.release();
    },
  };
}
