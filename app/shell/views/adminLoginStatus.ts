import { join } from 'node:path';
import type { Cookie, Host } from '../../host/index.ts';
import { appendToLog } from '../../node/logFile.ts';
import type { ShellContext } from '../context.ts';
import { type AdminCookies, adminCookies, isSessionCookie } from './AdminCookies.ts';

const LOGIN_ID = 'moxtrel_login_id';

/** Tells on the bus whether the admin pages are logged in, and notes which cookies there are, without their values. */
export async function reportAdminLoginStatus({ host, bus, runtime }: ShellContext, cookies: AdminCookies) {
  try {
    const admin = await cookies.ofHost();
    noteCookies(join(runtime.userDataDir, 'admin_cookie_snapshot.log'), {
      persist_admin: admin.map(facts),
      default_session: (await host.session().cookies()).map(facts),
    });
    bus.notification('AdminLoginStatus', {
      loggedIn: admin.some((cookie) => (isSessionCookie(cookie) || cookie.name === LOGIN_ID) && isValid(cookie)),
      loginId: loginIdIn(admin),
      ts: Date.now(),
    });
  } catch {
    // The status is reported again after the next page load.
  }
}

/** Who is logged in on the admin pages. */
export async function adminLoginId(host: Pick<Host, 'session'>): Promise<string | null> {
  return loginIdIn(await adminCookies(host));
}

function loginIdIn(cookies: readonly Cookie[]): string | null {
  return cookies.find(({ name }) => name === LOGIN_ID)?.value ?? null;
}

/** A cookie that ends with the session says nothing about a login. */
function isValid({ expirationDate }: Cookie): boolean {
  return expirationDate !== undefined && expirationDate > Date.now() / 1000;
}

function facts({ name, domain, path, expirationDate, secure, httpOnly }: Cookie) {
  return { name, domain, path, expires: expirationDate, secure, httpOnly };
}

function noteCookies(file: string, snapshot: object): void {
  appendToLog(file, `[${new Date().toISOString()}] ${JSON.stringify(snapshot)}\n`);
}
