import { type ChildProcess, spawn } from 'node:child_process';
import { closeSync, openSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { isInstalled } from '../../desktop/Programs.ts';
import { Connection } from '../protocol/Connection.ts';

export interface BrowserOptions {
  readonly program: string;
  readonly profileDir: string;
  readonly environment: NodeJS.ProcessEnv;
  readonly headless: boolean;
  /** Port of the loopback server behind the shell application. */
  readonly shellPort: number;
  readonly shellHost: string;
  /** Opens the browser to outside tools on this machine; for development runs only. */
  readonly debuggingPort?: number;
  readonly extraArguments?: readonly string[];
  log(message: string): void;
}

/** The browser as a child process: it ends with this process, whatever ends it, because it lives on our pipe. */
export class BrowserProcess {
  readonly connection: Connection;
  /** Resolves when the browser has ended, with what is known of the reason. */
  readonly ended: Promise<string>;
  /** It has ended, and nobody asked it to. */
  hasFailed = false;
  readonly #child: ChildProcess;
  #isAskedToClose = false;

  constructor(options: BrowserOptions) {
    const lastWords = join(options.profileDir, 'browser-errors.log');
    const errors = openSync(lastWords, 'w');
    const [program = '', ...args] = endingWithUs([options.program, ...browserArguments(options)]);
    this.#child = spawn(program, args, {
      stdio: ['ignore', 'ignore', errors, 'pipe', 'pipe'],
      // Edge starts itself anew without a compatibility mode that Windows has put us in, and our pipe would be lost.
      env: { ...options.environment, __COMPAT_LAYER: undefined },
      // In a group of its own: Ctrl+C in a terminal would else end it before it is asked for its last cookies.
      detached: process.platform !== 'win32',
    });
    closeSync(errors);
    this.ended = new Promise((resolve) => {
      this.#child.once('exit', (code, signal) =>
        resolve(`${signal ?? `exit code ${code}`} ${readFileSync(lastWords, 'utf8').slice(-1000)}`.trim()),
      );
      this.#child.once('error', (error) => resolve(error.message));
    });
    this.connection = new Connection(this.#child.stdio[3] as Writable, this.#child.stdio[4] as Readable);
    this.connection.browser.onGone(() => (this.hasFailed = !this.#isAskedToClose));
    this.ended.then((reason) => {
      this.connection.close();
      if (this.hasFailed) options.log(`The browser has ended by itself: ${reason}`);
    });
  }

  get pid(): number | undefined {
    return this.#child.pid;
  }

  /** Some start themselves anew and end: after an update on Windows, for one. The new one lacks our pipe. */
  get hasStartedAnew(): boolean {
    return this.hasFailed && this.#child.exitCode === 0;
  }

  /** The browser writes what it keeps (cookies, storage) and ends; after the limit it is killed. */
  async close(limitMs = 3000): Promise<void> {
    this.#isAskedToClose = true;
    // It fails only when the browser has ended already, which is what was wanted.
    this.connection.browser.send('Browser.close').catch(() => undefined);
    const kill = setTimeout(() => this.#child.kill('SIGKILL'), limitMs);
    await this.ended;
    clearTimeout(kill);
  }
}

/** A browser that is only starting misses the end of our pipe and would stay for ever: Linux can tell it of our end. */
function endingWithUs(command: readonly string[]): readonly string[] {
  const canTell = process.platform === 'linux' && isInstalled('setpriv');
  return canTell ? ['setpriv', '--pdeathsig', 'TERM', ...command] : command;
}

function browserArguments(options: BrowserOptions): string[] {
  return [
    ...(options.headless ? ['--headless=new'] : []),
    // Chromium refuses to run its sandbox as root.
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ...(options.debuggingPort ? [`--remote-debugging-port=${options.debuggingPort}`] : []),
    '--remote-debugging-pipe=cbor',
    `--user-data-dir=${options.profileDir}`,
    `--host-resolver-rules=MAP ${options.shellHost} 127.0.0.1:${options.shellPort}`,
    '--enable-features=IsolatedWebApps,IsolatedWebAppDevMode,ControlledFrame',
    // A renderer in reserve would be of no use: each of our pages has a store, and so a process, of its own.
    '--disable-features=Translate,MediaRouter,SpareRendererForSitePerProcess',
    // Extensions installed for everybody on this computer have no business in the application's window.
    '--disable-extensions',
    // The browser's own menus and boxes match the application's dark window.
    '--force-dark-mode',
    '--no-startup-window',
    // Where the application runs as an administrator, Windows browsers would start themselves anew as a plain user, and
    // our pipe would be lost.
    '--do-not-de-elevate',
    '--edge-skip-compat-layer-relaunch',
    '--no-first-run',
    '--no-default-browser-check',
    '--no-pings',
    '--noerrdialogs',
    // Only what ends the browser.
    '--log-level=3',
    '--hide-crash-restore-bubble',
    '--disable-background-networking',
    '--disable-breakpad',
    '--disable-component-update',
    '--disable-default-apps',
    '--disable-domain-reliability',
    '--disable-sync',
    ...(options.extraArguments ?? []),
  ];
}
