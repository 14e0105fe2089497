import { messageOf } from '../../shared/errors.ts';
import { config } from '../../shared/mediator/Config.ts';
import { StallGuard } from '../base/StallGuard.ts';

/** In bytes. A list of ten thousand files is shorter. */
const LONGEST_ANSWER = 64 * 1024 ** 2;

export interface WebAnswer {
  readonly ok: boolean;
  readonly status: number;
  readonly statusText: string;
  readonly text: string;
}

/** Whether the same request may be taken a little later; it got no status where nobody answered. */
export function isWorthRepeating(status: number | null): boolean {
  return status === null || status >= 500 || status === 408 || status === 429;
}

/**
 * Every question to the web service is a record, and so is its answer. It fails when a page answers in its place, as
 * during maintenance: the web service then knows nothing of what it was told.
 */
export function postRecord(address: string, record: object): Promise<WebAnswer> {
  const request = { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(record) };
  return withReply(address, request, async ({ ok, status, statusText }, body) => {
    const pieces: Uint8Array[] = [];
    let size = 0;
    for await (const piece of body) {
      size += piece.length;
      if (size > LONGEST_ANSWER) throw new Error('The answer is too long');
      pieces.push(piece);
    }
    const text = Buffer.concat(pieces).toString('utf8');
    if (ok && /^\s*</.test(text)) throw new Error('A page has answered in place of the web service');
    return { ok, status, statusText, text };
  });
}

/**
 * Hands over the reply to a request. It fails when nothing arrives for a while, and takes as long as it needs otherwise:
 * nobody knows how long a large file is on its way.
 */
export async function withReply<T>(
  address: string,
  request: RequestInit,
  use: (reply: Response, body: AsyncIterable<Uint8Array>) => Promise<T>,
): Promise<T> {
  const stall = new StallGuard(config.webStallMs);
  let reply: Response | undefined;
  try {
    // An address that is none is not repeated in the failure: signed ones are secret.
    reply = await fetch(new URL(address), { ...request, signal: stall.signal }).catch(failWithReason);
    return await use(reply, arriving(reply, stall));
  } finally {
    stall.end();
    await reply?.body?.cancel().catch(() => undefined); // What nobody has read would keep the line busy.
  }
}

async function* arriving({ body }: Response, stall: StallGuard): AsyncGenerator<Uint8Array> {
  const reader = body?.getReader();
  if (!reader) return;
  try {
    for (;;) {
      const { done, value } = await reader.read().catch(failWithReason);
      if (done) return;
      stall.restart();
      yield value;
    }
  } finally {
    reader.releaseLock();
  }
}

/** What is thrown says only that it failed; the reason lies below. */
function failWithReason(error: Error): never {
  throw new Error(messageOf(error.cause ?? error), { cause: error });
}
