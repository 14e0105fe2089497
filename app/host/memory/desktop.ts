/*
 * Stands in for the services around the windows: the life of the application, dialogs, the
 * desktop, stored credentials and protected data. The classes don't depend on each other and
 * follow one pattern: a test sets a field to choose the answer, the application calls the method,
 * and the test reads what was recorded. `MemoryLife` also works the other way, since a test fires
 * its public events to play the system.
 */
import type { ApplicationLife, CredentialStore, Desktop, Dialogs, UserDataProtection } from '../index.ts';
import { Listeners } from '../Listeners.ts';

export class MemoryLife implements ApplicationLife {
  readonly secondStart = new Listeners();
  readonly allWindowsClosed = new Listeners();
  readonly mainWindowLost = new Listeners();
  readonly resumed = new Listeners();
  readonly #beforeQuit = new Listeners<[{ hold(): void }]>();

  /** What `takeSingleInstanceLock` answers. */
  firstInstance = true;
  /** Set by `exit`. Unlike a real host this one lets the caller run on. */
  exitCode: number | null = null;

  readonly onSecondStart = this.secondStart.add;
  readonly onAllWindowsClosed = this.allWindowsClosed.add;
  readonly onMainWindowLost = this.mainWindowLost.add;
  readonly onResume = this.resumed.add;
  readonly onBeforeQuit = this.#beforeQuit.add;

  async takeSingleInstanceLock(): Promise<boolean> {
    return this.firstInstance;
  }

  quit(): void {
    let held = false;
    // Listeners have to call `hold` while the event is being emitted, because the flag is read
    // right after. One hold is enough to stop the exit, and a hold that comes after an await is
    // too late.
    this.#beforeQuit.emit({ hold: () => (held = true) });
    if (!held) void this.exit(0);
  }

  async exit(code: number): Promise<never> {
    // The first code wins: after `exit(1)`, a later `quit` calls `exit(0)` but `exitCode` stays 1.
    // A first code of 0 is kept too, as `??=` replaces only null or undefined.
    this.exitCode ??= code;
    return undefined as never;
  }
}

export class MemoryDialogs implements Dialogs {
  /** What the user chooses next; cancelled when nothing is set. */
  files: string[] = [];
  folder: string | null = null;
  savePath: string | null = null;
  /** The options of every dialog shown. */
  readonly shown: unknown[] = [];
  readonly failures: string[] = [];

  async openFiles(options: Parameters<Dialogs['openFiles']>[0]): Promise<string[]> {
    // The options are recorded before the answer is given, so a cancelled dialog shows up in
    // `shown` as well.
    this.shown.push(options);
    return this.files;
  }

  async openFolder(options: Parameters<Dialogs['openFolder']>[0]): Promise<string | null> {
    this.shown.push(options);
    return this.folder;
  }

  async saveFile(options: Parameters<Dialogs['saveFile']>[0]): Promise<string | null> {
    this.shown.push(options);
    return this.savePath;
  }

  async tellFailure(message: string): Promise<void> {
    this.failures.push(message);
  }
}

export class MemoryDesktop implements Desktop {
  homeDir = '/home/user';
  downloadsDir = '/home/user/Downloads';
  documentsDir = '/home/user/Documents';
  locale = 'en-US';
  noticesSupported = true;
  /** What `openPath` answers: the empty text, or the reason of a failure. */
  openPathError = '';

  readonly openedPaths: string[] = [];
  readonly shownInFolder: string[] = [];
  readonly openedAddresses: string[] = [];
  readonly notices: { title: string; body: string; onClick?: () => void }[] = [];

  async openPath(path: string): Promise<string> {
    // Only a successful opening is recorded. While `openPathError` holds a reason, the caller gets
    // that reason and `openedPaths` stays as it was.
    if (!this.openPathError) this.openedPaths.push(path);
    return this.openPathError;
  }

  async showInFolder(path: string): Promise<void> {
    this.shownInFolder.push(path);
  }

  async openAddress(address: string): Promise<void> {
    this.openedAddresses.push(address);
  }

  notify(notice: { title: string; body: string; onClick?: () => void }): void {
    this.notices.push(notice);
  }
}

export class MemoryCredentials implements CredentialStore {
  readonly secrets = new Map<string, string>();

  async read(service: string, account: string): Promise<string | null> {
    // Read and write must build the key in the same way. An account without an entry gives null,
    // not undefined.
    return this.secrets.get(`${service}/${account}`) ?? null;
  }

  async write(service: string, account: string, secret: string): Promise<void> {
    this.secrets.set(`${service}/${account}`, secret);
  }
}

/** Makes the text unreadable and can undo it; that is all a test can see of the real protection. */
export class MemoryProtection implements UserDataProtection {
  isAvailable = true;

  async available(): Promise<boolean> {
    return this.isAvailable;
  }

  async protect(text: string): Promise<Buffer> {
    if (!this.isAvailable) throw new Error('No protection of user data');
    // Flips every bit of the UTF-8 bytes and puts the seal in front. The text `A` is byte 0x41,
    // which turns into 0xbe, so the result is the three seal bytes and then 0xbe.
    return Buffer.concat([SEAL, Buffer.from(text).map((byte) => byte ^ 0xff)]);
  }

  async unprotect(data: Buffer): Promise<string> {
    // Data shorter than the seal fails this check too, because the cut-out piece cannot equal it.
    // Turning `isAvailable` off makes data that was protected earlier unreadable until it is on
    // again.
    if (!this.isAvailable || !data.subarray(0, SEAL.length).equals(SEAL)) throw new Error('Not protected by this user');
    // The same XOR undoes itself: 0xbe becomes 0x41 again, which is `A`.
    return Buffer.from(data.subarray(SEAL.length).map((byte) => byte ^ 0xff)).toString();
  }
}

const SEAL = Buffer.from([0, 0x5e, 0xa1]);
