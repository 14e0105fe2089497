/** What can be seen of a JPEG, as far as its data tells. */
export interface JpegState {
  /** The share of the picture that the data does not reach, or that shows something else, from 0 to 1. */
  lost: number;
  /** Some of it has changed, nobody knows where. */
  isChanged: boolean;
  hasEndMark: boolean;
}

interface Component {
  /** Blocks of this component in each unit of the picture. */
  columns: number;
  rows: number;
  quantization: number;
}

interface Frame {
  width: number;
  height: number;
  components: Map<number, Component>;
}

interface ScanPart {
  blocks: number;
  /** Of the brightness of each block, and of its details. */
  dc: Uint16Array;
  ac: Uint16Array;
  /** Beyond it no picture goes. */
  brightest: number;
}

const MARK = 0xff;
const START_OF_SCAN = 0xda;
const END = 0xd9;
const isRestart = (mark: number) => mark >= 0xd0 && mark <= 0xd7;

/** Encoders may leave so many bytes behind the last block. */
const MOST_LEFT_OVER = 64;

/**
 * Follows the packed data of a JPEG block by block without making pixels of it. That is faster than decoding, and finds
 * what decoders pass over: data that is missing or was changed in the middle, after which all blocks are others.
 * Nothing for pictures that are not packed line by line.
 */
export function scanJpeg(data: Uint8Array): JpegState | undefined {
  try {
    return new JpegScanner(data).run();
  } catch (error) {
    if (error instanceof RangeError) return { lost: 1, isChanged: false, hasEndMark: false }; // Cut off in its head.
    throw error;
  }
}

class JpegScanner {
  readonly #data: DataView;
  readonly #bytes: Uint8Array;
  readonly #tables = new Map<number, Uint16Array>();
  readonly #quantization: number[] = [];
  #frame: Frame | undefined;
  #restartInterval = 0;
  #lost = 0;
  #isChanged = false;

  constructor(bytes: Uint8Array) {
    this.#bytes = bytes;
    this.#data = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  }

  run(): JpegState | undefined {
    let hasEndMark = false;
    let scans = 0;
    for (let at = 2; at < this.#bytes.length; ) {
      const mark = this.#bytes[at + 1]!;
      if (this.#bytes[at] !== MARK || mark === MARK || mark === 0) {
        at++; // Bytes between the parts are passed over by all decoders.
        continue;
      }
      at += 2;
      if (mark === END) {
        hasEndMark = true;
        break;
      }
      if (isRestart(mark)) continue;
      const length = this.#data.getUint16(at);
      const part = { start: at + 2, end: at + length };
      at = part.end;
      if (mark === 0xc4) this.#readTables(part.start, part.end);
      else if (mark === 0xdb) this.#readQuantization(part.start, part.end);
      else if (mark === 0xdd) this.#restartInterval = this.#data.getUint16(part.start);
      else if (mark === 0xc0 || mark === 0xc1) this.#readFrame(part.start);
      else if (mark >= 0xc2 && mark <= 0xcf && mark !== 0xc8 && mark !== 0xcc) return undefined;
      else if (mark === START_OF_SCAN) {
        if (!this.#frame?.height) return undefined;
        at = this.#readScan(part.start, part.end);
        scans++;
      }
    }
    return { lost: scans ? this.#lost : 1, isChanged: this.#isChanged, hasEndMark };
  }

  #readQuantization(start: number, end: number): void {
    for (let at = start; at < end; ) {
      const kind = this.#data.getUint8(at++);
      const isWide = kind >> 4 > 0;
      this.#quantization[kind & 15] = isWide ? this.#data.getUint16(at) : this.#data.getUint8(at);
      at += isWide ? 128 : 64;
    }
  }

  /** For each 16 bits that may follow: the symbol that they begin with, and by how many bits it is written. */
  #readTables(start: number, end: number): void {
    for (let at = start; at < end; ) {
      const kind = this.#data.getUint8(at);
      const table = new Uint16Array(65_536);
      let symbol = at + 17;
      let code = 0;
      for (let length = 1; length <= 16; length++) {
        for (let count = this.#data.getUint8(at + length); count > 0; count--) {
          const step = 1 << (16 - length);
          table.fill((this.#data.getUint8(symbol++) << 5) | length, code, code + step);
          code += step;
        }
      }
      this.#tables.set(kind, table);
      at = symbol;
    }
  }

  #readFrame(at: number): void {
    const components = new Map<number, Component>();
    for (let count = this.#data.getUint8(at + 5), part = at + 6; count > 0; count--, part += 3) {
      const sampling = this.#data.getUint8(part + 1);
      const component = { columns: sampling >> 4, rows: sampling & 15, quantization: this.#data.getUint8(part + 2) };
      components.set(this.#data.getUint8(part), component);
    }
    this.#frame = { height: this.#data.getUint16(at + 1), width: this.#data.getUint16(at + 3), components };
  }

  /** Answers where the next part begins. */
  #readScan(start: number, dataStart: number): number {
    const { width, height, components } = this.#frame!;
    const all = [...components.values()];
    const [columns, rows] = [Math.max(...all.map((one) => one.columns)), Math.max(...all.map((one) => one.rows))];
    const count = this.#data.getUint8(start);
    const parts: ScanPart[] = [];
    let units = Math.ceil(width / (8 * columns)) * Math.ceil(height / (8 * rows));
    for (let part = 0; part < count; part++) {
      const component = components.get(this.#data.getUint8(start + 1 + 2 * part));
      const tables = this.#data.getUint8(start + 2 + 2 * part);
      const [dc, ac] = [this.#tables.get(tables >> 4), this.#tables.get(16 + (tables & 15))];
      if (!component || !dc || !ac) throw new RangeError('A table is missing');
      const isAlone = count === 1;
      if (isAlone) {
        const across = Math.ceil((width * component.columns) / columns / 8);
        units = across * Math.ceil((height * component.rows) / rows / 8);
      }
      const quantization = this.#quantization[component.quantization] || 1;
      const brightest = 2100 / quantization + 2;
      parts.push({ blocks: isAlone ? 1 : component.columns * component.rows, dc, ac, brightest });
    }

    let at = dataStart;
    let lost = 0;
    for (let done = 0; done < units; ) {
      const wanted = this.#restartInterval ? Math.min(this.#restartInterval, units - done) : units;
      const { end, next } = this.#unstuff(at);
      const missing = wanted - this.#readUnits(end * 8, wanted, parts);
      lost += missing;
      done += wanted;
      at = next;
      this.#isChanged ||= missing > 0 && at < this.#bytes.length; // Else it is only cut off.
      if (!isRestart(this.#bytes[at + 1] ?? 0)) {
        lost += units - done;
        break;
      }
      if (done < units) at += 2;
    }
    this.#lost = Math.max(this.#lost, lost / units);
    return at;
  }

  /** Copies the data up to the next mark, without the zeros that keep it from looking like one. */
  #unstuff(start: number): { end: number; next: number } {
    const bytes = this.#bytes;
    if (unstuffed.length < bytes.length + BEHIND_END) unstuffed = Buffer.alloc(2 * bytes.length + BEHIND_END);
    let end = 0;
    let at = start;
    for (; at < bytes.length; at++) {
      const byte = bytes[at]!;
      if (byte === MARK && bytes[at + 1] !== 0) break;
      unstuffed[end++] = byte;
      if (byte === MARK) at++;
    }
    unstuffed.fill(0, end, end + BEHIND_END);
    return { end, next: at };
  }

  /** Answers how many units are sound of those up to `end`, in bits. */
  #readUnits(end: number, units: number, parts: readonly ScanPart[]): number {
    const data = new DataView(unstuffed.buffer, unstuffed.byteOffset, unstuffed.length);
    const brightness = new Int32Array(parts.length);
    let at = 0;
    for (let unit = 0; unit < units; unit++) {
      for (let index = 0; index < parts.length; index++) {
        const { blocks, dc, ac, brightest } = parts[index]!;
        for (let block = 0; block < blocks; block++) {
          let bits = data.getInt32(at >> 3) << (at & 7);
          let found = dc[bits >>> 16]!;
          if (!found || at >= end) return unit;
          at += found & 31;
          const size = found >> 5;
          if (size) {
            bits = data.getInt32(at >> 3) << (at & 7);
            const value = bits >>> (32 - size);
            brightness[index]! += bits < 0 ? value : value - (1 << size) + 1;
            at += size;
            if (Math.abs(brightness[index]!) > brightest) return unit;
          }
          for (let place = 1; place < 64; place++) {
            bits = data.getInt32(at >> 3) << (at & 7);
            found = ac[bits >>> 16]!;
            if (!found) return unit;
            const detail = found >> 5;
            at += (found & 31) + (detail & 15);
            if (detail === 0) break;
            place += detail >> 4;
            if (place > 63) return unit;
          }
        }
      }
      if (at > end) return unit;
    }
    if (end - at > MOST_LEFT_OVER * 8) this.#isChanged = true;
    return units;
  }
}

/** So that the last block can be read like all others, wherever its data ends. */
const BEHIND_END = 512;
/** Used again and again: new memory for each picture would take as long as reading it. */
let unstuffed = Buffer.alloc(BEHIND_END);
