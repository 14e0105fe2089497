/**
 * The binary form of the debugging protocol. Against its JSON form a file's bytes travel as they are, which
 * makes a 10 MB answer several times faster. Only what the browser speaks is covered: objects and lists lie in
 * length-prefixed envelopes, texts are UTF-8 or UTF-16, numbers are 32-bit integers or doubles.
 */

const MAP_START = 0xbf;
const LIST_START = 0x9f;
const STOP = 0xff;
const DOUBLE = 0xfb;
const ENVELOPE = Buffer.from([0xd8, 0x18, 0x5a]);
/**
 * Marks bytes as binary; a byte string without it is read as UTF-16 text.
 */
const BINARY_TAG = 0xd6;

/**
 * The kind of a value, held in the upper three bits of its first byte.
 */
const UNSIGNED = 0;
const NEGATIVE = 1;
const BYTES = 2;
const TEXT = 3;

export const ENVELOPE_HEADER_BYTES = ENVELOPE.length + 4;

/** Bytes of the whole message whose header is at the start of the buffer. */
export function messageBytes(header: Buffer): number {
  // Stops a stream that is out of step before four arbitrary bytes are taken for a length.
  if (!header.subarray(0, ENVELOPE.length).equals(ENVELOPE)) {
    throw new Error(`The browser sent no message but ${header.subarray(0, 8).toString('hex')}`);
  }
  return ENVELOPE_HEADER_BYTES + header.readUInt32BE(ENVELOPE.length);
}

/** Pieces to be written one after another; large binary values are passed on without a copy. */
export function encode(message: object): Uint8Array[] {
  const pieces: Uint8Array[] = [];
  encodeValue(message, pieces);
  return pieces;
}

function encodeValue(value: unknown, out: Uint8Array[]): void {
  // Must come before the last branch, which would write a byte array as a map of its indexes.
  if (value instanceof Uint8Array) {
    // The caller's own array goes out, so it must not change until it is written.
    out.push(Uint8Array.of(BINARY_TAG), head(BYTES, value.length), value);
  } else if (typeof value === 'string') {
    // The length counts bytes, not characters: 'é' has 2.
    const text = Buffer.from(value);
    out.push(head(TEXT, text.length), text);
  } else if (typeof value === 'number') {
    out.push(encodeNumber(value));
  } else if (typeof value === 'boolean') {
    out.push(Uint8Array.of(value ? 0xf5 : 0xf4));
  } else if (value === null || value === undefined) {
    out.push(Uint8Array.of(0xf6));
  } else if (Array.isArray(value)) {
    encodeEnvelope(out, LIST_START, (content) => {
      for (const item of value) encodeValue(item, content);
    });
  } else {
    encodeEnvelope(out, MAP_START, (content) => {
      for (const [key, item] of Object.entries(value as object)) {
        // Left out as in JSON; in a list, undefined becomes null and keeps its place.
        if (item === undefined) continue;
        encodeValue(key, content);
        encodeValue(item, content);
      }
    });
  }
}

/**
 * The content is gathered first because its length precedes it. That length includes the start and
 * stop bytes, so `{}` has 2 and takes 9 with the header.
 */
function encodeEnvelope(out: Uint8Array[], start: number, fill: (content: Uint8Array[]) => void): void {
  const content: Uint8Array[] = [Uint8Array.of(start)];
  fill(content);
  content.push(Uint8Array.of(STOP));
  const header = Buffer.alloc(ENVELOPE_HEADER_BYTES);
  ENVELOPE.copy(header);
  header.writeUInt32BE(
    content.reduce((sum, piece) => sum + piece.length, 0),
    ENVELOPE.length,
  );
  out.push(header);
  // One by one, since spreading a very long list into `push` can exceed the limit on arguments.
  for (const piece of content) out.push(piece);
}

function encodeNumber(value: number): Uint8Array {
  // `value | 0` wraps at 32 bits: 2 ** 31 turns negative, differs and goes as a double. So does
  // -0, which an integer would turn into 0.
  if (Number.isInteger(value) && value === (value | 0) && !Object.is(value, -0)) {
    // Negative numbers count from -1: -25 is stored as 24, and `plain` reverses it.
    return value >= 0 ? head(UNSIGNED, value) : head(NEGATIVE, -1 - value);
  }
  const bytes = Buffer.alloc(9);
  bytes[0] = DOUBLE;
  bytes.writeDoubleBE(value, 1);
  return bytes;
}

/**
 * Writes type and value in the shortest form. A text of 300 bytes gets 0x79 (3 << 5 | 25), then
 * 0x01 0x2c. A value of 2 ** 32 or more makes the write throw.
 */
function head(major: number, value: number): Uint8Array {
  const type = major << 5;
  if (value < 24) return Uint8Array.of(type | value);
  if (value < 0x100) return Uint8Array.of(type | 24, value);
  const bytes = Buffer.alloc(value < 0x10000 ? 3 : 5);
  if (value < 0x10000) {
    bytes[0] = type | 25;
    bytes.writeUInt16BE(value, 1);
  } else {
    bytes[0] = type | 26;
    bytes.writeUInt32BE(value, 1);
  }
  return bytes;
}

export function decode(message: Buffer): unknown {
  return new Reader(message).value();
}

/**
 * Goes through the bytes once. Each method leaves `at` just behind what it has read, and the next
 * relies on that.
 */
class Reader {
  private at = 0;

  constructor(private readonly bytes: Buffer) {}

  value(): unknown {
    const first = this.bytes[this.at++];
    switch (first) {
      case MAP_START:
        return this.map();
      case LIST_START:
        return this.list();
      case ENVELOPE[0]:
        // The first byte is already read, so six remain. The length is not needed here, as the
        // content ends with its own stop byte.
        this.at += ENVELOPE_HEADER_BYTES - 1;
        return this.value();
      case BINARY_TAG:
        // Copied, so that the value doesn't share the memory of the whole message.
        return Buffer.from(this.span(this.length(this.bytes[this.at++]!)));
      case 0xf4:
        return false;
      case 0xf5:
        return true;
      case 0xf6:
        return null;
      case DOUBLE:
        this.at += 8;
        return this.bytes.readDoubleBE(this.at - 8);
      default:
        return this.plain(first);
    }
  }

  private plain(first: number | undefined): unknown {
    // Also what ends `map` and `list` when the stop byte never comes.
    if (first === undefined) throw new Error('A message of the browser ended early');
    switch (first >> 5) {
      case UNSIGNED:
        return this.length(first);
      case NEGATIVE:
        return -1 - this.length(first);
      case BYTES:
        return this.span(this.length(first)).toString('utf16le');
      case TEXT:
        return this.span(this.length(first)).toString('utf8');
      default:
        throw new Error(`A message of the browser holds the unknown type 0x${first.toString(16)}`);
    }
  }

  private map(): Record<string, unknown> {
    const result: Record<string, unknown> = {};
    // JavaScript evaluates the key before the right-hand side, which matches the order of the
    // bytes.
    while (this.bytes[this.at] !== STOP) result[this.value() as string] = this.value();
    this.at++;
    return result;
  }

  private list(): unknown[] {
    const result: unknown[] = [];
    while (this.bytes[this.at] !== STOP) result.push(this.value());
    this.at++;
    return result;
  }

  /**
   * Reverses `head`: 0x79 has the low bits 25, so the next two bytes hold the number.
   */
  private length(first: number): number {
    const size = first & 31;
    if (size < 24) return size;
    if (size === 24) return this.bytes[this.at++]!;
    this.at += size === 25 ? 2 : 4;
    return size === 25 ? this.bytes.readUInt16BE(this.at - 2) : this.bytes.readUInt32BE(this.at - 4);
  }

  private span(length: number): Buffer {
    this.at += length;
    return this.bytes.subarray(this.at - length, this.at);
  }
}
