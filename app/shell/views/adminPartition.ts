import type { HostSession, ResponseHeader } from '../../host/index.ts';
import { webService } from '../../shared/webService.ts';
import { VIEW_USER_AGENT } from './outside.ts';

export const ADMIN_PARTITION = 'persist:admin';

/** Sets the rules of the admin pages' cookie store. */
export function prepareAdminPartition(session: HostSession): void {
  session.setUserAgent(VIEW_USER_AGENT);
  session.setResponseRewrite(isOfWebService, (headers) => headers.map(withUsableCookie));
}

function isOfWebService(address: string): boolean {
  const { hostname } = new URL(address);
  return `.${hostname}`.endsWith(`.${webService.cookieDomain}`);
}

function withUsableCookie({ name, value }: ResponseHeader): ResponseHeader {
  return { name, value: name.toLowerCase() === 'set-cookie' ? usableEverywhere(value) : value };
}

/** The admin pages work across several hosts, so their cookies must travel with requests from another site. */
function usableEverywhere(cookie: string): string {
  const open = cookie.replace(/; *SameSite=(Strict|Lax|None)/gi, '');
  // The word may also stand in the cookie's own name or value.
  return `${open}${/; *secure *(;|$)/i.test(open) ? '' : '; Secure'}; SameSite=None`;
}
