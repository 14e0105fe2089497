import type { Protocol } from 'devtools-protocol';
import { answerWithin } from '../../../shared/timeLimit.ts';
import type { Rectangle, Unsubscribe } from '../../index.ts';
import { Listeners } from '../../Listeners.ts';
import { type Target, TargetGone } from '../protocol/Connection.ts';

/** What the shell page tells. */
type ShellMessage = ({ kind: 'state' } & ShellState) | { kind: 'newWindow'; id: number; address: string };

export interface ShellState {
  readonly width: number;
  readonly height: number;
}

/** In milliseconds. A page that shows a box of its own answers only when that has closed. */
const FOCUS_LIMIT = 500;

let lastFrameId = 0;

/** A window of the browser with the shell page in it, ready to take frames. */
export class ShellWindow {
  state: ShellState = { width: 0, height: 0 };
  /** Its page has crashed, and all frames have gone with it. */
  hasCrashed = false;
  readonly #frames = new Map<number, ShellFrame>();
  readonly #resized = new Listeners<[]>();
  readonly #stateChanged = new Listeners<[]>();

  constructor(
    readonly target: Target,
    private readonly newFrame: (add: () => Promise<unknown>) => Promise<Target>,
  ) {}

  async start(): Promise<void> {
    const { target } = this;
    const loaded = new Promise<unknown>((resolve, reject) => {
      target.on('Page.lifecycleEvent', ({ name }) => {
        if (name === 'load') this.call('state').then(resolve, reject);
      });
      target.onGone(() => reject(new TargetGone('The window closed while it opened')));
    });
    target.on('Runtime.bindingCalled', ({ payload }) => this.#hear(JSON.parse(payload) as ShellMessage));
    target.on('Inspector.targetCrashed', () => {
      this.hasCrashed = true;
      target.send('Page.close').catch(() => undefined); // What is left of it is of no use.
    });
    await Promise.all([
      target.send('Runtime.enable'),
      target.send('Runtime.addBinding', { name: 'toHost' }),
      target.send('Page.enable'),
      target.send('Page.setLifecycleEventsEnabled', { enabled: true }),
    ]);
    this.state = (await loaded) as ShellState;
  }

  /** A frame of its own process and cookie store, hidden until it is placed, with nothing loaded yet. */
  async addFrame(partition: string): Promise<ShellFrame> {
    const id = ++lastFrameId;
    const target = await this.newFrame(() => this.call('add', id, partition));
    const frame = new ShellFrame(this, id, target);
    this.#frames.set(id, frame);
    target.onGone(() => this.#frames.delete(id));
    return frame;
  }

  onResized(listener: () => void): Unsubscribe {
    return this.#resized.add(listener);
  }

  /** Its size or its place. */
  onStateChanged(listener: () => void): Unsubscribe {
    return this.#stateChanged.add(listener);
  }

  /** The user works in it. Each page knows that of itself alone. */
  async isFocused(): Promise<boolean> {
    const pages = [this.target, ...[...this.#frames.values()].map(({ target }) => target)];
    const answers = pages.map(async (page) => {
      const asked = page.send('Runtime.evaluate', { expression: 'document.hasFocus()' });
      return (await answerWithin(FOCUS_LIMIT, asked)).result.value === true;
    });
    return (await Promise.allSettled(answers)).some((answer) => answer.status === 'fulfilled' && answer.value);
  }

  async bounds(): Promise<Protocol.Browser.Bounds> {
    return (await this.target.send('Browser.getWindowForTarget', {})).bounds;
  }

  /** Place and size of the whole window, its frame included. */
  async setBounds(bounds: Protocol.Browser.Bounds): Promise<void> {
    const { windowId } = await this.target.send('Browser.getWindowForTarget', {});
    await this.target.send('Browser.setWindowBounds', { windowId, bounds });
  }

  onClosed(listener: () => void): Unsubscribe {
    return this.target.onGone(listener);
  }

  async call(method: string, ...args: unknown[]): Promise<unknown> {
    const { result, exceptionDetails } = await this.target.send('Runtime.evaluate', {
      expression: `shell.${method}(...${JSON.stringify(args)})`,
      returnByValue: true,
      awaitPromise: true,
    });
    if (exceptionDetails) throw new Error(`The shell page failed: ${exceptionDetails.exception?.description}`);
    return result.value;
  }

  #hear(message: ShellMessage): void {
    if (message.kind === 'state') {
      const { width, height } = this.state;
      this.state = message;
      if (width !== message.width || height !== message.height) this.#resized.emit();
      this.#stateChanged.emit();
    } else {
      this.#frames.get(message.id)?.newWindow.emit(message.address);
    }
  }
}

/** One controlled frame of a shell window. */
export class ShellFrame {
  /** The page wants to open a window; it never opens by itself. */
  readonly newWindow = new Listeners<[address: string]>();

  constructor(
    readonly window: ShellWindow,
    private readonly id: number,
    readonly target: Target,
  ) {}

  /** Without bounds the frame fills the window. */
  place(bounds: Rectangle | null): Promise<unknown> {
    return this.window.call('place', this.id, bounds);
  }

  show(visible: boolean): Promise<unknown> {
    return this.window.call('show', this.id, visible);
  }

  /** The browser would take a reload of the frame's target for one of the whole window. */
  reload(): Promise<unknown> {
    return this.window.call('reload', this.id);
  }

  async remove(): Promise<void> {
    await this.window.call('remove', this.id);
  }
}
