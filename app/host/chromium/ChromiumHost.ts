import { mkdir, readFile, statfs } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { createDesktop } from '../desktop/index.ts';
import {
  FacilityUnavailable,
  type Host,
  type HostWindow,
  type MainWindowOptions,
  type Menu,
  type PageOptions,
  type PageScriptName,
  type ViewOptions,
  type WindowOptions,
} from '../index.ts';
import { BrowserProcess } from './browser/BrowserProcess.ts';
import { findBrowser } from './browser/findBrowser.ts';
import { fontEnvironment } from './browser/fonts.ts';
import { endLeftoverBrowser, noteBrowser } from './browser/leftover.ts';
import { environmentWithoutMenuEntries, removeShortcuts } from './browser/menuEntries.ts';
import { skipCleaningAfterUninstall } from './browser/uninstalled.ts';
import { Channels } from './Channels.ts';
import { ChromiumView } from './ChromiumView.ts';
import { ChromiumWindow } from './ChromiumWindow.ts';
import type { ChromiumHostOptions } from './index.ts';
import { Life } from './Life.ts';
import { keepWindowPlace } from './mainWindowPlace.ts';
import { type MenuCommand, menuKeys } from './menuKeys.ts';
import { ChromiumPage } from './page/ChromiumPage.ts';
import { Parcels } from './page/Parcels.ts';
import { warmFrame } from './page/warmFrame.ts';
import { TargetGone } from './protocol/Connection.ts';
import { ChromiumSession } from './session/ChromiumSession.ts';
import { Downloads } from './session/Downloads.ts';
import { Shell, shellManifestId } from './shell/Shell.ts';
import { SHELL_HOST, ShellServer } from './shell/ShellServer.ts';
import type { ShellFrame, ShellWindow } from './shell/ShellWindow.ts';

type Options = ChromiumHostOptions & { readonly pageScriptsDir: string; readonly headless: boolean };

const MAIN_PARTITION = 'persist:main';
/** In bytes. */
const LEAST_SPACE = 4 * 1024 * 1024;
/** A main window that is lost sooner than this would be lost again and again. */
const LASTING_MS = 10_000;
/** When the browser has started itself anew, that one has the profile until it misses our pipe and ends. */
const PATIENCE_MS = [1000, 3000, 9000];
const CHILD_WINDOW = { title: 'Moxtrel Bridge', width: 1000, height: 800 };

/** The window that the application lives in, made ahead of its page. */
interface MainShell {
  readonly window: ShellWindow;
  /** Of the main page. */
  readonly frame: Promise<ShellFrame>;
  /** The same as soon as the page can be loaded in it without delay. */
  readonly warmFrame: Promise<ShellFrame>;
}

export class ChromiumHost implements Host {
  readonly channels = new Channels();
  readonly life: Life;
  readonly #parts: ReturnType<typeof createDesktop>;
  readonly #server = new ShellServer();
  readonly #windows = new Set<ChromiumWindow>();
  readonly #sessions = new Map<string, ChromiumSession>();
  readonly #parcels: Parcels;
  readonly #profileDir: string;
  #menuKeys = menuKeys([]);
  #unreachablePage: (() => string) | undefined;
  #launched: Promise<BrowserProcess> | undefined;
  #started: Promise<void> | undefined;
  #browser: BrowserProcess | undefined;
  #shell: Shell | undefined;
  #downloads: Downloads | undefined;
  #main: MainShell | undefined;
  #mainOpenedAt = 0;

  constructor(private readonly options: Options) {
    this.#parts = createDesktop(options);
    this.#profileDir = join(options.userDataDir, 'browser');
    this.#parcels = new Parcels(join(options.userDataDir, 'browser-parcels'));
    this.life = new Life(this.#parts.life, () => this.close());
  }

  get dialogs() {
    return this.#parts.dialogs;
  }

  get desktop() {
    return this.#parts.desktop;
  }

  get credentials() {
    return this.#parts.credentials;
  }

  get protection() {
    return this.#parts.protection;
  }

  async launch(): Promise<void> {
    this.#launched ??= this.#launchBrowser();
    // What goes wrong is told by `start`, which needs the window.
    await this.#launched.catch(() => undefined);
    this.start().catch(() => undefined);
  }

  start(): Promise<void> {
    this.#started ??= this.#makeWindow();
    return this.#started;
  }

  async #makeWindow(): Promise<void> {
    if (this.options.headless) this.options.log('The window runs without a display.');
    for (const patience of [...PATIENCE_MS, 0]) {
      const browser = await (this.#launched ??= this.#launchBrowser());
      try {
        return await this.#startShell(browser);
      } catch (error) {
        if (!browser.hasFailed) throw error;
        const reason = await browser.ended;
        if (!browser.hasStartedAnew || !patience) throw new Error(`The browser ended while it started: ${reason}`);
      }
      await pause(patience);
      this.#launched = undefined;
    }
  }

  async #startShell({ connection }: BrowserProcess): Promise<void> {
    const manifestId = await shellManifestId(this.#profileDir);
    this.#shell = new Shell(connection, this.#server, manifestId, () => removeShortcuts(this.#profileDir));
    this.#downloads = new Downloads(connection.browser, this.#parcels.dir);
    await Promise.all([this.#shell.start(), this.#downloads.start(), this.#openMainShell(this.#shell)]);
  }

  async #launchBrowser(): Promise<BrowserProcess> {
    const { headless, debuggingPort, browserArguments, fontsDir, log } = this.options;
    const program = findBrowser();
    await mkdir(this.#profileDir, { recursive: true });
    await demandSpace(this.#profileDir);
    const [shellPort, environment, fonts] = await Promise.all([
      this.#server.listen(),
      environmentWithoutMenuEntries(this.#profileDir),
      fontEnvironment(this.#profileDir, fontsDir),
      endLeftoverBrowser(this.#profileDir).then(() => skipCleaningAfterUninstall(this.#profileDir)),
      this.#parcels.clear(),
    ]);
    const browser = new BrowserProcess({
      program,
      profileDir: this.#profileDir,
      environment: { ...environment, ...fonts },
      headless,
      shellPort,
      shellHost: SHELL_HOST,
      ...(debuggingPort !== undefined && { debuggingPort }),
      ...(browserArguments && { extraArguments: browserArguments }),
      log,
    });
    this.#browser = browser;
    if (browser.pid) await noteBrowser(this.#profileDir, browser.pid);
    return browser;
  }

  async #openMainShell(shell: Shell): Promise<MainShell> {
    const window = await shell.openWindow();
    const frame = window.addFrame(MAIN_PARTITION);
    const warm = frame.then((made) => warmFrame(shell.connection.browser, made));
    this.#report(warm);
    if (!this.options.headless) this.#report(keepWindowPlace(window, this.#parts.windowPlace));
    this.#main = { window, frame, warmFrame: warm };
    return this.#main;
  }

  async #startAgain(): Promise<void> {
    this.#launched = this.#started = undefined;
    await this.start();
  }

  /** Ends everything of the host, and lets the process go on. */
  async close(): Promise<void> {
    this.#server.close();
    await Promise.all([this.#browser?.close(), this.#parts.close()]);
  }

  async openMainWindow(options: MainWindowOptions): Promise<ChromiumWindow> {
    if (this.#browser?.hasFailed) await this.#startAgain();
    if (!this.#shell || !this.#main) throw new Error('The host has not started');
    if (this.#main.window.target.gone && !this.#mainOpenedAt) throw new TargetGone('The window closed while it opened');
    // Where an application outlives its windows, its main window can be opened again.
    const main = this.#main.window.target.gone ? await this.#openMainShell(this.#shell) : this.#main;
    const window = await this.#openIn(main.window, options, main.warmFrame);
    this.#mainOpenedAt = performance.now();
    // The browser as a whole is dark.
    const features = [{ name: 'prefers-color-scheme', value: options.theme }];
    if (options.theme === 'light') await window.page.target.send('Emulation.setEmulatedMedia', { features });
    return window;
  }

  async openWindow(options: WindowOptions): Promise<ChromiumWindow> {
    if (!this.#shell) throw new Error('The host has not started');
    return this.#openIn(await this.#shell.openWindow(), options);
  }

  async createView(options: ViewOptions): Promise<ChromiumView> {
    return new ChromiumView(await this.#createPage(this.#mainWindow, options), this.#report);
  }

  async createHiddenPage(options: PageOptions): Promise<ChromiumPage> {
    return this.#createPage(this.#mainWindow, options);
  }

  windows(): readonly HostWindow[] {
    return [...this.#windows];
  }

  session(name = MAIN_PARTITION): ChromiumSession {
    // Without this beginning the browser would forget the store at its end.
    const partition = name.startsWith('persist:') ? name : `persist:${name}`;
    let session = this.#sessions.get(partition);
    if (!session) {
      const isMain = partition === MAIN_PARTITION;
      session = new ChromiumSession(isMain ? undefined : name, partition, {
        openKeeper: async () => (await ((isMain && this.#main?.frame) || this.#mainWindow.addFrame(partition))).target,
        endBrowser: async () => this.#browser?.close(),
        log: this.options.log,
      });
      this.#sessions.set(partition, session);
    }
    return session;
  }

  /** The window has no menu bar, only the menu's keys. Pages made before this keep the keys they have. */
  setMenu(menu: readonly Menu[]): void {
    this.#menuKeys = menuKeys(menu);
  }

  setUnreachablePage(html: () => string): void {
    this.#unreachablePage = html;
  }

  get #mainWindow(): ShellWindow {
    if (!this.#main) throw new Error('The host has not started');
    return this.#main.window;
  }

  async #openIn(shell: ShellWindow, options: WindowOptions, frame?: Promise<ShellFrame>): Promise<ChromiumWindow> {
    const page = await this.#createPage(shell, options, frame);
    const window = new ChromiumWindow(shell, page, this.#report);
    window.setTitle(options.title);
    const { width, height } = options;
    const isPlaced = shell === this.#main?.window && !this.options.headless;
    await Promise.all([isPlaced || shell.setBounds({ width, height }), page.frame.show(true)]);
    this.#windows.add(window);
    window.onClosed(() => {
      this.#windows.delete(window);
      if (shell === this.#main?.window && this.#isLost(shell)) {
        this.options.log('A crash has taken the main window.');
        this.life.windowsGone('lost');
      } else if (this.#windows.size === 0) {
        this.life.windowsGone('closed');
      }
    });
    return window;
  }

  #isLost(shell: ShellWindow): boolean {
    const hasFailed = shell.hasCrashed || this.#browser?.hasFailed;
    return Boolean(hasFailed) && performance.now() - this.#mainOpenedAt > LASTING_MS;
  }

  async #createPage(shell: ShellWindow, options: PageOptions, ready?: Promise<ShellFrame>): Promise<ChromiumPage> {
    const { appDir, log } = this.options;
    const session = this.session(options.partition);
    const frame = await (ready ?? shell.addFrame(session.store));
    const page = new ChromiumPage(frame, options, {
      appDir,
      channels: this.channels,
      session,
      parcels: this.#parcels,
      downloads: this.#downloads!,
      pageScript: (name) => readFile(join(this.options.pageScriptsDir, `${name}.js`), 'utf8'),
      openDeveloperTools: ({ id }) => this.#openDeveloperTools(id),
      openChild: (opener, address, script) => this.#report(this.#openChild(opener, address, script)),
      menuKeys: this.#menuKeys,
      unreachablePage: () => this.#unreachablePage?.(),
      menuCommand: (of, command) => this.#report(this.#runMenuCommand(of, command)),
      log,
    });
    await page.start();
    return page;
  }

  async #runMenuCommand(page: ChromiumPage, command: MenuCommand): Promise<void> {
    if (command === 'reload' || command === 'forceReload') {
      await page.reload({ ignoreCache: command === 'forceReload' });
    } else if (command === 'toggleDevTools') {
      await page.openDeveloperTools();
    } else if (command === 'minimize') {
      [...this.#windows].find((window) => window.page.frame.window === page.frame.window)?.minimize();
    } else if (command === 'quit') {
      this.life.quit();
    }
  }

  async #openDeveloperTools(targetId: string): Promise<void> {
    if (this.options.headless) throw new FacilityUnavailable('The developer tools', 'there is no display');
    await this.#browser?.connection.browser.send('Target.openDevTools', { targetId });
  }

  async #openChild(opener: ChromiumPage, address: string, script: PageScriptName | undefined): Promise<void> {
    const { script: _, ...inherited } = opener.options;
    const window = await this.openWindow({ ...inherited, ...(script && { script }), ...CHILD_WINDOW });
    window.page.setWindowOpenRule(opener.windowOpenRule);
    await window.page.load(address);
  }

  /** Takes note of work that nobody waits for. What is asked of a window that has closed is no failure. */
  readonly #report = (work: Promise<unknown>): void => {
    work.catch((error: unknown) => {
      if (!(error instanceof TargetGone)) this.options.log(`The window failed: ${error}`);
    });
  };
}

/** On a full disk the browser starts, but waits for ever with its first window. */
async function demandSpace(folder: string): Promise<void> {
  const { bavail, bsize } = await statfs(folder);
  if (bavail * bsize < LEAST_SPACE) throw new Error(`The disk of ${folder} is full`);
}
