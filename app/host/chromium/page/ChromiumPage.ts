import { APP_ORIGIN, originOf } from '../../../shared/address.ts';
import type { HostPage, PageOptions, PageScriptName, Unsubscribe, WindowOpenDecision } from '../../index.ts';
import { Listeners } from '../../Listeners.ts';
import type { Channels } from '../Channels.ts';
import { giveInputMethod } from '../inpage/inputMethod.ts';
import { watchMenuKeys } from '../inpage/keys.ts';
import { stayOnTheNetwork } from '../inpage/navigation.ts';
import { withNamingHelpers } from '../inpage/script.ts';
import type { MenuCommand } from '../menuKeys.ts';
import { type Target, TargetGone } from '../protocol/Connection.ts';
import type { ChromiumSession, SessionPage } from '../session/ChromiumSession.ts';
import type { Downloads } from '../session/Downloads.ts';
import type { ShellFrame } from '../shell/ShellWindow.ts';
import { PageLink } from './PageLink.ts';
import type { Parcels } from './Parcels.ts';
import { Requests } from './Requests.ts';

export interface PageContext {
  readonly appDir: string;
  readonly channels: Channels;
  readonly session: ChromiumSession;
  readonly parcels: Parcels;
  readonly downloads: Downloads;
  pageScript(name: PageScriptName): Promise<string>;
  /** What the keys of the application's menu do. */
  readonly menuKeys: Readonly<Record<string, MenuCommand>>;
  menuCommand(page: ChromiumPage, command: MenuCommand): void;
  openDeveloperTools(target: Target): Promise<void>;
  /** Stands in for a document that the network does not bring. */
  unreachablePage(): string | undefined;
  /** A page may open a window of its own. */
  openChild(opener: ChromiumPage, address: string, script: PageScriptName | undefined): void;
  log(message: string): void;
}

/** Names a world of scripts beside the page, and in it the way to tell of a key. */
const MENU_KEY = 'hostMenuKey';

const CALM_BETWEEN_CRASHES_MS = 10_000;

let lastId = 0;

/** A page in a controlled frame. */
export class ChromiumPage implements HostPage, SessionPage {
  readonly id = ++lastId;
  url = '';
  readonly session: ChromiumSession;
  readonly #link: PageLink;
  readonly #requests: Requests;
  readonly #loaded = new Listeners<[]>();
  readonly #navigating = new Listeners<[target: string]>();
  readonly #stoppedLoading = new Listeners<[]>();
  readonly #destroyed = new Listeners<[]>();
  /** Frames whose document is one of the application's own. */
  readonly #ownFrames = new Set<string>();
  #navigationRule: (target: string, current: string) => boolean = () => true;
  windowOpenRule: (address: string) => WindowOpenDecision = () => ({ action: 'deny' });
  /** The address that the application itself is loading: no rule for the page's own navigation holds it back. */
  #loading: string | null = null;
  /** The browser's names for the documents that it has begun to load here, in their order. */
  readonly #begun: string[] = [];
  /** The latest of them that is there as a whole. */
  #lastComplete = -1;
  #lastCrash = Number.NEGATIVE_INFINITY;

  constructor(
    readonly frame: ShellFrame,
    readonly options: PageOptions,
    private readonly context: PageContext,
  ) {
    this.session = context.session;
    const { target } = frame;
    this.#link = new PageLink(target, {
      request: (source, channel, args) => context.channels.request({ page: this, ...source }, channel, args),
      message: (source, channel, payload) => context.channels.message({ page: this, ...source }, channel, payload),
      parcels: context.parcels,
      log: context.log,
    });
    this.#requests = new Requests(target, {
      appDir: context.appDir,
      ownFilesFor: (frameId, isDocument) => this.#maySeeOwnFiles(frameId, isDocument),
      mayNavigate: (address) => address === this.#loading || this.#navigationRule(address, this.url),
      responseRewrite: () => context.session.responseRewrite,
      unreachablePage: context.unreachablePage,
      log: context.log,
    });
    this.#follow();
  }

  get destroyed(): boolean {
    return this.target.gone;
  }

  get target(): Target {
    return this.frame.target;
  }

  /** Prepares the frame before anything is loaded in it. */
  async start(): Promise<void> {
    const { target } = this;
    const { script, arguments: given = {} } = this.options;
    const userAgent = this.options.userAgent ?? this.session.userAgent;
    const source = script && (await this.context.pageScript(script));
    await Promise.all([
      target.send('Page.enable'),
      target.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      target.send('Runtime.enable'),
      this.#requests.watch(),
      ...this.#setBackground(),
      ...this.#workBesidePage(),
      ...(userAgent ? [target.send('Emulation.setUserAgentOverride', { userAgent })] : []),
      ...(source ? this.#link.install(source, given) : []),
    ]);
    this.session.addPage(this);
  }

  async setUserAgent(userAgent: string): Promise<void> {
    if (this.options.userAgent) return;
    await this.target.send('Emulation.setUserAgentOverride', { userAgent });
  }

  async updateRequests(): Promise<void> {
    await this.#requests.watch();
  }

  async load(address: string): Promise<void> {
    await this.#loadOurselves(address, async () => {
      const { errorText, loaderId } = await this.target.send('Page.navigate', { url: address });
      if (errorText) throw new Error(`${address} could not be loaded: ${errorText}`);
      // Without a loader only the part after # has changed.
      if (loaderId) await this.#untilComplete(this.#begun.indexOf(loaderId));
    });
  }

  async reload({ ignoreCache = false }: { ignoreCache?: boolean } = {}): Promise<void> {
    if (ignoreCache) await this.target.send('Network.setCacheDisabled', { cacheDisabled: true });
    await this.#loadOurselves(this.url, async () => {
      const next = this.#begun.length;
      await this.frame.reload();
      await this.#untilComplete(next);
    });
    if (ignoreCache) await this.target.send('Network.setCacheDisabled', { cacheDisabled: false });
  }

  async #loadOurselves(address: string, load: () => Promise<void>): Promise<void> {
    this.#loading = requested(address);
    try {
      await load();
    } finally {
      if (this.#loading === requested(address)) this.#loading = null;
    }
  }

  /** Waits for one of the documents begun, or for another that has taken its place. On a busy machine earlier ones end late. */
  #untilComplete(begun: number): Promise<void> {
    return new Promise((resolve, reject) => {
      const look = () => {
        if (this.#lastComplete >= begun) resolve();
        else if (this.destroyed) reject(new TargetGone(`${this.url} was not loaded: the page has gone`));
        else return;
        for (const end of ends) end();
      };
      const ends = [this.#loaded.add(look), this.#destroyed.add(look)];
      look();
    });
  }

  send(channel: string, payload: unknown): void {
    if (!this.destroyed) this.#link.push(channel, payload);
  }

  async insertStyle(css: string): Promise<void> {
    await this.runScript(
      `{ const sheet = new CSSStyleSheet(); sheet.replaceSync(${JSON.stringify(css)}); document.adoptedStyleSheets.push(sheet); }`,
    );
  }

  async runScript(script: string): Promise<unknown> {
    const { result, exceptionDetails } = await this.target.send('Runtime.evaluate', {
      expression: script,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  openDeveloperTools(): Promise<void> {
    return this.context.openDeveloperTools(this.target);
  }

  setNavigationRule(rule: (target: string, current: string) => boolean): void {
    this.#navigationRule = rule;
  }

  setWindowOpenRule(rule: (address: string) => WindowOpenDecision): void {
    this.windowOpenRule = rule;
  }

  onLoaded(listener: () => void): Unsubscribe {
    return this.#loaded.add(listener);
  }

  onNavigating(listener: (target: string) => void): Unsubscribe {
    return this.#navigating.add(listener);
  }

  onStoppedLoading(listener: () => void): Unsubscribe {
    return this.#stoppedLoading.add(listener);
  }

  onDestroyed(listener: () => void): Unsubscribe {
    return this.#destroyed.add(listener);
  }

  async destroy(): Promise<void> {
    if (!this.destroyed) await this.frame.remove();
  }

  #follow(): void {
    const { target } = this;
    target.on('Page.frameNavigated', ({ frame }) => {
      if (originOf(frame.url) !== APP_ORIGIN) this.#ownFrames.delete(frame.id);
      if (frame.id !== target.id) return;
      this.url = frame.url + (frame.urlFragment ?? '');
    });
    target.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === target.id) this.url = url;
    });
    target.on('Page.frameStartedNavigating', ({ frameId, loaderId, url, navigationType }) => {
      if (frameId !== target.id || /sameDocument/i.test(navigationType)) return;
      this.#begun.push(loaderId);
      this.#navigating.emit(url);
    });
    target.on('Page.lifecycleEvent', ({ frameId, loaderId, name }) => {
      if (frameId !== target.id || name !== 'load') return;
      this.#lastComplete = Math.max(this.#lastComplete, this.#begun.indexOf(loaderId));
      this.#loaded.emit();
    });
    target.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === target.id) this.#stoppedLoading.emit();
    });
    target.on('Inspector.targetCrashed', () => this.#recover());
    target.onGone(() => this.#destroyed.emit());
    target.on('Page.downloadWillBegin', (begun) => {
      const { downloads, log } = this.context;
      const ended = downloads.handOver(begun, (download) => this.session.takeDownload(download));
      ended.catch((error) => log(`A download failed: ${error}`));
    });
    this.frame.newWindow.add((address) => {
      const decision = this.windowOpenRule(address);
      if (decision.action === 'child') this.context.openChild(this, address, decision.script);
    });
  }

  /** Loads a crashed page again, unless it crashes over and over. */
  #recover(): void {
    const wasSoon = performance.now() - this.#lastCrash < CALM_BETWEEN_CRASHES_MS;
    this.#lastCrash = performance.now();
    this.context.log(`The page ${this.url} has crashed${wasSoon ? ' again' : ' and is loaded again'}.`);
    if (!wasSoon) this.load(this.url).catch((error) => this.context.log(`${error}`));
  }

  /** What shows where the page paints nothing; a colour such as #1a2b3c. */
  #setBackground(): Promise<unknown>[] {
    const [, r, g, b] = /^#(..)(..)(..)$/.exec(this.options.background ?? '') ?? [];
    if (!r || !g || !b) return [];
    const [red, green, blue] = [r, g, b].map((hex) => Number.parseInt(hex, 16)) as [number, number, number];
    const color = { r: red, g: green, b: blue };
    return [this.target.send('Emulation.setDefaultBackgroundColorOverride', { color })];
  }

  /** Scripts in a world of their own: the page can't reach them. */
  #workBesidePage(): Promise<unknown>[] {
    const { target, context } = this;
    target.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === MENU_KEY) context.menuCommand(this, payload as MenuCommand);
    });
    const scripts = [
      `(${watchMenuKeys})(globalThis, ${MENU_KEY}, ${JSON.stringify(context.menuKeys)});`,
      `(${stayOnTheNetwork})(globalThis, ${JSON.stringify(APP_ORIGIN)});`,
      `(${giveInputMethod})(globalThis);`,
    ];
    return [
      target.send('Runtime.addBinding', { name: MENU_KEY, executionContextName: MENU_KEY }),
      target.send('Page.addScriptToEvaluateOnNewDocument', {
        source: withNamingHelpers(scripts.join('\n')),
        worldName: MENU_KEY,
      }),
    ];
  }

  /** Own files are for own pages, and those open only where the application loads them, never by a link. */
  #maySeeOwnFiles(frameId: string, isDocument: boolean): boolean {
    const ofOwnPage = this.#ownFrames.has(frameId) || (isDocument && this.#ownFrames.has(this.target.id));
    const loadedByUs = isDocument && this.#loading !== null && originOf(this.#loading) === APP_ORIGIN;
    if (!ofOwnPage && !loadedByUs) return false;
    if (isDocument) this.#ownFrames.add(frameId);
    return true;
  }
}

/** The address as the browser will ask for it. */
function requested(address: string): string {
  return URL.canParse(address) ? new URL(address).href.split('#', 1)[0]! : address;
}
