/** How a value travels between the application and a page. */
export interface Wire {
  pack(value: unknown): string;
  unpack(text: string): unknown;
}

export interface Base64 {
  encode(bytes: Uint8Array): string;
  decode(text: string): Uint8Array;
}

/**
 * JSON, and beyond it what a desktop page expects to arrive whole: bytes, dates, `undefined` in a list, and
 * numbers that JSON lacks. Runs on both sides: it may use nothing from outside itself.
 */
export function createWire(base64: Base64): Wire {
  const { parse, stringify } = JSON;
  const { isArray } = Array;
  const { keys } = Object;
  const MARK = '$host';

  /** The value itself when it is plain JSON already, else a copy that is. */
  function toPlain(value: unknown): unknown {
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
        return value === null ? null : objectToPlain(value);
      default:
        return value;
    }
  }

  function objectToPlain(value: object): unknown {
    if (value instanceof Date) return { [MARK]: 'date', value: value.getTime() };
    if (value instanceof ArrayBuffer) return { [MARK]: 'buffer', value: base64.encode(new Uint8Array(value)) };
    if (ArrayBuffer.isView(value)) {
      const bytes = new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
      return { [MARK]: 'bytes', value: base64.encode(bytes) };
    }
    const source = value as Record<string, unknown>;
    let copy: Record<string, unknown> | undefined;
    for (const key of keys(source)) {
      const item = source[key];
      if (item === undefined && !isArray(value)) continue;
      const plain = toPlain(item);
      if (plain === item) continue;
      copy ??= (isArray(value) ? [...value] : { ...source }) as Record<string, unknown>;
      copy[key] = plain;
    }
    const plain = copy ?? source;
    // An object of the caller that looks like one of our marks must not be read as one.
    return MARK in source ? { [MARK]: 'object', value: keys(source).map((key) => [key, plain[key] ?? null]) } : plain;
  }

  function fromPlain(value: unknown): unknown {
    if (typeof value !== 'object' || value === null) return value;
    const object = value as Record<string, unknown>;
    switch (object[MARK]) {
      case undefined:
        for (const key of keys(object)) object[key] = fromPlain(object[key]);
        return object;
      case 'undefined':
        return undefined;
      case 'number':
        return Number(object['value']);
      case 'date':
        return new Date(object['value'] as number);
      case 'buffer':
        return base64.decode(object['value'] as string).slice().buffer;
      case 'bytes':
        return base64.decode(object['value'] as string);
      default:
        return Object.fromEntries(
          (object['value'] as [string, unknown][]).map(([key, item]) => [key, fromPlain(item)]),
        );
    }
  }

  return {
    pack: (value) => stringify(toPlain(value)),
    unpack: (text) => {
      const value: unknown = parse(text);
      return text.includes(MARK) ? fromPlain(value) : value;
    },
  };
}
