import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { WebSocket } from 'ws';
import { runtime } from './node/runtime.ts';
import { APP_ORIGIN } from './shared/address.ts';
import type { SettingsRecords } from './shared/settingsRecords.ts';

/** The built application as a process of its own, with a user data folder of its own. */
export class TestApplication {
  readonly userDataDir: string;
  protected debuggingPort = 0;
  readonly #started: ChildProcess[] = [];

  constructor(parentFolder = tmpdir()) {
    this.userDataDir = mkdtempSync(join(parentFolder, 'moxtrel-app-'));
  }

  /** What the application finds saved when it starts. */
  saveSettings(records: Partial<SettingsRecords>): void {
    const folder = join(this.userDataDir, 'settings');
    mkdirSync(folder, { recursive: true });
    for (const [key, record] of Object.entries(records)) {
      writeFileSync(join(folder, `${key}.json`), JSON.stringify(record));
    }
  }

  /** An unpackaged run, whose page `run` can reach. */
  async startForTools(): Promise<ChildProcess> {
    this.debuggingPort = await freePort();
    return this.start('--dev');
  }

  start(...options: string[]): ChildProcess {
    const started = this.spawn(options);
    this.#started.push(started);
    return started;
  }

  protected spawn(options: readonly string[]): ChildProcess {
    const entry = join(runtime().appDir, 'main.js');
    return spawn(process.execPath, [entry, `--user-data-dir=${this.userDataDir}`, '--headless', ...options], {
      stdio: 'ignore',
      env: { ...process.env, QK_RUNTIME: '', QK_DEVTOOLS_PORT: String(this.debuggingPort) },
    });
  }

  /** Runs a script in the main window's page, or in the one that it shows of another origin: its plain result. */
  async run(script: string, origin = APP_ORIGIN): Promise<unknown> {
    const { result, exceptionDetails } = await this.#withPage(
      (send) => send('Runtime.evaluate', { expression: script, awaitPromise: true, returnByValue: true }),
      origin,
    );
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  /** Drops files of this computer on an element of the page, as a user does. */
  async drop(files: readonly string[], selector: string): Promise<void> {
    const [x, y] = await this.#middleOf(selector);
    // What lies there may change when files come: a list covers itself with an invitation. The browser lets them fall only
    // once it has heard that this takes them, too, and the page hears of it a little later than we do.
    await this.run(`(() => {
      const files = (window.files = { areWelcome: false, areDropped: false });
      const hear = (event) => {
        const isOnTop = event.target === document.elementFromPoint(${x}, ${y});
        setTimeout(() => (files.areWelcome = isOnTop && event.defaultPrevented));
      };
      addEventListener('dragover', hear, true);
      addEventListener('drop', () => (files.areDropped = true), true);
    })()`);
    await this.#withPage(async (send) => {
      const data = { items: [], files, dragOperationsMask: 1 };
      const drag = (type: string) => send('Input.dispatchDragEvent', { type, x, y, data });
      const knows = async (what: string) => (await send('Runtime.evaluate', { expression: what })).result.value;
      const dragAndDrop = async () => {
        await drag('dragEnter');
        do await drag('dragOver');
        while (!(await knows('files.areWelcome')));
        await drag('drop');
      };
      // Once in thousands of times the browser hears of it too late, and lets none fall: after five seconds, again.
      for (let waits = 0; !(await knows('files.areDropped')); waits += 1) {
        if (waits % 250 === 0) await dragAndDrop();
        else await pause(20);
      }
    });
  }

  /** Clicks with the mouse itself, which also moves the focus and the cursor. */
  async clickWithMouse(selector: string): Promise<void> {
    const [x, y] = await this.#middleOf(selector);
    await this.#withPage(async (send) => {
      for (const type of ['mousePressed', 'mouseReleased'])
        await send('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount: 1 });
    });
  }

  /** Pulls the mouse from one element to just below the middle of another, as far as the page can follow. */
  async drag(from: string, to: string): Promise<void> {
    const [start, [x, y]] = [await this.#middleOf(from), await this.#middleOf(to)];
    const end = [x + 5, y + 5];
    // The browser makes a drag of its own of what can be dragged. It begins and ends when the browser gets to it.
    await this.run(`(() => {
      const pull = (window.pull = { isBegun: false, isDrag: false, isThere: false, isOver: false });
      const types = ['mousedown', 'mousemove', 'dragstart', 'dragover', 'dragend', 'mouseup'];
      const hear = ({ type, clientX, clientY }) => {
        pull.isBegun ||= type === 'mousedown';
        pull.isDrag ||= type === 'dragstart';
        const isMove = type === (pull.isDrag ? 'dragover' : 'mousemove');
        pull.isThere = isMove && Math.hypot(clientX - ${end[0]}, clientY - ${end[1]}) < 2;
        pull.isOver = type === 'dragend' || type === 'mouseup';
        if (pull.isOver) for (const each of types) removeEventListener(each, hear, true);
      };
      for (const type of types) addEventListener(type, hear, true);
    })()`);
    await this.#withPage(async (send) => {
      const mouse = (type: string, part: number, buttons = 1) => {
        const [x, y] = [0, 1].map((axis) => start[axis]! + (end[axis]! - start[axis]!) * part);
        return send('Input.dispatchMouseEvent', { type, x, y, button: 'left', buttons, clickCount: 1 });
      };
      const knows = async (what: 'isBegun' | 'isThere' | 'isOver') =>
        (await send('Runtime.evaluate', { expression: `pull.${what}` })).result.value;
      do await mouse('mousePressed', 0);
      while (!(await knows('isBegun'))); // The last drag may still hold the mouse.
      for (const part of [0.1, 0.4, 0.7, 0.9]) {
        await mouse('mouseMoved', part);
        await pause(30);
      }
      do {
        await mouse('mouseMoved', 1);
        await pause(30);
      } while (!(await knows('isThere')));
      await mouse('mouseReleased', 1, 0);
      while (!(await knows('isOver'))) await pause(20);
    });
  }

  /** Turns the mouse wheel over an element; towards the user is positive. */
  async turnWheel(selector: string, notches: number, { withControl = false } = {}): Promise<void> {
    const [x, y] = await this.#middleOf(selector);
    const turn = {
      type: 'mouseWheel',
      x,
      y,
      deltaX: 0,
      deltaY: 120 * Math.sign(notches),
      modifiers: withControl ? 2 : 0,
    };
    await this.#withPage(async (send) => {
      await send('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y });
      for (let turned = 0; turned < Math.abs(notches); turned += 1) await send('Input.dispatchMouseEvent', turn);
    });
  }

  async #middleOf(selector: string): Promise<[x: number, y: number]> {
    const place = `document.querySelector('${selector}').getBoundingClientRect()`;
    const middle = await this.run(`(({ x, y, width, height }) => [x + width / 2, y + height / 2])(${place})`);
    return middle as [number, number];
  }

  /** Nobody sees a minimised window: its page gets no frames, and its timers run late. */
  async minimize(isMinimized = true): Promise<void> {
    await this.#withPage(async (send) => {
      const { windowId } = (await send('Browser.getWindowForTarget', {})) as unknown as { windowId: number };
      const windowState = isMinimized ? 'minimized' : 'normal';
      await send('Browser.setWindowBounds', { windowId, bounds: { windowState } });
    }, 'isolated-app:');
    while ((await this.run('document.hidden')) !== isMinimized) await pause(20);
  }

  /** Loads the window's page anew; until the new one is there, scripts would still reach the old. */
  async reload(): Promise<void> {
    await this.run('window.isLeaving = true; void setTimeout(() => location.reload())');
    while (await this.run('window.isLeaving').catch(() => true)) await pause(20);
  }

  /** Presses keys one after another: a name such as 'Tab' or 'Shift+Tab', or a sign to type. */
  async press(...keys: string[]): Promise<void> {
    await this.#withPage(async (send) => {
      for (const name of keys) {
        const key = name.replace('Shift+', '');
        const modifiers = key === name ? 0 : 8;
        const text = { Enter: '\r', ' ': ' ' }[key] ?? (key.length === 1 ? key : undefined);
        const code = { Backspace: 8, Tab: 9, Enter: 13, Escape: 27, ' ': 32, ArrowDown: 40 }[key];
        const stroke = { key, code: key, text, modifiers, windowsVirtualKeyCode: code };
        await send('Input.dispatchKeyEvent', { type: 'keyDown', ...stroke });
        await send('Input.dispatchKeyEvent', { type: 'keyUp', ...stroke });
      }
    });
  }

  async #withPage<T>(use: (send: SendToPage) => Promise<T>, origin = APP_ORIGIN): Promise<T> {
    const targets = (await (await fetch(`http://127.0.0.1:${this.debuggingPort}/json`)).json()) as Target[];
    const page = targets.find(({ url }) => url.startsWith(origin));
    if (!page) throw new Error(`The main window shows no page of ${origin} yet`);
    const socket = new WebSocket(page.webSocketDebuggerUrl);
    // A page that is loaded anew may take its line, and the answer, along.
    const gone = once(socket, 'close').then(() => Promise.reject(new Error('The page has gone')));
    gone.catch(() => undefined);
    try {
      await Promise.race([once(socket, 'open'), gone]);
      return await use(async (method, params) => {
        socket.send(JSON.stringify({ id: 1, method, params }));
        const [answer] = await Promise.race([once(socket, 'message'), gone]);
        const { result, error } = JSON.parse(String(answer));
        if (error) throw new Error(error.message);
        return result;
      });
    } finally {
      socket.close();
    }
  }

  log(name = 'main-debug.log'): string {
    try {
      return readFileSync(join(this.userDataDir, name), 'utf8');
    } catch {
      return '';
    }
  }

  /** What still runs of this application: its processes all know the user data folder. */
  processes(): string[] {
    return readdirSync('/proc')
      .filter((pid) => /^\d+$/.test(pid) && Number(pid) !== process.pid)
      .flatMap((pid) => {
        try {
          const read = (file: string) => readFileSync(`/proc/${pid}/${file}`, 'utf8').replaceAll('\0', ' ');
          // Whoever reads the arguments of a process that waits for the kernel waits with it.
          if (/\) D /.test(read('stat'))) return [];
          return `${read('cmdline')} ${read('environ')}`.includes(this.userDataDir) ? read('cmdline') : [];
        } catch {
          return []; // It has ended meanwhile.
        }
      });
  }

  /** Ends what a failed test left running. */
  async remove(): Promise<void> {
    for (const started of this.#started) started.kill('SIGKILL');
    for (let wait = 0; wait < 50 && this.processes().length > 0; wait += 1) await pause(100);
    rmSync(this.userDataDir, { recursive: true, force: true, maxRetries: 5 });
  }
}

type SendToPage = (method: string, params: object) => Promise<Evaluation>;

interface Evaluation {
  readonly result: { readonly value: unknown };
  readonly exceptionDetails?: { readonly text: string; readonly exception?: { readonly description: string } };
}

interface Target {
  readonly url: string;
  readonly webSocketDebuggerUrl: string;
}

/** The exit code of a process, also when it has ended already. */
export async function exitOf(process: ChildProcess): Promise<number | null> {
  while (process.exitCode === null && process.signalCode === null) await pause(20);
  return process.exitCode;
}

export async function freePort(): Promise<number> {
  const server = createServer();
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  await new Promise((resolve) => server.close(resolve));
  return port;
}
