/*
 * Keeps the cookies, user agent and header rule of one browser partition and counts the requests
 * to flush or clear caches. Cookies live in `jar`; setting or removing one changes the jar first
 * and then tells the listeners, with a flag that is true for a removal. Removal finds its
 * candidates through the same address matching that reading uses.
 */
import type { Cookie, Download, HostSession, ResponseHeader } from '../index.ts';
import { Listeners } from '../Listeners.ts';

export class MemorySession implements HostSession {
  readonly jar: Cookie[] = [];
  userAgent = '';
  flushes = 0;
  cachesCleared = 0;

  readonly #cookieChanged = new Listeners<[Cookie, boolean]>();
  readonly onCookieChanged = this.#cookieChanged.add;
  /** The page downloads something. */
  readonly download = new Listeners<[Download]>();
  readonly onDownload = this.download.add;
  #rewrite: ((address: string, headers: readonly ResponseHeader[]) => readonly ResponseHeader[]) | null = null;

  constructor(readonly partition: string | undefined) {}

  async cookies(address?: string): Promise<Cookie[]> {
    if (!address) return [...this.jar];
    const { hostname, pathname, protocol } = new URL(address);
    // A domain with a leading dot covers the host and its subdomains. For `.shop.test`, the host
    // `shop.test` becomes `.shop.test` and matches, as does `my.shop.test`, but `.myshop.test`
    // does not end that way. A domain without the dot needs the exact host.
    return this.jar.filter(
      (cookie) =>
        (cookie.domain.startsWith('.') ? `.${hostname}`.endsWith(cookie.domain) : hostname === cookie.domain) &&
        pathname.startsWith(cookie.path) &&
        (!cookie.secure || protocol === 'https:'),
    );
  }

  async setCookie(address: string, cookie: Omit<Cookie, 'domain'> & { domain?: string }): Promise<void> {
    // Without a domain the cookie belongs to the exact host of the address, so subdomains don't
    // get it. The address is parsed only in that case.
    const added: Cookie = { ...cookie, domain: cookie.domain ?? new URL(address).hostname };
    const place = this.jar.findIndex(
      ({ name, domain, path }) => name === added.name && domain === added.domain && path === added.path,
    );
    if (place === -1) this.jar.push(added);
    else this.jar[place] = added;
    this.#cookieChanged.emit(added, false);
  }

  async removeCookie(address: string, name: string): Promise<void> {
    // `cookies` returns a new array, so cutting entries out of `jar` does not disturb this loop.
    // The array holds the jar's own objects, which is why `indexOf` finds them.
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
    // One rule is held at a time: a second call replaces the first. Addresses that don't match get
    // their headers back untouched.
    this.#rewrite = (address, headers) => (matches(address) ? rewrite(headers) : headers);
  }

  /** The headers that the browser reads when a server sends these. */
  receive(address: string, headers: readonly ResponseHeader[]): readonly ResponseHeader[] {
    return this.#rewrite ? this.#rewrite(address, headers) : headers;
  }
}
