/** A value on its way between the application and a page. */
export interface Packed {
  readonly text: string;
  /** Large byte values, which travel beside the text. */
  readonly parts: readonly Uint8Array[];
}

export interface Wire {
  pack(value: unknown): Packed;
  unpack(text: string, parts?: readonly Uint8Array[]): unknown;
}

export interface Base64 {
  encode(bytes: Uint8Array): string;
  decode(text: string): Uint8Array;
}

/**
 * JSON, and beyond it what a desktop page expects to arrive whole: bytes, dates, `undefined` in a list, and
 * numbers that JSON lacks. Runs on both sides: it may use nothing from outside itself.
 */
export function createWire(base64: Base64, largestInText: number): Wire {
  const { parse, stringify } = JSON;
  const { isArray } = Array;
  const { keys } = Object;
  const MARK = '$host';

  /** The value itself when it is plain JSON already, else a copy that is. */
  function toPlain(value: unknown, parts: Uint8Array[]): unknown {
    switch (typeof value) {
      case 'undefined':
        return { [MARK]: 'undefined' };
      case 'number':
        return value - value === 0 ? value : { [MARK]: 'number', value: `${value}` };
      case 'bigint':
      case 'function':
      case 'symbol':
        throw new TypeError(`A ${typeof value} can't be sent`);
      case 'object':
        return value === null ? null : objectToPlain(value, parts);
      default:
        return value;
    }
  }

  function objectToPlain(value: object, parts: Uint8Array[]): unknown {
    if (value instanceof Date) return { [MARK]: 'date', value: value.getTime() };
    if (value instanceof ArrayBuffer) return { [MARK]: 'buffer', value: bytesToPlain(new Uint8Array(value), parts) };
    if (ArrayBuffer.isView(value)) {
      const bytes = new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
      return { [MARK]: 'bytes', value: bytesToPlain(bytes, parts) };
    }
    const source = value as Record<string, unknown>;
    let copy: Record<string, unknown> | undefined;
    for (const key of keys(source)) {
      const item = source[key];
      if (item === undefined && !isArray(value)) continue;
      const plain = toPlain(item, parts);
      if (plain === item) continue;
      copy ??= (isArray(value) ? [...value] : { ...source }) as Record<string, unknown>;
      copy[key] = plain;
    }
    const plain = copy ?? source;
    // An object of the caller that looks like one of our marks must not be read as one.
    return MARK in source ? { [MARK]: 'object', value: keys(source).map((key) => [key, plain[key] ?? null]) } : plain;
  }

  /** Base64, or the number of the part that holds the bytes. */
  function bytesToPlain(bytes: Uint8Array, parts: Uint8Array[]): string | number {
    return bytes.length <= largestInText ? base64.encode(bytes) : parts.push(bytes) - 1;
  }

  function fromPlain(value: unknown, parts: readonly Uint8Array[]): unknown {
    if (typeof value !== 'object' || value === null) return value;
    const object = value as Record<string, unknown>;
    const content = object['value'];
    switch (object[MARK]) {
      case undefined:
        for (const key of keys(object)) object[key] = fromPlain(object[key], parts);
        return object;
      case 'undefined':
        return undefined;
      case 'number':
        return Number(content);
      case 'date':
        return new Date(content as number);
      case 'buffer':
        return bytesFromPlain(content, parts).slice().buffer;
      case 'bytes':
        return bytesFromPlain(content, parts);
      default:
        return Object.fromEntries((content as [string, unknown][]).map(([key, item]) => [key, fromPlain(item, parts)]));
    }
  }

  function bytesFromPlain(content: unknown, parts: readonly Uint8Array[]): Uint8Array {
    return typeof content === 'string' ? base64.decode(content) : parts[content as number]!;
  }

  return {
    pack: (value) => {
      const parts: Uint8Array[] = [];
      return { text: stringify(toPlain(value, parts)), parts };
    },
    unpack: (text, parts = []) => {
      const value: unknown = parse(text);
      return text.includes(MARK) ? fromPlain(value, parts) : value;
    },
  };
}
