import { fetchSecurely, type Transport } from './transport.ts';
import { isVersion } from './version.ts';

/**
 * The feed is one document, `latest.json`, beside the files of the release:
 *
 *     { "version": "1.4.0", "releaseDate": "2026-05-04T08:00:00.000Z",
 *       "files": [{ "target": "win32-x64", "url": "bridge-1.4.0.exe", "size": 181403648,
 *                   "sha512": "<base64>", "blockMap": "bridge-1.4.0.exe.blockmap" }] }
 *
 * Addresses may be relative to the document. `blockMap` can be left out.
 */
export interface Release {
  readonly version: string;
  /** ISO time. */
  readonly releaseDate: string;
  readonly files: readonly ReleaseFile[];
}

export interface ReleaseFile {
  /** System and processor that the installer is for, as Node.js names them. */
  readonly target: string;
  readonly url: string;
  readonly size: number;
  /** As base64. */
  readonly sha512: string;
  /** Address of the list of blocks that the file consists of. */
  readonly blockMap?: string;
}

const CHECK_LIMIT_MS = 30_000;

/** Reads the newest release from the folder at `feedAddress`. */
export async function readFeed(feedAddress: string, transport: Transport): Promise<Release> {
  const address = new URL('latest.json', feedAddress.replace(/\/*$/, '/')).href;
  const response = await fetchSecurely(address, { ...transport, signal: AbortSignal.timeout(CHECK_LIMIT_MS) });
  if (!response.ok) throw new Error(`The release feed answered ${response.status}`);
  return parseRelease(await response.text(), address);
}

export function parseRelease(text: string, address: string): Release {
  const { version, releaseDate, files } = record(JSON.parse(text), 'the document');
  if (typeof version !== 'string' || !isVersion(version)) throw wrong('version', version);
  if (typeof releaseDate !== 'string' || Number.isNaN(Date.parse(releaseDate))) throw wrong('releaseDate', releaseDate);
  if (!Array.isArray(files)) throw wrong('files', files);
  return { version, releaseDate, files: files.map((file) => parseFile(file, address)) };
}

function parseFile(value: unknown, address: string): ReleaseFile {
  const { target, url, size, sha512, blockMap } = record(value, 'files');
  if (typeof target !== 'string' || !target) throw wrong('target', target);
  if (typeof url !== 'string' || !url) throw wrong('url', url);
  if (!Number.isSafeInteger(size) || (size as number) <= 0) throw wrong('size', size);
  if (typeof sha512 !== 'string' || !/^[A-Za-z0-9+/]{86}==$/.test(sha512)) throw wrong('sha512', sha512);
  if (blockMap !== undefined && typeof blockMap !== 'string') throw wrong('blockMap', blockMap);
  return {
    target,
    url: new URL(url, address).href,
    size: size as number,
    sha512,
    ...(blockMap && { blockMap: new URL(blockMap, address).href }),
  };
}

function record(value: unknown, field: string): Record<string, unknown> {
  if (typeof value !== 'object' || value === null) throw wrong(field, value);
  return value as Record<string, unknown>;
}

function wrong(field: string, value: unknown): Error {
  return new Error(`The release feed is not sound: ${field} is ${JSON.stringify(value)}`);
}
