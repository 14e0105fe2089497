import { randomBytes } from 'node:crypto';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Protocol } from 'devtools-protocol';
import { SerialQueue } from '../../../shared/serial.ts';
import type { Connection, Target } from '../protocol/Connection.ts';
import { SHELL_HOST } from './ShellServer.ts';
import { ShellWindow } from './ShellWindow.ts';

/** Opens shell windows, and finds the frames that they make among all that the browser reports. */
export class Shell {
  readonly #launches = new SerialQueue();
  readonly #frames = new SerialQueue();
  #expectWindow?: (target: Target) => void;
  #expectFrame?: (target: Target) => void;

  constructor(
    private readonly connection: Connection,
    private readonly manifestId: string,
  ) {}

  async start(): Promise<void> {
    this.connection.browser.on('Target.attachedToTarget', (event) => this.#attached(event));
    this.connection.browser.on('Target.detachedFromTarget', ({ sessionId }) => this.connection.detached(sessionId));
    await this.connection.browser.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
    });
  }

  /** One after another, because the browser does not say which launch a window belongs to. */
  openWindow(): Promise<ShellWindow> {
    return this.#launches.run(async () => {
      const target = new Promise<Target>((resolve) => (this.#expectWindow = resolve));
      await this.#launch();
      const window = new ShellWindow(await target, (make) => this.#newFrame(make));
      await window.start();
      return window;
    });
  }

  async #launch(): Promise<void> {
    const { browser } = this.connection;
    const { manifestId } = this;
    try {
      await browser.send('PWA.launch', { manifestId });
    } catch {
      // Not installed yet: the first start with this profile.
      await browser.send('PWA.install', { manifestId, installUrlOrBundleUrl: `http://${SHELL_HOST}` });
      await browser.send('PWA.launch', { manifestId });
    }
  }

  #newFrame(make: () => Promise<unknown>): Promise<Target> {
    return this.#frames.run(async () => {
      const target = new Promise<Target>((resolve) => (this.#expectFrame = resolve));
      await make();
      return target;
    });
  }

  #attached({ sessionId, targetInfo }: Protocol.Target.AttachedToTargetEvent): void {
    const target = this.connection.attached(sessionId, targetInfo.targetId);
    if (targetInfo.type === 'page' && this.#expectWindow) {
      this.#expectWindow(target);
      this.#expectWindow = undefined;
    } else if (targetInfo.type === 'other' && this.#expectFrame) {
      this.#expectFrame(target);
      this.#expectFrame = undefined;
    } else {
      // Whatever else the browser runs goes its way; it may be gone before it hears this.
      target.send('Runtime.runIfWaitingForDebugger').catch(() => undefined);
    }
  }
}

/** The identity of the shell application in this profile. Cookies hang on it, so it is made once and kept. */
export async function shellManifestId(profileDir: string): Promise<string> {
  const file = join(profileDir, 'shell-id');
  try {
    return `isolated-app://${await readFile(file, 'utf8')}/`;
  } catch {
    await mkdir(profileDir, { recursive: true });
    // 32 random bytes and the ending that marks an identity without a signing key.
    const id = base32(Buffer.concat([randomBytes(32), Buffer.from([0, 0, 2])]));
    await writeFile(file, id);
    return `isolated-app://${id}/`;
  }
}

function base32(bytes: Buffer): string {
  const digits = 'abcdefghijklmnopqrstuvwxyz234567';
  const bits = [...bytes].map((byte) => byte.toString(2).padStart(8, '0')).join('');
  return bits.replace(/.{5}/g, (five) => digits[Number.parseInt(five, 2)]!);
}
