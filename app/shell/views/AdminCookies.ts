import { rm } from 'node:fs/promises';
import type { Cookie, Host, HostSession, Unsubscribe } from '../../host/index.ts';
import { readWhenFree, replaceFile } from '../../node/files.ts';
import { SerialQueue } from '../../shared/serial.ts';
import { webService } from '../../shared/webService.ts';
import { ADMIN_PARTITION } from './adminPartition.ts';

const SESSION_COOKIES = ['wordpress_logged_in_', 'wordpress_sec_'];
const LOGIN_COOKIES = ['moxtrel_login_id', 'moxtrelLogin'];

type SavedCookie = Omit<Cookie, 'sameSite'> & { sameSite?: Cookie['sameSite'] };

/**
 * The login of the web service's admin pages. It outlives a restart in a copy that only the same user on the
 * same computer can read. Copies are written and deleted one after another, so that a slow save can't bring
 * back a login that the user has ended meanwhile.
 */
export class AdminCookies {
  readonly #steps = new SerialQueue();
  #ready: Promise<void> | undefined;

  constructor(
    private readonly host: Host,
    private readonly backupFile: string,
  ) {}

  get session(): HostSession {
    return this.host.session(ADMIN_PARTITION);
  }

  ofHost(): Promise<Cookie[]> {
    return adminCookies(this.host);
  }

  /** Resolves when the login of the last run is there, also if the browser has lost it meanwhile. */
  ready(): Promise<void> {
    this.#ready ??= this.bringBackLost().catch(() => undefined); // The user can log in once more.
    return this.#ready;
  }

  /** Answers whether there was a login to keep, and it is kept. */
  save(): Promise<boolean> {
    return this.#steps.run(() => this.writeBackup()).catch(() => false);
  }

  /** Answers whether at least one cookie came back. */
  restore(): Promise<boolean> {
    return this.#steps.run(() => this.readBackup()).catch(() => false);
  }

  /** Ends the login, here and in the copy. */
  async clear(): Promise<void> {
    try {
      for (const cookie of await this.ofHost()) await this.session.removeCookie(addressOf(cookie), cookie.name);
    } finally {
      await this.#steps.run(() => this.deleteBackup());
    }
  }

  /** Keeps the copy in step with the login for as long as the admin pages are on show. */
  watch(): Unsubscribe {
    return this.session.onCookieChanged((cookie, removed) => {
      if (!isLoginCookie(cookie) || !isWithin(cookie.domain, webService.cookieDomain)) return;
      this.follow(removed).catch(() => undefined); // The copy is written once more before the application quits.
    });
  }

  private async bringBackLost(): Promise<void> {
    if ((await this.ofHost()).length === 0) await this.restore();
  }

  private async follow(removed: boolean): Promise<void> {
    if (!removed) await this.session.flush();
    else if (!(await this.ofHost()).some(isSessionCookie)) return this.#steps.run(() => this.deleteBackup());
    await this.save();
  }

  private async writeBackup(): Promise<boolean> {
    const login = (await this.ofHost()).filter(isLoginCookie);
    if (login.length === 0) return false;
    if (!(await this.host.protection.available())) {
      await this.deleteBackup();
      return false;
    }
    await replaceFile(this.backupFile, await this.host.protection.protect(JSON.stringify(login, null, 2)));
    return true;
  }

  private async readBackup(): Promise<boolean> {
    const content = await readWhenFree(this.backupFile);
    const inClear = parseCookies(content.toString());
    try {
      return await this.bringBack(inClear ?? parseCookies(await this.host.protection.unprotect(content)) ?? []);
    } finally {
      // Earlier versions left the login readable on the disk.
      if (inClear && !(await this.writeBackup().catch(() => false))) await this.deleteBackup();
    }
  }

  private async bringBack(cookies: readonly SavedCookie[]): Promise<boolean> {
    const now = Date.now() / 1000;
    const valid = cookies.filter(({ expirationDate }) => expirationDate === undefined || expirationDate >= now);
    for (const cookie of valid) {
      // Naming the domain would make a cookie of one host hold for its sub-domains too.
      const domain = isHostOnly(cookie.domain) ? undefined : cookie.domain;
      const sameSite = cookie.sameSite ?? 'no_restriction';
      await this.session.setCookie(addressOf(cookie), { ...cookie, domain, sameSite });
    }
    return valid.length > 0;
  }

  private deleteBackup(): Promise<void> {
    return rm(this.backupFile, { force: true });
  }
}

/** All cookies that the admin host gets from the admin view. */
export async function adminCookies(host: Pick<Host, 'session'>): Promise<Cookie[]> {
  const { hostname } = new URL(webService.origin);
  const cookies = await host.session(ADMIN_PARTITION).cookies();
  return cookies.filter(({ domain }) => (isHostOnly(domain) ? domain === hostname : isWithin(hostname, domain)));
}

export function isSessionCookie({ name }: Cookie): boolean {
  return SESSION_COOKIES.some((beginning) => name.startsWith(beginning));
}

function isLoginCookie(cookie: Cookie): boolean {
  return isSessionCookie(cookie) || LOGIN_COOKIES.includes(cookie.name);
}

function parseCookies(text: string): SavedCookie[] | null {
  try {
    const cookies = JSON.parse(text) as SavedCookie[];
    return Array.isArray(cookies) ? cookies : null;
  } catch {
    return null;
  }
}

function addressOf({ domain, path }: SavedCookie): string {
  return `https://${withoutDot(domain)}${path}`;
}

function isHostOnly(domain: string): boolean {
  return !domain.startsWith('.');
}

/** `www.example.org` lies within `example.org`; `myexample.org` does not. */
function isWithin(host: string, domain: string): boolean {
  return `.${withoutDot(host)}`.endsWith(`.${withoutDot(domain)}`);
}

function withoutDot(domain: string): string {
  return domain.replace(/^\./, '');
}
