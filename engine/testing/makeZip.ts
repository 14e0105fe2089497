import { writeFileSync } from 'node:fs';
import { crc32, deflateRawSync } from 'node:zlib';

/** An entry as its packer writes it. What is left out follows from the data. */
export interface ZipEntry {
  /** Text is written in UTF-8, without a mark that says so. */
  name: string | Uint8Array;
  data?: string | Uint8Array;
  /** 8: Deflate. */
  method?: number;
  /** The data as packed. */
  packed?: Uint8Array;
  checksum?: number;
  size?: number;
  flags?: number;
  /** The file's mode on macOS and Linux. */
  mode?: number;
  extra?: Uint8Array;
}

export const ENCRYPTED = 1;
export const NAME_IS_UTF8 = 0x800;

/** Writes a ZIP byte by byte, so that it can be what no tool of this machine would write. */
export function makeZip(
  path: string,
  entries: readonly ZipEntry[],
  { zip64 = entries.some(({ size = 0 }) => size >= ALL) } = {},
): string {
  const files: Uint8Array[] = [];
  const directory: Uint8Array[] = [];
  let offset = 0;
  for (const { name, data = '', method = 8, flags = 0, mode = 0, extra = Buffer.alloc(0), ...stated } of entries) {
    const content = Buffer.from(data);
    const packed = stated.packed ?? (method === 8 ? deflateRawSync(content) : content);
    const { checksum = crc32(content), size = content.length } = stated;
    const rawName = Buffer.from(name);
    const common = (version: number, fields: Uint8Array) =>
      Buffer.concat([
        u16(version, flags, method, 0, 0x5a21),
        u32(checksum, zip64 ? ALL : packed.length, zip64 ? ALL : size),
        u16(rawName.length, fields.length),
      ]);
    const sizes = zip64 ? Buffer.concat([u16(1, 24), u64(size, packed.length, offset)]) : Buffer.alloc(0);
    const fields = Buffer.concat([sizes, extra]);
    const header = Buffer.concat([u32(0x04034b50), common(20, fields), rawName, fields]);
    directory.push(
      Buffer.concat([
        u32(0x02014b50),
        u16(mode ? 0x0314 : 20),
        common(20, fields),
        u16(0, 0, 0),
        u32(mode * 0x10000, zip64 ? ALL : offset),
        rawName,
        fields,
      ]),
    );
    files.push(header, packed);
    offset += header.length + packed.length;
  }
  const listing = Buffer.concat(directory);
  const count = entries.length;
  const end64 = Buffer.concat([
    u32(0x06064b50),
    u64(44),
    u16(45, 45),
    u32(0, 0),
    u64(count, count, listing.length, offset),
    u32(0x07064b50, 0),
    u64(offset + listing.length),
    u32(1),
  ]);
  const end = Buffer.concat([
    u32(0x06054b50),
    u16(0, 0, ...(zip64 ? [0xffff, 0xffff] : [count, count])),
    u32(...(zip64 ? [ALL, ALL] : [listing.length, offset])),
    u16(0),
  ]);
  writeFileSync(path, Buffer.concat([...files, listing, ...(zip64 ? [end64] : []), end]));
  return path;
}

/** In place of a number that stands in a field of 64 bits. */
const ALL = 0xffffffff;

const u16 = (...values: number[]) => Buffer.from(Uint16Array.from(values).buffer);
const u32 = (...values: number[]) => Buffer.from(Uint32Array.from(values).buffer);
const u64 = (...values: number[]) => Buffer.from(BigUint64Array.from(values.map(BigInt)).buffer);
