import { existsSync, readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import type * as mupdf from './mupdf.ts';
import { entriesOf, isForm } from './objects.ts';

/**
 * Unpacks the JBIG2 pictures of a page in memory: the library can't read those that are refined step by step, as some
 * scanners write them, and draws them black.
 */
export function unpackJbig2(page: mupdf.PDFObject): void {
  const seen = new Set<number>();
  const unpackIn = (resources: mupdf.PDFObject) => {
    if (!resources.isDictionary()) return;
    for (const object of entriesOf(resources.get('XObject'))) {
      if (seen.has(object.asIndirect())) continue;
      seen.add(object.asIndirect());
      if (isForm(object)) unpackIn(object.get('Resources'));
      else if (object.isStream()) unpack(object);
    }
  };
  unpackIn(page.getInheritable('Resources'));
}

/** An A0 page at 600 dpi has fewer. */
const MOST_PIXELS = 600_000_000;

function unpack(picture: mupdf.PDFObject): void {
  if (only(picture.get('Filter')).toString() !== '/JBIG2Decode') return;
  const parameters = only(picture.get('DecodeParms'));
  const shared = parameters.isDictionary() ? parameters.get('JBIG2Globals') : parameters;
  const [width, height] = [picture.get('Width').asNumber(), picture.get('Height').asNumber()];
  if (!(width * height < MOST_PIXELS)) return;
  const data = picture.readRawStream().asUint8Array().slice(); // The library's memory moves when it grows.
  const pixels = decode(data, shared.isStream() ? shared.readStream().asUint8Array() : new Uint8Array(), width, height);
  if (pixels?.length !== Math.ceil(width / 8) * height) return;
  picture.writeRawStream(pixels);
  picture.delete('Filter');
  picture.delete('DecodeParms');
}

/** Of a list, if it has but one entry. */
const only = (value: mupdf.PDFObject) => (value.isArray() && value.length === 1 ? value.get(0) : value);

// ---- The decoder of the PDF renderer that the window uses ------------------------------------------

interface Decoder {
  i: { buffer: ArrayBuffer };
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

/** One bit a pixel, 0 for black; nothing when the picture is damaged. */
function decode(data: Uint8Array, shared: Uint8Array, width: number, height: number): Uint8Array | undefined {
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
      d: (size: number) => grow(exports.i as unknown as { buffer: ArrayBuffer; grow(pages: number): void }, size),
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

function grow(memory: { buffer: ArrayBuffer; grow(pages: number): void }, size: number): boolean {
  try {
    memory.grow(Math.ceil((size - memory.buffer.byteLength) / PAGE));
    return true;
  } catch {
    return false;
  }
}
