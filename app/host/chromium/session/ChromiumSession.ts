import type { Cookie, Download, HostSession, ResponseHeader, Unsubscribe } from '../../index.ts';
import { Listeners } from '../../Listeners.ts';
import type { ResponseRewrite } from '../page/ResponseRewriter.ts';
import { type Target, TargetGone } from '../protocol/Connection.ts';
import { changesBetween, fromBrowser, toBrowser } from './cookies.ts';

/** The browser reports no change of a cookie, so they are read again this often while somebody wants to know. */
const WATCH_MS = 1000;

/** The browser writes its cookies to the disk twice a minute, and at once when this many have changed. */
const CHANGES_THAT_ARE_WRITTEN = 512;
/** No site's: they only make the browser write. */
const isOwn = ({ domain }: Cookie) => /^flush-\d+\.invalid$/.test(domain);

/** What a session needs of the pages that use it. */
export interface SessionPage {
  readonly target: Target;
  setUserAgent(userAgent: string): Promise<void>;
  updateRequests(): Promise<void>;
}

export interface SessionOptions {
  /** Opens an empty page that nobody sees, so that the store can be used without any other. */
  openKeeper(): Promise<Target>;
  /** Ends the browser, which writes all it has kept. */
  endBrowser(): Promise<void>;
  log(message: string): void;
}

/** A cookie store, with the rules that hold for all pages that use it. */
export class ChromiumSession implements HostSession {
  userAgent: string | undefined;
  responseRewrite: ResponseRewrite | undefined;
  readonly #pages = new Set<SessionPage>();
  readonly #downloadListeners = new Set<(download: Download) => Promise<void>>();
  readonly #changed = new Listeners<[cookie: Cookie, removed: boolean]>();
  #keeper: Promise<Target> | undefined;
  /** The cookies as last read. They outlive the windows: the last ones are asked for while the application quits. */
  #known: readonly Cookie[] | undefined;
  #watch: NodeJS.Timeout | undefined;

  constructor(
    readonly partition: string | undefined,
    /** The browser's name for it. */
    readonly store: string,
    private readonly options: SessionOptions,
  ) {}

  addPage(page: SessionPage): void {
    this.#pages.add(page);
    page.target.onGone(() => this.#pages.delete(page));
  }

  async cookies(address?: string): Promise<Cookie[]> {
    try {
      if (address === undefined) return [...(await this.#readAll())];
      await this.#readAll();
      const { cookies } = await this.#ask((target) => target.send('Network.getCookies', { urls: [address] }));
      return cookies.map(fromBrowser);
    } catch (error) {
      if (!(error instanceof TargetGone) || !this.#known) throw error;
      return this.#known.filter((cookie) => address === undefined || isSentTo(cookie, new URL(address)));
    }
  }

  async setCookie(address: string, cookie: Omit<Cookie, 'domain'> & { domain?: string }): Promise<void> {
    const { success } = await this.#ask((target) => target.send('Network.setCookie', toBrowser(address, cookie)));
    if (!success) throw new Error(`The browser refused the cookie ${cookie.name} of ${address}`);
    await this.#readAll();
  }

  async removeCookie(address: string, name: string): Promise<void> {
    await this.#ask(async (target) => {
      const { cookies } = await target.send('Network.getCookies', { urls: [address] });
      const named = cookies.filter((cookie) => cookie.name === name);
      await Promise.all(
        named.map(({ domain, path, partitionKey }) =>
          target.send('Network.deleteCookies', { name, domain, path, ...(partitionKey && { partitionKey }) }),
        ),
      );
    });
    await this.#readAll();
  }

  onCookieChanged(listener: (cookie: Cookie, removed: boolean) => void): Unsubscribe {
    const end = this.#changed.add(listener);
    // What is there now is no change. When it can't be read, the next reading is the first.
    this.#readAll().catch(() => undefined);
    this.#watch ??= setInterval(() => {
      // Without a page nothing but this session changes the cookies.
      // A reading that fails comes at the end of the last page, and then there is no other.
      if (this.#changed.count > 0 && this.#pages.size > 0) this.#readAll().catch(() => undefined);
    }, WATCH_MS).unref();
    return end;
  }

  async flush(): Promise<void> {
    const cookies = Array.from({ length: CHANGES_THAT_ARE_WRITTEN }, (_, index) => ({
      url: `https://flush-${index}.invalid/`,
      name: 'flush',
      value: '',
    }));
    const at = (expires: number) => cookies.map((cookie) => ({ ...cookie, expires }));
    try {
      await this.#ask(async (target) => {
        await target.send('Network.setCookies', { cookies: at(Date.now() / 1000 + 60) });
        await target.send('Network.setCookies', { cookies: at(1) });
      });
    } catch (error) {
      if (!(error instanceof TargetGone)) throw error;
      // The last window has closed, and nobody needs the browser any more.
      await this.options.endBrowser();
    }
  }

  async clearCaches(): Promise<void> {
    await this.#ask(async (target) => {
      await target.send('Network.clearBrowserCache');
      await target.send('Storage.clearDataForOrigin', {
        origin: '*',
        storageTypes: 'shader_cache,cache_storage,service_workers',
      });
    });
  }

  setUserAgent(userAgent: string): void {
    this.userAgent = userAgent;
    this.#tellPages((page) => page.setUserAgent(userAgent));
  }

  setResponseRewrite(
    matches: (address: string) => boolean,
    rewrite: (headers: readonly ResponseHeader[]) => ResponseHeader[],
  ): void {
    this.responseRewrite = { matches, rewrite };
    this.#tellPages((page) => page.updateRequests());
  }

  onDownload(listener: (download: Download) => Promise<void>): Unsubscribe {
    this.#downloadListeners.add(listener);
    return () => void this.#downloadListeners.delete(listener);
  }

  /** Resolves when nobody needs the download any more. */
  async takeDownload(download: Download): Promise<void> {
    await Promise.all([...this.#downloadListeners].map((listener) => listener(download)));
  }

  #tellPages(tell: (page: SessionPage) => Promise<void>): void {
    for (const page of this.#pages) {
      tell(page).catch((error) => {
        if (!(error instanceof TargetGone))
          this.options.log(`A page could not be told of its session's rules: ${error}`);
      });
    }
  }

  async #readAll(): Promise<readonly Cookie[]> {
    const { cookies } = await this.#ask((target) => target.send('Network.getAllCookies'));
    const before = this.#known;
    const now = cookies.map(fromBrowser).filter((cookie) => !isOwn(cookie));
    this.#known = now;
    if (before) for (const { cookie, removed } of changesBetween(before, now)) this.#changed.emit(cookie, removed);
    return now;
  }

  /** Any page of this store will do. */
  async #ask<T>(question: (target: Target) => Promise<T>): Promise<T> {
    const [page] = this.#pages;
    if (page) {
      try {
        return await question(page.target);
      } catch (error) {
        if (!(error instanceof TargetGone)) throw error;
      }
    }
    this.#keeper ??= this.options.openKeeper();
    try {
      return await question(await this.#keeper);
    } catch (error) {
      if (error instanceof TargetGone) this.#keeper = undefined;
      throw error;
    }
  }
}

function isSentTo({ domain, path, secure }: Cookie, { protocol, hostname, pathname }: URL): boolean {
  const ofHost = domain.startsWith('.') ? `.${hostname}`.endsWith(domain) : hostname === domain;
  const ofPath = pathname === path || pathname.startsWith(path.endsWith('/') ? path : `${path}/`);
  return ofHost && ofPath && (!secure || protocol === 'https:');
}
