import { randomBytes } from 'node:crypto';
import { closeSync, openSync, writeSync } from 'node:fs';
import { dirname } from 'node:path';
import { deflateSync } from 'node:zlib';
import { makeFolder, removeWhenFree, renameWhenFree } from '../../app/node/filesNow.ts';
import { type PdfDictionary, type PdfValue, Reference, writeValue } from './values.ts';

/** So much is written at once. */
const BLOCK = 1024 * 1024;
/** What is larger goes straight to the disk: copying pictures together takes longer than writing each by itself. */
const LARGE = 64 * 1024;

interface PdfFormat {
  version?: string;
  /** Small objects are compressed together. Documents whose structure is described in them get far smaller. */
  isPacked?: boolean;
}

/** More of them make no file smaller, and readers unpack all to get one. */
const MOST_PACKED = 200;

/**
 * Writes a PDF object by object straight to disk, so that memory never holds more than a few of them.
 * The file appears under its name when it is complete.
 */
export class PdfWriter {
  readonly #path: string;
  readonly #temporary: string;
  readonly #file: number;
  #isOpen = true;
  readonly #isPacked: boolean;
  /** Where each object begins; 0 while it is only reserved. */
  readonly #offsets = [0];
  /** Where else objects lie: in the stream with this number, at this place. */
  readonly #places = new Map<number, [stream: number, index: number]>();
  #unpacked: { number: number; text: string }[] = [];
  #position = 0;
  #unwritten: Uint8Array[] = [];
  #unwrittenLength = 0;

  constructor(path: string, { version = '1.6', isPacked = false }: PdfFormat = {}) {
    this.#path = path;
    this.#isPacked = isPacked;
    this.#temporary = `${path}.${process.pid}.tmp`;
    makeFolder(dirname(path));
    this.#file = openSync(this.#temporary, 'w');
    // The second line tells programs that move files that this one is not text.
    this.#write(`%PDF-${version}\n%\xe2\xe3\xcf\xd3\n`);
  }

  /** A reference to an object that is written later. */
  reserve(): Reference {
    return new Reference(this.#offsets.push(0) - 1);
  }

  add(value: PdfValue, as = this.reserve()): Reference {
    const text = writeValue(value);
    if (this.#isPacked) {
      this.#unpacked.push({ number: as.number, text });
      if (this.#unpacked.length === MOST_PACKED) this.#pack();
    } else {
      this.#begin(as);
      this.#write(`${text}\nendobj\n`);
    }
    return as;
  }

  /** Adds a stream whose data are already encoded as its dictionary says. */
  addRawStream(dictionary: PdfDictionary, data: Uint8Array, as = this.reserve()): Reference {
    this.#begin(as);
    this.#write(`${writeValue({ ...dictionary, Length: data.length })}\nstream\n`);
    this.#write(data);
    this.#write('\nendstream\nendobj\n');
    return as;
  }

  /** Adds a stream and compresses its data. */
  addStream(dictionary: PdfDictionary, data: Uint8Array | string, as?: Reference): Reference {
    const bytes = typeof data === 'string' ? Buffer.from(data, 'latin1') : data;
    return this.addRawStream({ ...dictionary, Filter: '/FlateDecode' }, deflateSync(bytes), as);
  }

  /**
   * Ends the file. `information` is what readers show as the document's properties; all versions of a document have
   * the same `origin`.
   */
  finish(catalog: Reference, information: PdfDictionary = {}, origin?: Uint8Array): void {
    const info = this.add({
      Producer: Buffer.from('Moxtrel Bridge'),
      CreationDate: dateString(new Date()),
      ...information,
    });
    const id = randomBytes(16);
    const trailer = { Root: catalog, Info: info, ID: [origin ?? id, id] };
    const tableStart = this.#isPacked ? this.#writePackedTable(trailer) : this.#writeTable(trailer);
    this.#write(`startxref\n${tableStart}\n%%EOF\n`);
    this.#flush();
    this.#close();
    renameWhenFree(this.#temporary, this.#path);
  }

  /** Leaves no file behind. */
  discard(): void {
    this.#close();
    removeWhenFree(this.#temporary);
  }

  #writeTable(trailer: PdfDictionary): number {
    const start = this.#position;
    const size = this.#offsets.length;
    const entries = this.#offsets.map((offset) =>
      offset ? `${String(offset).padStart(10, '0')} 00000 n \n` : '0000000000 65535 f \n',
    );
    this.#write(`xref\n0 ${size}\n${entries.join('')}trailer\n${writeValue({ ...trailer, Size: size })}\n`);
    return start;
  }

  #pack(): void {
    const objects = this.#unpacked;
    if (!objects.length) return;
    this.#unpacked = [];
    const stream = this.reserve();
    let length = 0;
    const starts = objects.map(({ number, text }, index) => {
      this.#places.set(number, [stream.number, index]);
      const start = `${number} ${length}`;
      length += text.length + 1;
      return start;
    });
    const head = `${starts.join(' ')}\n`;
    const content = head + objects.map(({ text }) => text).join('\n');
    this.addStream({ Type: '/ObjStm', N: objects.length, First: head.length }, content, stream);
  }

  #writePackedTable(trailer: PdfDictionary): number {
    this.#pack();
    const table = this.reserve();
    const start = this.#position;
    this.#offsets[table.number] = start;
    const size = this.#offsets.length;
    const entries = Buffer.alloc(size * 8); // The kind of entry, five bytes and two bytes.
    this.#offsets.forEach((offset, number) => {
      const [stream, index] = this.#places.get(number) ?? [0, 0];
      entries.writeUInt8(stream ? 2 : offset ? 1 : 0, number * 8);
      entries.writeUIntBE(stream || offset, number * 8 + 1, 5);
      entries.writeUInt16BE(index, number * 8 + 6);
    });
    this.addStream({ ...trailer, Type: '/XRef', Size: size, W: [1, 5, 2] }, entries, table);
    return start;
  }

  #close(): void {
    if (this.#isOpen) closeSync(this.#file);
    this.#isOpen = false;
  }

  #begin({ number }: Reference): void {
    this.#offsets[number] = this.#position;
    this.#write(`${number} 0 obj\n`);
  }

  #write(data: string | Uint8Array): void {
    const bytes = typeof data === 'string' ? Buffer.from(data, 'latin1') : data;
    this.#position += bytes.length;
    if (bytes.length >= LARGE) {
      this.#flush();
      writeAll(this.#file, bytes);
      return;
    }
    // A copy: libraries use the memory of what they hand out again.
    this.#unwritten.push(typeof data === 'string' ? bytes : Buffer.from(bytes));
    this.#unwrittenLength += bytes.length;
    if (this.#unwrittenLength >= BLOCK) this.#flush();
  }

  #flush(): void {
    if (!this.#unwrittenLength) return;
    writeAll(this.#file, Buffer.concat(this.#unwritten));
    this.#unwritten = [];
    this.#unwrittenLength = 0;
  }
}

function writeAll(file: number, bytes: Uint8Array): void {
  for (let written = 0; written < bytes.length; ) written += writeSync(file, bytes, written);
}

export function dateString(date: Date): Uint8Array {
  return Buffer.from(`D:${date.toISOString().replace(/[-:T]|\..*/g, '')}Z`);
}
