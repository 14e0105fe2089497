/*
 * Makes windows, views and hidden pages on demand and joins each page to the session of its
 * partition, so pages of one partition share cookies and header rules. Whichever method asks, the
 * page comes out of `#page`. A closing window reports back to `life`, which hears when no open
 * window is left.
 */
import type { Host, MainWindowOptions, Menu, PageOptions, WindowOptions } from '../index.ts';
import { MemoryCredentials, MemoryDesktop, MemoryDialogs, MemoryLife, MemoryProtection } from './desktop.ts';
import { MemorySession } from './MemorySession.ts';
import { MemoryChannels, MemoryPage, MemoryView, MemoryWindow } from './pages.ts';

/**
 * A host without a screen, for tests: it keeps everything in memory, remembers what it was asked to do,
 * and lets a test play the browser, the desktop and the user.
 */
export class MemoryHost implements Host {
  readonly life = new MemoryLife();
  readonly channels = new MemoryChannels();
  readonly dialogs = new MemoryDialogs();
  readonly desktop = new MemoryDesktop();
  readonly credentials = new MemoryCredentials();
  readonly protection = new MemoryProtection();

  /** Every view made, destroyed ones included. */
  readonly views: MemoryView[] = [];
  menu: readonly Menu[] = [];
  started = false;

  readonly #windows: MemoryWindow[] = [];
  readonly #sessions = new Map<string, MemorySession>();

  async launch(): Promise<void> {}

  async start(): Promise<void> {
    this.started = true;
  }

  async openMainWindow(options: MainWindowOptions): Promise<MemoryWindow> {
    return this.openWindow(options);
  }

  async openWindow(options: WindowOptions): Promise<MemoryWindow> {
    const window = new MemoryWindow(this.#page(options), options);
    this.#windows.push(window);
    window.onClosed(() => {
      // `close` marks the window destroyed before its listeners run, so it no longer counts here.
      // With two windows open, closing the first leaves one and nothing fires; closing the second
      // leaves none and `allWindowsClosed` fires.
      if (this.windows().length === 0) this.life.allWindowsClosed.emit();
    });
    return window;
  }

  async createView(options: PageOptions): Promise<MemoryView> {
    const view = new MemoryView(this.#page(options));
    this.views.push(view);
    return view;
  }

  async createHiddenPage(options: PageOptions): Promise<MemoryPage> {
    return this.#page(options);
  }

  windows(): readonly MemoryWindow[] {
    // Closed windows stay in `#windows` and are sifted out at each call. The result is a new
    // array, which a later closing does not shorten.
    return this.#windows.filter((window) => !window.destroyed);
  }

  session(partition = ''): MemorySession {
    let session = this.#sessions.get(partition);
    // The first request for a partition makes its session and later ones get the same object.
    // Pages without a partition share one session, whose own `partition` is undefined.
    if (!session) this.#sessions.set(partition, (session = new MemorySession(partition || undefined)));
    return session;
  }

  setMenu(menu: readonly Menu[]): void {
    this.menu = menu;
  }

  setUnreachablePage(): void {
    // Nothing here asks the network.
  }

  #page(options: PageOptions): MemoryPage {
    return new MemoryPage(options, this.session(options.partition));
  }
}
