/*
 * Checks the codec by a round trip of values at the edges of each number form, and by a UTF-16
 * text, which `decode` reads but `encode` never writes.
 */
import { expect, test } from 'vitest';
import { decode, encode, messageBytes } from './cbor.ts';

test('a message comes back as it was', () => {
  const numbers = [0, 23, 24, 255, 256, 65535, 65536, 2 ** 31 - 1, 2 ** 31, -1, -24, -25, -257, -(2 ** 31), 0.5, 1e300];
  const message = {
    numbers,
    texts: ['', 'Größe 한국어 🖨', 'x'.repeat(70_000)],
    nested: [[], {}, { yes: true, no: false, nothing: null }],
    bytes: Buffer.from([1, 2, 255]),
  };
  const bytes = Buffer.concat(encode({ ...message, absent: undefined }));
  expect(messageBytes(bytes)).toBe(bytes.length);
  expect(decode(bytes)).toEqual(message);
});

test('the browser’s own form of texts beyond ASCII is understood', () => {
  const text = Buffer.from('한é', 'utf16le');
  // The text takes 4 bytes, so the head is 0x44: type 2, length 4.
  expect(decode(Buffer.concat([Buffer.from([0x40 | text.length]), text]))).toBe('한é');
});
