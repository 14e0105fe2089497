import { existsSync, readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

/** Its exports bear the names that its compiler gave them. */
interface Decoder {
  i: { buffer: ArrayBuffer; grow(pages: number): void };
  j(): void;
  k(size: number): number;
  l(pointer: number): void;
  m(data: number, size: number, width: number, height: number, shared: number, sharedSize: number): void;
}

// The compiler knows WebAssembly only together with a browser's window.
declare const WebAssembly: {
  Module: new (code: Uint8Array) => object;
  Instance: new (module: object, imports: object) => { exports: Decoder };
};

let decoder: Decoder | undefined;
let decoded: Uint8Array | undefined;

/**
 * Unpacks a picture with the decoder of the PDF renderer that the window uses: one bit a pixel, 0 for black. Nothing
 * when the picture is damaged.
 */
export function decodeJbig2(
  data: Uint8Array,
  shared: Uint8Array,
  width: number,
  height: number,
): Uint8Array | undefined {
  decoder ??= startDecoder();
  if (!decoder) return undefined;
  const { i: memory, k: allocate, l: free, m: run } = decoder;
  const parts = [data, shared].map((bytes) => {
    const pointer = allocate(bytes.length);
    new Uint8Array(memory.buffer).set(bytes, pointer);
    return pointer;
  }) as [number, number];
  decoded = undefined;
  try {
    run(parts[0], data.length, width, height, parts[1], shared.length);
  } catch {
    decoder = undefined; // It stopped in the middle of its work.
    return undefined;
  }
  parts.forEach(free);
  return decoded;
}

function startDecoder(): Decoder | undefined {
  const file = fileURLToPath(new URL('./jbig2.wasm', import.meta.url));
  if (!existsSync(file)) return undefined;
  const memory = () => new Uint8Array(exports.i.buffer);
  const stop = () => {
    throw new Error('The decoder gave up');
  };
  const { exports } = new WebAssembly.Instance(new WebAssembly.Module(readFileSync(file)), {
    a: {
      a: stop,
      b: () => undefined,
      c: () => 0,
      d: (size: number) => grow(exports.i, size),
      e: stop,
      f: (line: number, length: number, at: number) => decoded?.set(memory().subarray(line, line + length), at),
      g: (size: number) => {
        decoded = new Uint8Array(size);
      },
      h: (start: number, length: number, stride: number, height: number) => {
        decoded = new Uint8Array(length * height);
        for (let y = 0; y < height; y++) {
          decoded.set(memory().subarray(start + y * stride, start + y * stride + length), y * length);
        }
      },
    },
  });
  exports.j();
  return exports;
}

const PAGE = 65_536;

function grow(memory: Decoder['i'], size: number): boolean {
  try {
    memory.grow(Math.ceil((size - memory.buffer.byteLength) / PAGE));
    return true;
  } catch {
    return false;
  }
}
