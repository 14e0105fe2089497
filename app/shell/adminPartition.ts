import type { ResponseHeader } from '../host/index.ts';
import { webService } from '../shared/webService.ts';
import type { ShellContext, Views } from './context.ts';
import { VIEW_USER_AGENT } from './views/outside.ts';

/** Gets the admin pages' cookie store ready before any of them is opened. */
export async function prepareAdminPartition({ host }: ShellContext, views: Views): Promise<void> {
  const session = host.session('persist:admin');
  session.setUserAgent(VIEW_USER_AGENT);
  session.setResponseRewrite(isOfWebService, (headers) => headers.map(withUsableCookie));
  if ((await session.cookies(webService.origin)).length === 0) await views.restoreAdminCookieBackup();
}

function isOfWebService(address: string): boolean {
  const { hostname } = new URL(address);
  return `.${hostname}`.endsWith(`.${webService.cookieDomain}`);
}

function withUsableCookie({ name, value }: ResponseHeader): ResponseHeader {
  return { name, value: name.toLowerCase() === 'set-cookie' ? usableEverywhere(value) : value };
}

/** The admin pages work across several hosts, so their cookies must travel with requests from another site. */
export function usableEverywhere(cookie: string): string {
  const open = cookie.replace(/; *SameSite=(Strict|Lax|None)/gi, '');
  return `${open}${/secure/i.test(open) ? '' : '; Secure'}; SameSite=None`;
}
