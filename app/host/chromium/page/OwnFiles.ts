import { open, readFile } from 'node:fs/promises';
import { extname, join, normalize, sep } from 'node:path';
import { localFilePath } from '../../../shared/address.ts';

export interface FileAnswer {
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: Buffer;
}

const TYPES: Readonly<Record<string, string>> = {
  '.css': 'text/css; charset=utf-8',
  '.gif': 'image/gif',
  '.html': 'text/html; charset=utf-8',
  '.jpeg': 'image/jpeg',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.mjs': 'text/javascript; charset=utf-8',
  '.pdf': 'application/pdf',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
};

/** What one message to the browser can hold. Pages read larger files through `fetch`, which has no such limit. */
const LARGEST_BODY = 80 * 1024 * 1024;

/** Answers the addresses of the application's own origin: its pages from the application folder, and local files. */
export async function answerOwnAddress(
  appDir: string,
  address: string,
  range: string | undefined,
): Promise<FileAnswer> {
  try {
    const localFile = localFilePath(address);
    const path = localFile ?? applicationFile(appDir, address);
    const type = TYPES[extname(path).toLowerCase()] ?? 'application/octet-stream';
    return localFile === null ? whole(await readFile(path), type) : await part(path, type, range);
  } catch {
    return nothing(404); // No such file, or an address that names none.
  }
}

function applicationFile(appDir: string, address: string): string {
  const path = join(appDir, decodeURIComponent(new URL(address).pathname));
  if (!path.startsWith(normalize(appDir) + sep)) throw new Error(`${address} leads out of the application`);
  return path;
}

async function part(path: string, type: string, range: string | undefined): Promise<FileAnswer> {
  const file = await open(path);
  try {
    const { size } = await file.stat();
    const wanted = readRange(range, size);
    if (wanted === 'unsatisfiable') return { ...nothing(416), headers: { 'content-range': `bytes */${size}` } };
    const start = wanted?.start ?? 0;
    if (!wanted && size > LARGEST_BODY) return nothing(413);
    const length = Math.min((wanted?.end ?? size) - start, LARGEST_BODY);
    const body = Buffer.allocUnsafe(length);
    const { bytesRead } = await file.read(body, 0, length, start);
    const headers = { 'content-type': type, 'accept-ranges': 'bytes', 'cache-control': 'no-store' };
    if (!wanted && bytesRead === size) return { status: 200, headers, body };
    const end = start + bytesRead;
    return {
      status: 206,
      headers: { ...headers, 'content-range': `bytes ${start}-${end - 1}/${size}` },
      body: body.subarray(0, bytesRead),
    };
  } finally {
    await file.close();
  }
}

/** The bytes that a range header asks for, `end` excluded. A header we can't read means the whole file. */
function readRange(range: string | undefined, size: number): { start: number; end: number } | 'unsatisfiable' | null {
  const [, from, to] = /^bytes=(\d*)-(\d*)$/.exec(range ?? '') ?? [];
  if (from === undefined || to === undefined || (!from && !to)) return null;
  const start = from ? Number(from) : Math.max(0, size - Number(to));
  const end = from && to ? Math.min(size, Number(to) + 1) : size;
  return start < end ? { start, end } : 'unsatisfiable';
}

function whole(body: Buffer, type: string): FileAnswer {
  return { status: 200, headers: { 'content-type': type, 'cache-control': 'no-store' }, body };
}

function nothing(status: number): FileAnswer {
  return { status, headers: {}, body: Buffer.alloc(0) };
}
