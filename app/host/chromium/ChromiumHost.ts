import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createDesktop } from '../desktop/index.ts';
import type {
  Host,
  HostPage,
  HostSession,
  HostView,
  HostWindow,
  MainWindowOptions,
  PageOptions,
  PageScriptName,
  WindowOptions,
} from '../index.ts';
import { BrowserProcess } from './browser/BrowserProcess.ts';
import { findBrowser } from './browser/findBrowser.ts';
import { Channels } from './Channels.ts';
import { ChromiumWindow } from './ChromiumWindow.ts';
import type { ChromiumHostOptions } from './index.ts';
import { Life } from './Life.ts';
import { ChromiumPage } from './page/ChromiumPage.ts';
import { Shell, shellManifestId } from './shell/Shell.ts';
import { SHELL_HOST, ShellServer } from './shell/ShellServer.ts';
import type { ShellWindow } from './shell/ShellWindow.ts';

type Options = ChromiumHostOptions & { readonly pageScriptsDir: string; readonly headless: boolean };

const MAIN_PARTITION = 'persist:main';

export class ChromiumHost implements Host {
  readonly channels = new Channels();
  readonly life: Life;
  readonly #parts: ReturnType<typeof createDesktop>;
  readonly #server = new ShellServer();
  readonly #windows: ChromiumWindow[] = [];
  #browser: BrowserProcess | undefined;
  #shell: Shell | undefined;
  #mainShell: ShellWindow | undefined;

  constructor(private readonly options: Options) {
    this.#parts = createDesktop(options);
    this.life = new Life(this.#parts.life, () => this.#browser?.askToClose());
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

  async start(): Promise<void> {
    const { headless, debuggingPort, browserArguments, userDataDir, log } = this.options;
    const program = findBrowser();
    const profileDir = join(userDataDir, 'browser');
    const [manifestId, shellPort] = await Promise.all([shellManifestId(profileDir), this.#server.listen()]);
    if (headless) log('The window runs without a display.');
    this.#browser = new BrowserProcess({
      program,
      profileDir,
      headless,
      shellPort,
      shellHost: SHELL_HOST,
      ...(debuggingPort !== undefined && { debuggingPort }),
      ...(browserArguments && { extraArguments: browserArguments }),
    });
    this.#shell = new Shell(this.#browser.connection, manifestId);
    await this.#shell.start();
    this.#mainShell = await this.#shell.openWindow();
  }

  async openMainWindow(options: MainWindowOptions): Promise<HostWindow> {
    if (!this.#mainShell) throw new Error('The host has not started');
    return this.#openIn(this.#mainShell, options);
  }

  async openWindow(options: WindowOptions): Promise<HostWindow> {
    if (!this.#shell) throw new Error('The host has not started');
    return this.#openIn(await this.#shell.openWindow(), options);
  }

  async createView(_options: PageOptions): Promise<HostView> {
    throw new Error('Views are not ready yet');
  }

  async createHiddenPage(_options: PageOptions): Promise<HostPage> {
    throw new Error('Hidden pages are not ready yet');
  }

  windows(): readonly HostWindow[] {
    return this.#windows.filter((window) => !window.destroyed);
  }

  session(_partition?: string): HostSession {
    return {} as HostSession;
  }

  setMenu(): void {}

  async #openIn(shell: ShellWindow, options: WindowOptions): Promise<ChromiumWindow> {
    const page = await this.#createPage(shell, options);
    await page.frame.fill();
    const window = new ChromiumWindow(shell, page);
    this.#windows.push(window);
    window.onClosed(() => {
      if (this.windows().length === 0) this.life.allWindowsClosed.emit();
    });
    return window;
  }

  async #createPage(shell: ShellWindow, options: PageOptions): Promise<ChromiumPage> {
    const frame = await shell.addFrame(options.partition ?? MAIN_PARTITION);
    const page = new ChromiumPage(frame, options, {
      appDir: this.options.appDir,
      channels: this.channels,
      session: this.session(options.partition),
      pageScript: (name) => this.#pageScript(name),
      log: this.options.log,
    });
    await page.start();
    return page;
  }

  #pageScript(name: PageScriptName): Promise<string> {
    return readFile(join(this.options.pageScriptsDir, `${name}.js`), 'utf8');
  }
}
