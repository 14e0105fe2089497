import { randomBytes } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { Protocol } from 'devtools-protocol';
import { readText, replaceFile } from '../../../node/files.ts';
import { SerialQueue } from '../../../shared/serial.ts';
import { answerWithin } from '../../../shared/timeLimit.ts';
import type { Unsubscribe } from '../../index.ts';
import { type Connection, type Target, TargetGone } from '../protocol/Connection.ts';
import { SHELL_HOST, type ShellServer } from './ShellServer.ts';
import { ShellWindow } from './ShellWindow.ts';

/** The first window of all takes some seconds on a busy machine. When it can't be made, the browser may never say so. */
const WINDOW_LIMIT_MS = 60_000;

/**
 * Opens shell windows, and finds them and their frames among all that the browser reports. We attach to each by
 * itself: attached automatically, a page that opens a window with an opener would hang.
 */
export class Shell {
  readonly #windows: Newcomers;
  readonly #frames: Newcomers;

  constructor(
    readonly connection: Connection,
    private readonly server: ShellServer,
    private readonly manifestId: string,
    private readonly onInstalled: () => Promise<void>,
  ) {
    this.#windows = new Newcomers(connection, ({ type }) => type === 'page');
    // A window that a page wants to open looks the same, but has an opener.
    this.#frames = new Newcomers(connection, ({ type, openerId }) => type === 'other' && !openerId);
  }

  async start(): Promise<void> {
    const { browser } = this.connection;
    await browser.send('Target.setDiscoverTargets', { discover: true });
    // Several screens are told only to who may manage windows on them. Without it the main screen has to do.
    const permission = { permission: { name: 'window-management' }, setting: 'granted' } as const;
    await browser.send('Browser.setPermission', { ...permission, origin: this.manifestId }).catch(() => undefined);
  }

  async openWindow(): Promise<ShellWindow> {
    this.server.openingWindows += 1;
    try {
      const target = await answerWithin(
        WINDOW_LIMIT_MS,
        this.#windows.next(() => this.#launch()),
      );
      const window = new ShellWindow(target, (add) => this.#frames.next(add));
      await window.start();
      return window;
    } finally {
      this.server.openingWindows -= 1;
    }
  }

  async #launch(): Promise<void> {
    const { browser } = this.connection;
    const { manifestId } = this;
    try {
      await this.onInstalled();
      await browser.send('PWA.launch', { manifestId });
    } catch {
      // Not installed yet: the first start with this profile.
      await browser.send('PWA.install', { manifestId, installUrlOrBundleUrl: `http://${SHELL_HOST}` });
      await this.onInstalled();
      await browser.send('PWA.launch', { manifestId });
    }
  }
}

/** Makes targets of one kind one after another, because the browser does not say which call one comes from. */
class Newcomers {
  readonly #calls = new SerialQueue();
  #expected: ((id: string) => void) | undefined;

  constructor(
    private readonly connection: Connection,
    isOurs: (target: Protocol.Target.TargetInfo) => boolean,
  ) {
    connection.browser.on('Target.targetCreated', ({ targetInfo }) => {
      if (this.#expected && isOurs(targetInfo)) this.#expected(targetInfo.targetId);
    });
  }

  next(make: () => Promise<unknown>): Promise<Target> {
    return this.#calls.run(async () => {
      const { browser } = this.connection;
      let ended: Unsubscribe = () => undefined;
      const created = new Promise<string>((resolve, reject) => {
        this.#expected = resolve;
        ended = browser.onGone(() => reject(new TargetGone('The browser has ended')));
      });
      try {
        const [target] = await Promise.all([created.then((id) => this.connection.attach(id)), make()]);
        return target;
      } finally {
        this.#expected = undefined;
        ended();
      }
    });
  }
}

/** The identity of the shell application in this profile. Cookies hang on it, so it is made once and kept. */
export async function shellManifestId(profileDir: string): Promise<string> {
  const file = join(profileDir, 'shell-id');
  const kept = await readText(file);
  if (kept) return `isolated-app://${kept}/`;
  await mkdir(profileDir, { recursive: true });
  // 32 random bytes and the ending that marks an identity without a signing key.
  const id = base32(Buffer.concat([randomBytes(32), Buffer.from([0, 0, 2])]));
  await replaceFile(file, id);
  return `isolated-app://${id}/`;
}

function base32(bytes: Buffer): string {
  const digits = 'abcdefghijklmnopqrstuvwxyz234567';
  const bits = [...bytes].map((byte) => byte.toString(2).padStart(8, '0')).join('');
  return bits.replace(/.{5}/g, (five) => digits[Number.parseInt(five, 2)]!);
}
