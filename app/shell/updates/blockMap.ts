import { readFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';

/**
 * The blocks that a file consists of, in order. As a file it is a compressed JSON document
 * `{ "files": [{ "sizes": [32768, …], "checksums": ["…", …] }] }`.
 */
export type BlockMap = readonly Block[];

export interface Block {
  readonly size: number;
  readonly checksum: string;
}

/** A stretch of the new file: where it lies in the file that `from` names. */
export interface Stretch {
  readonly from: 'old' | 'new';
  readonly start: number;
  readonly length: number;
}

export async function readBlockMap(path: string): Promise<BlockMap> {
  return parseBlockMap(await readFile(path));
}

export async function parseBlockMap(data: Uint8Array): Promise<BlockMap> {
  const { files } = JSON.parse((await promisify(gunzip)(data)).toString('utf8')) as {
    files: { sizes: number[]; checksums?: string[] }[];
  };
  return files.flatMap(({ sizes, checksums = [] }) =>
    sizes.map((size, index) => ({ size, checksum: checksums[index] ?? '' })),
  );
}

export function mappedBytes(map: BlockMap): number {
  return map.reduce((sum, { size }) => sum + size, 0);
}

/** Puts the new file together from blocks that the old one has too and from stretches to be fetched. */
export function planStretches(oldMap: BlockMap, newMap: BlockMap): Stretch[] {
  const known = new Map<string, number>();
  let position = 0;
  for (const { size, checksum } of oldMap) {
    if (checksum) known.set(`${size} ${checksum}`, position);
    position += size;
  }

  const stretches: Stretch[] = [];
  position = 0;
  for (const { size, checksum } of newMap) {
    const place = known.get(`${size} ${checksum}`);
    const from = place === undefined ? 'new' : 'old';
    const start = place ?? position;
    const last = stretches.at(-1);
    if (last?.from === from && last.start + last.length === start) {
      stretches[stretches.length - 1] = { ...last, length: last.length + size };
    } else {
      stretches.push({ from, start, length: size });
    }
    position += size;
  }
  return stretches;
}
