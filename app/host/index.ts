/**
 * What the application may ask of the desktop it runs on.
 *
 * Interfaces only: the shell is written against this file and never sees which browser or operating
 * system stands behind it. Where a machine lacks a facility, the call fails with `FacilityUnavailable`
 * and the host has said so once in the log.
 */

export interface Host {
  /** Sets the browser off, which makes the window while other things are being prepared. Whether it works shows in `start`. */
  launch(): Promise<void>;
  /** Starts the browser behind the windows. Nothing that shows a page works before this resolves. */
  start(): Promise<void>;

  readonly life: ApplicationLife;
  readonly channels: ChannelRegistry;
  readonly dialogs: Dialogs;
  readonly desktop: Desktop;
  readonly credentials: CredentialStore;
  readonly protection: UserDataProtection;

  /** The main window. There is one; it remembers its place and size between runs. */
  openMainWindow(options: MainWindowOptions): Promise<HostWindow>;
  /** A plain window of its own, as for a page that finishes a login. */
  openWindow(options: WindowOptions): Promise<HostWindow>;
  /** An embedded view, detached until a window attaches it. */
  createView(options: ViewOptions): Promise<HostView>;
  /** A page nobody sees, for work that needs a browser, such as drawing a thumbnail. */
  createHiddenPage(options: PageOptions): Promise<HostPage>;
  /** Every open window, the main window included. Embedded views are not windows. */
  windows(): readonly HostWindow[];
  /** A persistent cookie store, usable without an open view. No name: the store of the main window. */
  session(partition?: string): HostSession;
  setMenu(menu: readonly Menu[]): void;
  /** What pages show in place of a document that the network does not bring; else the browser's notice stands there. */
  setUnreachablePage(html: () => string): void;
}

export class FacilityUnavailable extends Error {
  override name = 'FacilityUnavailable';
  constructor(
    readonly facility: string,
    reason: string,
  ) {
    super(`${facility} is not available on this machine: ${reason}`);
  }
}

/** A page or window has gone, and with it everything that was still asked of it. */
export class PageGone extends Error {
  override name = 'PageGone';
}

/** Ends one subscription; calling it again does nothing. */
export type Unsubscribe = () => void;

// ---- Application life -------------------------------------------------------------------------

export interface ApplicationLife {
  /** True for the one running instance of this user data folder; others are reported to its holder. */
  takeSingleInstanceLock(): Promise<boolean>;
  onSecondStart(listener: () => void): Unsubscribe;
  /** Runs before the application quits. `hold()` keeps it running until `exit` is called. */
  onBeforeQuit(listener: (quit: { hold(): void }) => void): Unsubscribe;
  onAllWindowsClosed(listener: () => void): Unsubscribe;
  /** Nobody has closed the main window, but a crash has taken it. It can be opened again. */
  onMainWindowLost(listener: () => void): Unsubscribe;
  /** The computer woke up from sleep. */
  onResume(listener: () => void): Unsubscribe;
  /** Asks to quit: listeners of `onBeforeQuit` may hold it. */
  quit(): void;
  /** Ends the process as soon as the browser has written what it keeps, or takes too long for it. */
  exit(code: number): Promise<never>;
}

// ---- Pages ------------------------------------------------------------------------------------

export interface PageOptions {
  /** Name of the page interface script (a bundle of `app/page`) that runs before every page. */
  readonly script?: PageScriptName;
  /** Values the page interface script can read with `hostPage.argument(name)`. */
  readonly arguments?: Readonly<Record<string, string>>;
  /** Persistent cookie store; none: the store of the main window. */
  readonly partition?: string;
  readonly userAgent?: string;
  readonly background?: string;
}

export type PageScriptName = 'main' | 'manager' | 'admin';

/** A view is a page that a window can show over its own. */
export type ViewOptions = PageOptions;

export interface HostPage {
  readonly id: number;
  readonly destroyed: boolean;
  /** The address shown now; the empty text before the first load. */
  readonly url: string;
  readonly session: HostSession;
  /** Resolves when the page has finished loading, fails when it could not be loaded. */
  load(address: string): Promise<void>;
  reload(options?: { ignoreCache?: boolean }): Promise<void>;
  /** Pushes a message to the page interface script; dropped when the page is destroyed. */
  send(channel: string, payload: unknown): void;
  insertStyle(css: string): Promise<void>;
  /** Runs a script in the page and answers its plain result. */
  runScript(script: string): Promise<unknown>;
  /** Opens the developer tools for this page in a window of their own. */
  openDeveloperTools(): Promise<void>;
  /**
   * Answers whether the page may take its main frame to that address of the network. Without a rule it may go
   * everywhere. Not asked for what the application loads itself, nor for a server's redirections.
   */
  setNavigationRule(rule: (target: string, current: string) => boolean): void;
  /** Decides what happens when the page wants to open a window. Without a rule nothing opens. */
  setWindowOpenRule(rule: (address: string) => WindowOpenDecision): void;
  onLoaded(listener: () => void): Unsubscribe;
  /** The main frame starts to load another document (a change within the document does not count). */
  onNavigating(listener: (target: string) => void): Unsubscribe;
  /** The page stopped loading, successfully or not. */
  onStoppedLoading(listener: () => void): Unsubscribe;
  onDestroyed(listener: () => void): Unsubscribe;
  destroy(): Promise<void>;
}

export type WindowOpenDecision =
  | { action: 'deny' }
  /** Opens a child window, in which the opener's rule for windows holds too. Its page interface script is `script`. */
  | { action: 'child'; script?: PageScriptName };

// ---- Windows and views ------------------------------------------------------------------------

export interface WindowOptions extends PageOptions {
  readonly title: string;
  readonly width: number;
  readonly height: number;
}

export interface MainWindowOptions extends WindowOptions {
  readonly theme: 'dark' | 'light';
}

export interface Rectangle {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

export interface HostWindow {
  readonly page: HostPage;
  readonly destroyed: boolean;
  readonly contentSize: { readonly width: number; readonly height: number };
  /** The user works in it. */
  isFocused(): Promise<boolean>;
  setTitle(title: string): void;
  /** Restores a minimised window, shows a hidden one and brings it to the front. */
  bringToFront(): void;
  setFullScreen(on: boolean): void;
  /** Progress on the taskbar: 0 to 1, 'indeterminate', or null for none. */
  setProgress(progress: number | 'indeterminate' | null, state?: 'normal' | 'error'): void;
  /**
   * Shows the view over the window's page. A window shows one view at a time: the earlier one is detached.
   * Views belong to the main window.
   */
  attachView(view: HostView): void;
  detachView(view: HostView): void;
  /** Resized, maximised, restored, or entered or left full screen. */
  onResize(listener: () => void): Unsubscribe;
  onClosed(listener: () => void): Unsubscribe;
  close(): Promise<void>;
}

export interface HostView {
  readonly page: HostPage;
  /** Place within the content area of the window that the view is attached to. */
  setBounds(bounds: Rectangle): void;
}

// ---- Channels between pages and the application -----------------------------------------------

/** The page a message came from, verified by the host and never taken from the message itself. */
export interface Sender {
  readonly page: HostPage;
  /** Origin of the document that sent the message, as the browser knows it. */
  readonly origin: string;
  readonly isMainFrame: boolean;
}

export interface ChannelRegistry {
  /** One handler a channel. A thrown error reaches the page as a rejection with the error's message. */
  handle(channel: string, handler: (sender: Sender, ...args: unknown[]) => unknown): void;
  /** One-way messages. */
  on(channel: string, listener: (sender: Sender, payload: unknown) => void): void;
}

// ---- Sessions ---------------------------------------------------------------------------------

export interface Cookie {
  readonly name: string;
  readonly value: string;
  /** With a leading dot when it also holds for sub-domains. */
  readonly domain: string;
  readonly path: string;
  readonly secure: boolean;
  readonly httpOnly: boolean;
  /** Seconds since 1970; absent for a cookie that ends with the session. */
  readonly expirationDate?: number;
  readonly sameSite: 'unspecified' | 'no_restriction' | 'lax' | 'strict';
}

export interface HostSession {
  readonly partition: string | undefined;
  /** Cookies that a request to `address` would carry, or all of them. */
  cookies(address?: string): Promise<Cookie[]>;
  setCookie(address: string, cookie: Omit<Cookie, 'domain'> & { domain?: string }): Promise<void>;
  removeCookie(address: string, name: string): Promise<void>;
  onCookieChanged(listener: (cookie: Cookie, removed: boolean) => void): Unsubscribe;
  /** Makes sure that everything kept so far has reached the disk. */
  flush(): Promise<void>;
  clearCaches(): Promise<void>;
  setUserAgent(userAgent: string): void;
  /** Rewrites the response headers of every matching address before the browser reads them. */
  setResponseRewrite(
    matches: (address: string) => boolean,
    rewrite: (headers: readonly ResponseHeader[]) => ResponseHeader[],
  ): void;
  /** Takes over downloads. Without a listener they are cancelled. */
  onDownload(listener: (download: Download) => Promise<void>): Unsubscribe;
}

export interface Download {
  readonly address: string;
  readonly fileName: string;
  /**
   * Path of the complete file; fails when the server refused it or sent only a part. It is there until the listener
   * has ended.
   */
  readonly file: Promise<string>;
}

export interface ResponseHeader {
  readonly name: string;
  readonly value: string;
}

// ---- The desktop ------------------------------------------------------------------------------

export interface FileFilter {
  readonly name: string;
  /** Without the point; `*` for every extension. */
  readonly extensions: readonly string[];
}

export interface Dialogs {
  /** The chosen paths; the empty list when cancelled. */
  openFiles(options: { title?: string; filters?: readonly FileFilter[]; multiple?: boolean }): Promise<string[]>;
  openFolder(options: { title?: string }): Promise<string | null>;
  saveFile(options: { title?: string; defaultPath?: string; filters?: readonly FileFilter[] }): Promise<string | null>;
  /** For an application that has no window to say it in. Resolves when the user has read it. */
  tellFailure(message: string): Promise<void>;
}

export interface Desktop {
  readonly homeDir: string;
  readonly downloadsDir: string;
  readonly documentsDir: string;
  /** The system's language as a tag such as `ko-KR`. */
  readonly locale: string;
  /** Opens a file or folder with its default application. The empty text, or why it failed. */
  openPath(path: string): Promise<string>;
  showInFolder(path: string): Promise<void>;
  /** Opens an http or https address in the default browser; any other scheme is refused. */
  openAddress(address: string): Promise<void>;
  readonly noticesSupported: boolean;
  notify(notice: { title: string; body: string; onClick?: () => void }): void;
}

/** The system's store for secrets of the current user. */
export interface CredentialStore {
  read(service: string, account: string): Promise<string | null>;
  write(service: string, account: string, secret: string): Promise<void>;
}

/** Encryption that only the same user on the same computer can undo. */
export interface UserDataProtection {
  available(): Promise<boolean>;
  protect(text: string): Promise<Buffer>;
  unprotect(data: Buffer): Promise<string>;
}

// ---- Menu -------------------------------------------------------------------------------------

export type MenuRole =
  | 'fileMenu'
  | 'editMenu'
  | 'windowMenu'
  | 'reload'
  | 'forceReload'
  | 'toggleDevTools'
  | 'resetZoom'
  | 'zoomIn'
  | 'zoomOut'
  | 'toggleFullScreen';

export interface Menu {
  readonly role?: MenuRole;
  readonly label?: string;
  readonly items?: readonly MenuItem[];
}

export type MenuItem =
  | 'separator'
  | { readonly role: MenuRole; readonly accelerator?: string /** Only adds a key. */; readonly hidden?: boolean };
