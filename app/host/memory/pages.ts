/*
 * Models pages, the windows and views that hold them, and the channels on which pages talk to the
 * application. A page moves through `load`, which fires its events in a fixed order; `follow` asks
 * the navigation rule first and then takes the same path. Closing a window destroys its page
 * before the window's own listeners hear of it. Messages pass through `MemoryChannels`, with the
 * result of a page's `sender` naming who sent them.
 */
import type {
  HostPage,
  HostSession,
  HostView,
  HostWindow,
  PageOptions,
  Rectangle,
  Sender,
  WindowOpenDecision,
  WindowOptions,
} from '../index.ts';
import { Listeners } from '../Listeners.ts';

/**
 * Shared by all pages made in this module, so ids don't repeat across hosts in one test run. The
 * first page gets 1, and a test should not count on a fixed id.
 */
let lastPageId = 0;

export class MemoryPage implements HostPage {
  readonly id = ++lastPageId;
  destroyed = false;
  url = '';
  /** What the application pushed to this page. */
  readonly sent: { channel: string; payload: unknown }[] = [];
  readonly styles: string[] = [];
  readonly scripts: string[] = [];
  /** What `runScript` answers. */
  scriptResult: unknown;

  readonly #loaded = new Listeners();
  readonly #navigating = new Listeners<[string]>();
  readonly #stoppedLoading = new Listeners();
  readonly #gone = new Listeners();
  /**
   * Until the application sets its rules, a page may follow any link but may not open a window.
   */
  #mayNavigate: (target: string, current: string) => boolean = () => true;
  #decideWindowOpen: (address: string) => WindowOpenDecision = () => ({ action: 'deny' });

  readonly onLoaded = this.#loaded.add;
  readonly onNavigating = this.#navigating.add;
  readonly onStoppedLoading = this.#stoppedLoading.add;
  readonly onDestroyed = this.#gone.add;

  constructor(
    readonly options: PageOptions,
    readonly session: HostSession,
  ) {}

  async load(address: string): Promise<void> {
    // Listeners of this event still see the old address in `url`; those of the two events below
    // see the new one. The navigation rule is not asked here, since this is the application's own
    // loading.
    this.#navigating.emit(address);
    this.url = address;
    this.#loaded.emit();
    this.#stoppedLoading.emit();
  }

  async reload(): Promise<void> {
    // Runs the whole loading again, so the three events fire with an unchanged address.
    await this.load(this.url);
  }

  send(channel: string, payload: unknown): void {
    // A message to a destroyed page is dropped without an error, and `sent` keeps what arrived
    // before.
    if (!this.destroyed) this.sent.push({ channel, payload });
  }

  async openDeveloperTools(): Promise<void> {}

  async insertStyle(css: string): Promise<void> {
    this.styles.push(css);
  }

  async runScript(script: string): Promise<unknown> {
    this.scripts.push(script);
    return this.scriptResult;
  }

  setNavigationRule(rule: (target: string, current: string) => boolean): void {
    this.#mayNavigate = rule;
  }

  setWindowOpenRule(rule: (address: string) => WindowOpenDecision): void {
    this.#decideWindowOpen = rule;
  }

  async destroy(): Promise<void> {
    if (this.destroyed) return;
    // Set before the event, so a listener that calls `destroy` again returns at once and the event
    // does not repeat.
    this.destroyed = true;
    this.#gone.emit();
  }

  /** The page itself follows a link: answers whether the application let it. */
  async follow(address: string): Promise<boolean> {
    if (!this.#mayNavigate(address, this.url)) return false;
    await this.load(address);
    return true;
  }

  /** The page itself opens a window: answers what the application decided. */
  openWindow(address: string): WindowOpenDecision {
    return this.#decideWindowOpen(address);
  }

  /** This page as the sender of a message. */
  sender(origin = URL.canParse(this.url) ? new URL(this.url).origin : 'null', isMainFrame = true): Sender {
    // The default origin is worked out at each call from the current `url`. An https page on port
    // 8443 gives scheme, host and port, without path or query; a `url` that cannot be parsed gives
    // the text `null`. A test can pass another origin or a subframe.
    return { page: this, origin, isMainFrame };
  }
}

export class MemoryWindow implements HostWindow {
  destroyed = false;
  focused = false;
  contentSize = { width: 0, height: 0 };
  title: string;
  fullScreen = false;
  progress: number | 'indeterminate' | null = null;
  progressState: 'normal' | 'error' = 'normal';
  view: HostView | null = null;
  /** How often it was brought to the front. */
  broughtToFront = 0;

  readonly #resized = new Listeners();
  readonly #closed = new Listeners();
  readonly onResize = this.#resized.add;
  readonly onClosed = this.#closed.add;

  constructor(
    readonly page: MemoryPage,
    readonly options: WindowOptions,
  ) {
    this.title = options.title;
    this.contentSize = { width: options.width, height: options.height };
  }

  async isFocused(): Promise<boolean> {
    return this.focused;
  }

  setTitle(title: string): void {
    this.title = title;
  }

  bringToFront(): void {
    this.focused = true;
    this.broughtToFront += 1;
  }

  setFullScreen(on: boolean): void {
    this.fullScreen = on;
  }

  setProgress(progress: number | 'indeterminate' | null, state: 'normal' | 'error' = 'normal'): void {
    this.progress = progress;
    // The state falls back to `normal` when it is left out, so a plain progress update also ends
    // an earlier error state.
    this.progressState = state;
  }

  attachView(view: HostView): void {
    this.view = view;
  }

  detachView(view: HostView): void {
    // Only the view that is attached now can be taken off. If B has replaced A, a late detaching
    // of A leaves B in place.
    if (this.view === view) this.view = null;
  }

  async close(): Promise<void> {
    if (this.destroyed) return;
    // Set before the wait, so a second `close` during it does nothing. When `onClosed` listeners
    // run, both the window and its page are already destroyed.
    this.destroyed = true;
    await this.page.destroy();
    this.#closed.emit();
  }

  /** The user drags the window to another size. */
  resize(width: number, height: number): void {
    this.contentSize = { width, height };
    // The new size is in place before this, so a listener can read `contentSize`.
    this.#resized.emit();
  }
}

export class MemoryView implements HostView {
  bounds: Rectangle | null = null;

  constructor(readonly page: MemoryPage) {}

  setBounds(bounds: Rectangle): void {
    this.bounds = bounds;
  }
}

export class MemoryChannels {
  /**
   * Requests and one-way messages have separate maps, so one channel name may have both a handler
   * and a listener, but not two of a kind.
   */
  readonly #handlers = new Map<string, (sender: Sender, ...args: unknown[]) => unknown>();
  readonly #listeners = new Map<string, (sender: Sender, payload: unknown) => void>();

  handle(channel: string, handler: (sender: Sender, ...args: unknown[]) => unknown): void {
    if (this.#handlers.has(channel)) throw new Error(`${channel} has a handler already`);
    this.#handlers.set(channel, handler);
  }

  on(channel: string, listener: (sender: Sender, payload: unknown) => void): void {
    if (this.#listeners.has(channel)) throw new Error(`${channel} has a listener already`);
    this.#listeners.set(channel, listener);
  }

  /** A page asks on a channel. What it sends and gets is copied, as on the way between two processes. */
  async request(sender: Sender, channel: string, ...args: unknown[]): Promise<unknown> {
    const handler = this.#handlers.get(channel);
    if (!handler) throw new Error(`No handler for ${channel}`);
    // The await lets a handler answer directly or with a promise. Arguments and answer are cloned
    // separately, so changes on one side don't reach the other, and a value that cannot be cloned,
    // such as a function, rejects the request. The sender is handed over as it is.
    return structuredClone(await handler(sender, ...structuredClone(args)));
  }

  /** A page sends a one-way message. */
  message(sender: Sender, channel: string, payload?: unknown): void {
    // Without a listener the message is dropped silently, and the payload is not even cloned.
    this.#listeners.get(channel)?.(sender, structuredClone(payload));
  }
}
