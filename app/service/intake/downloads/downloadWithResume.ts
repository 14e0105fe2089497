import { once } from 'node:events';
import { createWriteStream } from 'node:fs';
import { open, rm, stat } from 'node:fs/promises';
import { finished } from 'node:stream/promises';
import { withReply } from '../webRequest.ts';

const WRITE_AHEAD_BYTES = 1024 ** 2;

/**
 * Fetches a file. What an earlier attempt left in it is continued, where the server gives the rest exactly from there;
 * a failure leaves what has arrived for the next attempt. During maintenance a page may come in place of the file, which
 * only a file that may be a page itself is taken for.
 */
export async function downloadWithResume(address: string, path: string, mayBePage = false): Promise<void> {
  const present = await sizeOf(path);
  if (present > 0 && (await fetchInto(path, address, present, mayBePage))) return;
  if (present > 0) await rm(path, { force: true }).catch(() => undefined); // It is written from its start anyhow.
  await fetchInto(path, address, 0, mayBePage);
}

/** False when the server can't go on from there. */
function fetchInto(path: string, address: string, present: number, mayBePage: boolean): Promise<boolean> {
  // A compressed answer would have another length than the file.
  const headers = { 'Accept-Encoding': 'identity', ...(present > 0 && { Range: `bytes=${present}-` }) };
  return withReply(address, { headers }, async (reply, body) => {
    const isPart = present > 0 && reply.status === 206;
    const range = isPart ? rangeOf(reply) : null;
    if (present > 0 && reply.status === 416) return false;
    if (isPart && (range?.first !== present || isCompressed(reply))) return false;
    if (!reply.ok) throw new Error(`intake download HTTP ${reply.status} ${reply.statusText}`);
    if (!reply.body) throw new Error('intake download: empty body');

    await write(body, path, isPart ? 'a' : 'w');
    const size = await sizeOf(path);
    const total = isPart ? range!.total : lengthOf(reply);
    if (total !== null && size !== total) throw new Error(`intake download incomplete: ${size}/${total}`);
    if (!mayBePage && isPage(reply) && (await beginsWith(path, '<'))) {
      await rm(path, { force: true });
      throw new Error('A page has come in place of the file');
    }
    return true;
  });
}

/** On disk when it is done: the web service forgets a file as soon as it is reported as fetched. */
async function write(body: AsyncIterable<Uint8Array>, path: string, flags: 'a' | 'w'): Promise<void> {
  const file = createWriteStream(path, { flags, flush: true, highWaterMark: WRITE_AHEAD_BYTES });
  const written = finished(file); // Fails as soon as the disk is full.
  written.catch(() => undefined); // It is asked below.
  try {
    for await (const piece of body) if (!file.write(piece)) await Promise.race([once(file, 'drain'), written]);
  } finally {
    file.end(); // Also after a failure: the next attempt goes on from what has arrived.
    await written;
  }
}

function rangeOf({ headers }: Response): { first: number; total: number | null } | null {
  const match = /^bytes\s+(\d+)-\d+\/(\d+|\*)$/i.exec(headers.get('content-range')?.trim() ?? '');
  return match && { first: Number(match[1]), total: match[2] === '*' ? null : Number(match[2]) };
}

/** Of the whole file; null when the server doesn't say. */
function lengthOf(reply: Response): number | null {
  const length = reply.headers.get('content-length');
  return length === null || isCompressed(reply) ? null : Number(length);
}

function isCompressed({ headers }: Response): boolean {
  return !['', 'identity'].includes(headers.get('content-encoding')?.toLowerCase() ?? '');
}

function isPage({ headers }: Response): boolean {
  return headers.get('content-type')?.toLowerCase().startsWith('text/html') ?? false;
}

async function beginsWith(path: string, sign: string): Promise<boolean> {
  const file = await open(path);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(100), 0, 100, 0).finally(() => file.close());
  return buffer.toString('utf8', 0, bytesRead).trimStart().startsWith(sign);
}

async function sizeOf(path: string): Promise<number> {
  const found = await stat(path).catch(() => null);
  return found?.size ?? 0;
}
