import type { Protocol } from 'devtools-protocol';
import type { Cookie } from '../../index.ts';

const SAME_SITE = { Strict: 'strict', Lax: 'lax', None: 'no_restriction' } as const;
const SAME_SITE_OF_BROWSER = { strict: 'Strict', lax: 'Lax', no_restriction: 'None' } as const;

export function fromBrowser(cookie: Protocol.Network.Cookie): Cookie {
  const { name, value, domain, path, secure, httpOnly, session, expires, sameSite } = cookie;
  return {
    name,
    value,
    domain,
    path,
    secure,
    httpOnly,
    ...(!session && { expirationDate: expires }),
    sameSite: sameSite ? SAME_SITE[sameSite] : 'unspecified',
  };
}

export function toBrowser(
  address: string,
  cookie: Omit<Cookie, 'domain'> & { domain?: string },
): Protocol.Network.SetCookieRequest {
  const { name, value, domain, path, secure, httpOnly, expirationDate, sameSite } = cookie;
  return {
    url: address,
    name,
    value,
    path,
    secure,
    httpOnly,
    // Without the leading dot the cookie belongs to the address's host alone, and the browser wants no domain.
    ...(domain?.startsWith('.') && { domain }),
    ...(expirationDate !== undefined && { expires: expirationDate }),
    ...(sameSite !== 'unspecified' && { sameSite: SAME_SITE_OF_BROWSER[sameSite] }),
  };
}

export interface CookieChange {
  readonly cookie: Cookie;
  readonly removed: boolean;
}

/** What happened to the cookies between two readings of them. */
export function changesBetween(before: readonly Cookie[], after: readonly Cookie[]): CookieChange[] {
  const old = new Map(before.map((cookie) => [identity(cookie), cookie]));
  const kept = new Set(after.map(identity));
  const gone = before.filter((cookie) => !kept.has(identity(cookie)));
  const changed = after.filter((cookie) => JSON.stringify(cookie) !== JSON.stringify(old.get(identity(cookie))));
  return [
    ...gone.map((cookie) => ({ cookie, removed: true })),
    ...changed.map((cookie) => ({ cookie, removed: false })),
  ];
}

function identity({ name, domain, path }: Cookie): string {
  return `${name};${domain};${path}`;
}
