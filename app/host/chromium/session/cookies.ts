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

/** The cookie that a server sets with this header, or null when the header sets none. */
export function cookieFromHeader(address: string, header: string): Protocol.Network.SetCookieRequest | null {
  const [pair = '', ...attributes] = header.split(';').map((part) => part.trim());
  const [name, value] = halves(pair);
  if (!pair.includes('=')) return null;
  const given = new Map(attributes.map(halves).map(([key, content]) => [key.toLowerCase(), content]));
  const sameSite = given.get('samesite')?.toLowerCase();
  const expires = expiryOf(given);
  return {
    url: address,
    name,
    value,
    secure: given.has('secure'),
    httpOnly: given.has('httponly'),
    ...(given.get('domain') && { domain: given.get('domain')! }),
    ...(given.get('path')?.startsWith('/') && { path: given.get('path')! }),
    ...(expires !== undefined && { expires }),
    ...((sameSite === 'strict' && { sameSite: 'Strict' }) ||
      (sameSite === 'lax' && { sameSite: 'Lax' }) ||
      (sameSite === 'none' && { sameSite: 'None' })),
  };
}

/** Seconds since 1970; for a cookie that shall go, a moment long past. */
function expiryOf(attributes: ReadonlyMap<string, string>): number | undefined {
  const age = attributes.get('max-age');
  if (age && /^-?\d+$/.test(age)) return Number(age) > 0 ? Date.now() / 1000 + Number(age) : 1;
  const date = Date.parse(attributes.get('expires') ?? '');
  return Number.isNaN(date) ? undefined : Math.max(1, date / 1000);
}

function halves(text: string): [string, string] {
  const middle = text.indexOf('=');
  return middle < 0 ? [text, ''] : [text.slice(0, middle).trim(), text.slice(middle + 1).trim()];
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
