/*
 * Plays a desktop application host within one process: windows and pages, message channels,
 * dialogs, the desktop, credentials, protected data and browser sessions. `MemoryHost` owns one of
 * each service and makes the pages, each joined to the session of its partition. What the
 * application does ends up in plain fields and arrays for a test to read; the test sets answers or
 * calls methods such as `follow`, `request` and `receive` to act from the other side. Events run
 * through `Happening`, which calls listeners synchronously, so the order of assignments and emits
 * in a method decides what a listener sees.
 */
import type {
  ApplicationLife,
  Cookie,
  CredentialStore,
  Desktop,
  Dialogs,
  Download,
  Host,
  HostPage,
  HostSession,
  HostView,
  HostWindow,
  MainWindowOptions,
  Menu,
  PageOptions,
  Rectangle,
  ResponseHeader,
  Sender,
  Unsubscribe,
  UserDataProtection,
  WindowOpenDecision,
  WindowOptions,
} from './index.ts';

/**
 * A host without a screen, for tests: it keeps everything in memory, remembers what it was asked to do,
 * and lets a test play the browser, the desktop and the user.
 */
export class MemoryHost implements Host {
  /**
   * These classes are declared further down, which works because the fields are filled when a host
   * is constructed. Constructing one at the top level of this module, above those classes, would
   * throw.
   */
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
    // The main window is treated like the others: it counts in `windows()`, and closing it does
    // not fire `mainWindowLost`. A test emits that event itself.
    return this.openWindow(options);
  }

  async openWindow(options: WindowOptions): Promise<MemoryWindow> {
    const window = new MemoryWindow(this.#page(options), options);
    this.#windows.push(window);
    window.onClosed(() => {
      // The closing window is already marked destroyed here and so is not counted. Of two open
      // windows, the first to close leaves one and stays silent; the second leaves none and fires
      // the event.
      if (this.windows().length === 0) this.life.allWindowsClosed.emit();
    });
    return window;
  }

  async createView(options: PageOptions): Promise<MemoryView> {
    const view = new MemoryView(this.#page(options));
    // Only views are listed here. Hidden pages are handed to the caller without being kept.
    this.views.push(view);
    return view;
  }

  async createHiddenPage(options: PageOptions): Promise<MemoryPage> {
    return this.#page(options);
  }

  windows(): readonly MemoryWindow[] {
    // Filtering at each call keeps closed windows out without removing them from the list, and the
    // caller gets an array of its own.
    return this.#windows.filter((window) => !window.destroyed);
  }

  session(partition = ''): MemorySession {
    let session = this.#sessions.get(partition);
    // Sessions are made on first use and kept as long as the host, so cookies set through one page
    // are there for the next page of the same partition. A session asked for without a partition
    // reports `partition` as undefined.
    if (!session) this.#sessions.set(partition, (session = new MemorySession(partition || undefined)));
    return session;
  }

  setMenu(menu: readonly Menu[]): void {
    this.menu = menu;
  }

  #page(options: PageOptions): MemoryPage {
    return new MemoryPage(options, this.session(options.partition));
  }
}

/** Listeners of one happening, which a test can cause with `emit`. */
export class Happening<A extends unknown[] = []> {
  /**
   * A set, so the same function added twice is called once per emit, and either of its unsubscribe
   * functions removes it.
   */
  readonly #listeners = new Set<(...args: A) => void>();

  /**
   * An arrow function in a field keeps its `this`. The classes below depend on that, as they hand
   * out `listen` on its own, for example as `onLoaded`; an ordinary method would lose the listener
   * set there.
   */
  readonly listen = (listener: (...args: A) => void): Unsubscribe => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  emit(...args: A): void {
    // Goes over a copy, so adding or removing listeners during the round takes effect from the
    // next emit. A listener removed by an earlier one in the same round is still called. One that
    // throws stops the rest, and the error reaches whoever emitted.
    for (const listener of [...this.#listeners]) listener(...args);
  }
}

/**
 * Counts through all hosts of this module and is not reset between tests, so compare ids with each
 * other and not with fixed numbers.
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

  readonly #loaded = new Happening();
  readonly #navigating = new Happening<[string]>();
  readonly #stoppedLoading = new Happening();
  readonly #gone = new Happening();
  /**
   * The defaults differ: without a rule each link is followed, while each attempt to open a window
   * is denied.
   */
  #mayNavigate: (target: string, current: string) => boolean = () => true;
  #decideWindowOpen: (address: string) => WindowOpenDecision = () => ({ action: 'deny' });

  /**
   * Fields are filled from top to bottom, so the private happenings must stay above these lines
   * that read them.
   */
  readonly onLoaded = this.#loaded.listen;
  readonly onNavigating = this.#navigating.listen;
  readonly onStoppedLoading = this.#stoppedLoading.listen;
  readonly onDestroyed = this.#gone.listen;

  constructor(
    readonly options: PageOptions,
    readonly session: HostSession,
  ) {}

  async load(address: string): Promise<void> {
    // Fires while `url` still holds the page being left, so a listener can compare old and new.
    // The other two events come after the change.
    this.#navigating.emit(address);
    this.url = address;
    this.#loaded.emit();
    this.#stoppedLoading.emit();
  }

  async reload(): Promise<void> {
    // Goes through `load`, so listeners can't tell a reload from a loading of the same address.
    await this.load(this.url);
  }

  send(channel: string, payload: unknown): void {
    // Only the push is skipped for a destroyed page; the caller gets no error. The payload is
    // stored as given, not cloned, so later changes to the object show up in `sent`.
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
    // Marked before the event, so listeners see a destroyed page and a repeated call fires
    // nothing.
    this.destroyed = true;
    this.#gone.emit();
  }

  /** The page itself follows a link: answers whether the application let it. */
  async follow(address: string): Promise<boolean> {
    // The rule gets the target first and the current address second. A refusal leaves `url` alone
    // and fires no event. `load` skips this question, so a test of the rule has to go through
    // `follow`.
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
    // Left out, the origin comes from the address at the time of the call, so a sender made before
    // a navigation keeps the old origin. A path or query is not part of it, and an unparsable
    // address gives the text `null`. Passing `isMainFrame` as false plays a message from an
    // embedded frame.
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

  readonly #resized = new Happening();
  readonly #closed = new Happening();
  readonly onResize = this.#resized.listen;
  readonly onClosed = this.#closed.listen;

  constructor(
    readonly page: MemoryPage,
    readonly options: WindowOptions,
  ) {
    this.title = options.title;
    // Replaces the zero size of the field with the size asked for; no frame or title bar is
    // subtracted.
    this.contentSize = { width: options.width, height: options.height };
  }

  setTitle(title: string): void {
    this.title = title;
  }

  bringToFront(): void {
    // Changes this window only. A test that moves the focus elsewhere sets `focused` on the other
    // windows itself.
    this.focused = true;
    this.broughtToFront += 1;
  }

  setFullScreen(on: boolean): void {
    this.fullScreen = on;
  }

  setProgress(progress: number | 'indeterminate' | null, state: 'normal' | 'error' = 'normal'): void {
    this.progress = progress;
    // Leaving out the state means `normal`, so an error state lasts only until the next call that
    // doesn't repeat it.
    this.progressState = state;
  }

  attachView(view: HostView): void {
    this.view = view;
  }

  detachView(view: HostView): void {
    // Compares by identity, so detaching a view that has already been replaced does not remove its
    // successor.
    if (this.view === view) this.view = null;
  }

  async close(): Promise<void> {
    if (this.destroyed) return;
    // The order matters: the mark stops a second call, the page goes next, and listeners come
    // last. `MemoryHost` relies on the mark when its listener counts the windows that are left.
    this.destroyed = true;
    await this.page.destroy();
    this.#closed.emit();
  }

  /** The user drags the window to another size. */
  resize(width: number, height: number): void {
    // A new object takes the place of the old one, so a size that a test saved earlier stays as it
    // was for comparison.
    this.contentSize = { width, height };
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
  readonly #handlers = new Map<string, (sender: Sender, ...args: unknown[]) => unknown>();
  readonly #listeners = new Map<string, (sender: Sender, payload: unknown) => void>();

  handle(channel: string, handler: (sender: Sender, ...args: unknown[]) => unknown): void {
    // A second registration throws instead of replacing the first, so wiring a channel twice fails
    // at once.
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
    // As the method is async, this reaches the page as a rejected promise and not as a direct
    // throw.
    if (!handler) throw new Error(`No handler for ${channel}`);
    // Cloning on the way in and out shows a test what would be lost between processes: class
    // instances arrive as plain objects, and functions make the request fail. An error thrown by
    // the handler passes through as it is.
    return structuredClone(await handler(sender, ...structuredClone(args)));
  }

  /** A page sends a one-way message. */
  message(sender: Sender, channel: string, payload?: unknown): void {
    // Optional chaining skips the arguments too, so an unheard payload that cannot be cloned
    // causes no error.
    this.#listeners.get(channel)?.(sender, structuredClone(payload));
  }
}

export class MemoryLife implements ApplicationLife {
  readonly secondStart = new Happening();
  readonly allWindowsClosed = new Happening();
  readonly mainWindowLost = new Happening();
  readonly resumed = new Happening();
  /**
   * Private, unlike the four above: a test reaches it by calling `quit`, which supplies the `hold`
   * function that listeners expect.
   */
  readonly #beforeQuit = new Happening<[{ hold(): void }]>();

  /** What `takeSingleInstanceLock` answers. */
  firstInstance = true;
  /** Set by `exit`. Unlike a real host this one lets the caller run on. */
  exitCode: number | null = null;

  readonly onSecondStart = this.secondStart.listen;
  readonly onAllWindowsClosed = this.allWindowsClosed.listen;
  readonly onMainWindowLost = this.mainWindowLost.listen;
  readonly onResume = this.resumed.listen;
  readonly onBeforeQuit = this.#beforeQuit.listen;

  async takeSingleInstanceLock(): Promise<boolean> {
    return this.firstInstance;
  }

  quit(): void {
    let held = false;
    // `emit` returns after all listeners have run, so the flag is final on the next line. A
    // listener that wants to finish work first holds here and calls `exit` itself later.
    this.#beforeQuit.emit({ hold: () => (held = true) });
    if (!held) void this.exit(0);
  }

  async exit(code: number): Promise<never> {
    // Keeps the code of the first exit. After a held `quit`, `exitCode` is still null, which is
    // how a test tells that the application is still running.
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

  async openFiles(options: Parameters<Dialogs['openFiles']>[0]): Promise<string[]> {
    this.shown.push(options);
    // The same array is returned at every call until a test sets another, so an answer is not used
    // up by one dialog.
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
}

export class MemoryDesktop implements Desktop {
  homeDir = '/home/user';
  downloadsDir = '/home/user/Downloads';
  locale = 'en-US';
  noticesSupported = true;
  /** What `openPath` answers: the empty text, or the reason of a failure. */
  openPathError = '';

  readonly openedPaths: string[] = [];
  readonly shownInFolder: string[] = [];
  readonly openedAddresses: string[] = [];
  readonly notices: { title: string; body: string; onClick?: () => void }[] = [];

  async openPath(path: string): Promise<string> {
    // A path lands in the list only if the answer reports no failure, so a test can tell attempts
    // that worked from those that did not.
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
    // The whole notice is kept, so a test can play the click by calling its `onClick`.
    this.notices.push(notice);
  }
}

export class MemoryCredentials implements CredentialStore {
  readonly secrets = new Map<string, string>();

  async read(service: string, account: string): Promise<string | null> {
    // Turns the map's undefined into the null that the signature promises. Writing again under the
    // same service and account replaces the secret.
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
    // XOR with 0xff maps each byte to its complement, so the length grows only by the seal: the
    // two bytes of `Hi`, 0x48 and 0x69, become 0xb7 and 0x96, five bytes in all.
    return Buffer.concat([SEAL, Buffer.from(text).map((byte) => byte ^ 0xff)]);
  }

  async unprotect(data: Buffer): Promise<string> {
    // The seal tells data made by `protect` from other bytes. An empty or cut-off buffer fails the
    // comparison and throws, while the seal alone passes and gives an empty text.
    if (!this.isAvailable || !data.subarray(0, SEAL.length).equals(SEAL)) throw new Error('Not protected by this user');
    return Buffer.from(data.subarray(SEAL.length).map((byte) => byte ^ 0xff)).toString();
  }
}

/**
 * Stands below the class that uses it, which is fine because the methods read it only when they
 * are called. `protect` and `unprotect` must agree on it, and its length decides where the content
 * starts.
 */
const SEAL = Buffer.from([0, 0x5e, 0xa1]);

export class MemorySession implements HostSession {
  readonly jar: Cookie[] = [];
  userAgent = '';
  flushes = 0;
  cachesCleared = 0;

  readonly #cookieChanged = new Happening<[Cookie, boolean]>();
  readonly onCookieChanged = this.#cookieChanged.listen;
  /** The page downloads something. */
  readonly download = new Happening<[Download]>();
  readonly onDownload = this.download.listen;
  /**
   * Null until the application sets a rule; then it holds the condition and the rewriting joined
   * in one function.
   */
  #rewrite: ((address: string, headers: readonly ResponseHeader[]) => readonly ResponseHeader[]) | null = null;

  constructor(readonly partition: string | undefined) {}

  async cookies(address?: string): Promise<Cookie[]> {
    // Without an address the whole jar is returned. The array is a copy, so sorting or cutting it
    // leaves the jar alone, but the cookies in it are the jar's own objects.
    if (!address) return [...this.jar];
    const { hostname, pathname, protocol } = new URL(address);
    // All three conditions must hold. A cookie for `.shop.test` with path `/cart` and `secure` set
    // goes to `my.shop.test/cart/2` over https, but not over http and not to `/help`.
    return this.jar.filter(
      (cookie) =>
        (cookie.domain.startsWith('.') ? `.${hostname}`.endsWith(cookie.domain) : hostname === cookie.domain) &&
        pathname.startsWith(cookie.path) &&
        (!cookie.secure || protocol === 'https:'),
    );
  }

  async setCookie(address: string, cookie: Omit<Cookie, 'domain'> & { domain?: string }): Promise<void> {
    const added: Cookie = { ...cookie, domain: cookie.domain ?? new URL(address).hostname };
    // Name, domain and path together identify a cookie. The same name under another path is a
    // separate entry; a full match is replaced in its place, so the order of the jar stays.
    const place = this.jar.findIndex(
      ({ name, domain, path }) => name === added.name && domain === added.domain && path === added.path,
    );
    if (place === -1) this.jar.push(added);
    else this.jar[place] = added;
    // False means that the cookie was set, whether new or replaced. The jar is already up to date
    // when listeners run.
    this.#cookieChanged.emit(added, false);
  }

  async removeCookie(address: string, name: string): Promise<void> {
    // Removes every cookie of that name that the address would receive, for example one for the
    // host and one for its parent domain, and reports each separately. No match means no event.
    for (const cookie of await this.cookies(address)) {
      if (cookie.name !== name) continue;
      this.jar.splice(this.jar.indexOf(cookie), 1);
      this.#cookieChanged.emit(cookie, true);
    }
  }

  async flush(): Promise<void> {
    this.flushes += 1;
  }

  async clearCaches(): Promise<void> {
    this.cachesCleared += 1;
  }

  setUserAgent(userAgent: string): void {
    this.userAgent = userAgent;
  }

  setResponseRewrite(
    matches: (address: string) => boolean,
    rewrite: (headers: readonly ResponseHeader[]) => ResponseHeader[],
  ): void {
    // The condition is checked at each `receive`, not when the rule is set, so it may depend on
    // state that changes later.
    this.#rewrite = (address, headers) => (matches(address) ? rewrite(headers) : headers);
  }

  /** The headers that the browser reads when a server sends these. */
  receive(address: string, headers: readonly ResponseHeader[]): readonly ResponseHeader[] {
    return this.#rewrite ? this.#rewrite(address, headers) : headers;
  }
}
