/** How the characters of PDF syntax are told apart. */
const REGULAR = 0;
const WHITE = 1;
const DELIMITER = 2;

const kinds = new Uint8Array(256);
for (const char of '\0\t\n\f\r ') kinds[char.charCodeAt(0)] = WHITE;
for (const char of '()<>[]{}/%') kinds[char.charCodeAt(0)] = DELIMITER;

export const isWhite = (byte: number | undefined) => byte !== undefined && kinds[byte] === WHITE;
/** Part of a number, a name or an operator; the end of the data is not. */
export const isRegular = (byte: number | undefined) => byte !== undefined && kinds[byte] === REGULAR;

/** The first position after a run of regular characters. */
export function endOfWord(bytes: Uint8Array, from: number): number {
  let at = from;
  while (at < bytes.length && kinds[bytes[at]!] === REGULAR) at++;
  return at;
}

export const isNumeric = (byte: number) =>
  (byte >= 0x30 && byte <= 0x39) || byte === 0x2e || byte === 0x2d || byte === 0x2b;

/** Some programs write an operator right behind its last number. */
export function endOfNumber(bytes: Uint8Array, from: number): number {
  let at = from;
  while (at < bytes.length && isNumeric(bytes[at]!)) at++;
  return at;
}

/** The position after a string `(…)`, whose brackets may be nested or escaped. */
export function endOfString(bytes: Uint8Array, from: number): number {
  let depth = 0;
  for (let at = from; at < bytes.length; at++) {
    const byte = bytes[at];
    if (byte === 0x5c) at++;
    else if (byte === 0x28) depth++;
    else if (byte === 0x29 && --depth === 0) return at + 1;
  }
  return bytes.length;
}

export function endOfComment(bytes: Uint8Array, from: number): number {
  let at = from;
  while (at < bytes.length && bytes[at] !== 0x0a && bytes[at] !== 0x0d) at++;
  return at;
}

export function endOfHexString(bytes: Uint8Array, from: number): number {
  const end = bytes.indexOf(0x3e, from);
  return end < 0 ? bytes.length : end + 1;
}

/** Characters one to one as bytes, the way PDF syntax is written. */
export function latin1(bytes: Uint8Array, from = 0, to = bytes.length): string {
  if (to - from < 20) {
    let text = ''; // For single words this is several times faster.
    for (let at = from; at < to; at++) text += String.fromCharCode(bytes[at]!);
    return text;
  }
  return Buffer.from(bytes.buffer, bytes.byteOffset + from, to - from).toString('latin1');
}
