import { expect, it } from 'vitest';
import './languageFallbacks.ts';
import { safeImageDecoderOver } from './SafeImageDecoder.ts';

it('lends older browsers what the renderer takes for granted', async () => {
  type Borrowed = { try(task: (text: string) => string, text: string): Promise<string> };
  // Taken off `Promise`, the function loses its `this`, so the calls below hand it back.
  const { try: attempt } = Promise as unknown as Borrowed;
  expect(await attempt.call(Promise, (text) => `${text}!`, 'done')).toBe('done!');
  // A task that throws at once must come out as a rejected promise, not as an exception from the
  // call.
  await expect(attempt.call(Promise, () => JSON.parse(''), '')).rejects.toThrow();

  const bytes = (...values: number[]) =>
    Uint8Array.from(values) as Uint8Array & { toHex(): string; toBase64(): string };
  expect([bytes(0, 10, 255).toHex(), bytes().toHex()]).toEqual(['000aff', '']);
  // Four bytes leave one over after the group of three, hence the `==`; 251 and 255 bring out `+`
  // and `/`.
  expect([bytes(251, 255, 0, 1).toBase64(), bytes().toBase64()]).toEqual(['+/8AAQ==', '']);

  // The key is an object because a WeakMap takes no strings. The second value must not replace the
  // first.
  for (const kind of [Map, WeakMap]) {
    type Remembering = { getOrInsertComputed(key: object, compute: () => string): string };
    const [kept, key] = [new kind() as unknown as Remembering, {}];
    expect(['first', 'second'].map((value) => kept.getOrInsertComputed(key, () => value))).toEqual(['first', 'first']);
  }
});

it('has the browser decode JPEG only, without its colour profile, and in the right colours', async () => {
  const requests: ImageDecoderInit[] = [];
  class Native {
    constructor(request: ImageDecoderInit) {
      requests.push(request);
    }
    /**
     * Says yes to everything, so the false for BMP can come only from the wrapper.
     */
    static isTypeSupported = async () => true;
  }
  const Decoder = safeImageDecoderOver(Native as unknown as typeof ImageDecoder);
  expect(await Promise.all(['image/jpeg', 'image/bmp'].map((type) => Decoder.isTypeSupported(type)))).toEqual([
    true,
    false,
  ]);

  const jpeg = Uint8Array.from([0xff, 0xd8, 0xff, 0xda, 0, 2]);
  const png = { type: 'image/png', data: Uint8Array.from([1]) };
  new Decoder({ type: 'image/jpeg', data: jpeg.buffer });
  new Decoder(png);
  expect(requests).toEqual([{ type: 'image/jpeg', data: jpeg, colorSpaceConversion: 'none' }, png]);
  // `toEqual` would accept a copy; this demands that the PNG request is passed on as the same
  // object.
  expect(requests[1]).toBe(png);
});
