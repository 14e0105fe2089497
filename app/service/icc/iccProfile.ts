import { createHash } from 'node:crypto';

export interface IccProfile {
  /** "prtr" for the profile of a press or printer. */
  class: string;
  colorSpace: string;
  version: string;
  description: string;
}

const HEADER_END = 132;
const TAG_SIZE = 12;
const MOST_TAGS = 1000;

/** Null when the content is no colour profile; fails when it is a damaged one. */
export function parseIccProfile(file: Buffer): IccProfile | null {
  if (file.length < HEADER_END || text(file, 36, 4) !== 'acsp') return null;
  return {
    class: text(file, 12, 4),
    colorSpace: text(file, 16, 4).trimEnd(),
    version: `${file[8]}.${file[9]! >> 4}`,
    description: descriptionOf(file),
  };
}

export function isCmykOutput(profile: IccProfile | null): profile is IccProfile {
  return profile?.class === 'prtr' && profile.colorSpace === 'CMYK';
}

export function sha256Hex(content: Buffer): string {
  return createHash('sha256').update(content).digest('hex');
}

function descriptionOf(file: Buffer): string {
  const count = file.readUInt32BE(128);
  if (count > MOST_TAGS || HEADER_END + count * TAG_SIZE > file.length) throw new Error('태그 테이블 손상');
  for (let entry = HEADER_END; entry < HEADER_END + count * TAG_SIZE; entry += TAG_SIZE) {
    if (text(file, entry, 4) !== 'desc') continue;
    const start = file.readUInt32BE(entry + 4);
    const size = file.readUInt32BE(entry + 8);
    if (size < 12 || start + size > file.length) throw new Error('desc 태그 범위 밖');
    const tag = file.subarray(start, start + size);
    const type = text(tag, 0, 4);
    if (type === 'desc') return plainDescription(tag);
    if (type === 'mluc') return localizedDescription(tag);
    throw new Error(`알 수 없는 desc 형식 '${type}'`);
  }
  throw new Error('desc 태그 없음');
}

/** Profiles of version 2. */
function plainDescription(tag: Buffer): string {
  const length = tag.readUInt32BE(8);
  if (12 + length > tag.length) throw new Error('desc 길이 손상');
  return text(tag, 12, length).split('\0', 1)[0]!.trim();
}

/** Profiles of version 4: the American English text, else the first. */
function localizedDescription(tag: Buffer): string {
  const count = tag.readUInt32BE(8);
  const recordSize = tag.length >= 16 ? tag.readUInt32BE(12) : 0;
  if (count < 1 || recordSize < 12 || 16 + count * recordSize > tag.length) throw new Error('mluc 손상');
  let record = 16;
  for (let at = 16; at < 16 + count * recordSize; at += recordSize) {
    if (text(tag, at, 4) !== 'enUS') continue;
    record = at;
    break;
  }
  const length = tag.readUInt32BE(record + 4);
  const start = tag.readUInt32BE(record + 8);
  if (start + length > tag.length) throw new Error('mluc 문자열 범위 밖');
  if (length % 2 === 1) throw new Error('mluc 문자열 길이 손상');
  const swapped = Buffer.from(tag.subarray(start, start + length)).swap16();
  return swapped.toString('utf16le').replace(/\0+$/, '').trim();
}

function text(bytes: Buffer, start: number, length: number): string {
  return bytes.toString('latin1', start, start + length);
}
