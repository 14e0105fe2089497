import { messageOf } from '../../shared/errors.ts';

export interface Transport {
  /** For tests: unencrypted addresses of this computer are allowed too. */
  readonly allowLoopback?: boolean;
}

interface Request extends Transport {
  readonly signal?: AbortSignal;
  /** First and last byte; to the end of the file without a last. */
  readonly range?: readonly [first: number, last?: number];
}

const MOST_REDIRECTS = 5;

/** Fetches over https only, wherever the server sends us on to. */
export async function fetchSecurely(address: string, request: Request = {}): Promise<Response> {
  const { signal = null, range } = request;
  // A compressed answer would have other bytes than the file.
  const headers: Record<string, string> = { 'accept-encoding': 'identity', 'cache-control': 'no-cache' };
  if (range) headers['range'] = `bytes=${range[0]}-${range[1] ?? ''}`;

  let target = new URL(address);
  for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
    if (!isSecure(target, request)) throw new Error(`Releases come over https only, not from ${target.origin}`);
    const response = await fetch(target, { headers, signal, redirect: 'manual' }).catch((error: Error) => {
      throw new Error(`${target.host} can't be reached: ${messageOf(error.cause ?? error)}`);
    });
    const next = response.status >= 300 && response.status < 400 && response.headers.get('location');
    if (!next) return response;
    await response.body?.cancel();
    target = new URL(next, target);
  }
  throw new Error(`${target.host} sends us on for ever`);
}

function isSecure({ protocol, hostname }: URL, { allowLoopback = false }: Transport): boolean {
  return protocol === 'https:' || (allowLoopback && protocol === 'http:' && hostname === '127.0.0.1');
}
