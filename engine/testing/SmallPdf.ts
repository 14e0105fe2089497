import { deflateSync } from 'node:zlib';

export interface SmallPage {
  /** What it draws, or the reference of the stream that does. */
  content?: string;
  resources?: string;
  /** Further entries of the page. */
  more?: string;
  /** In points. */
  size?: [width: number, height: number];
}

export const A5: [number, number] = [419.53, 595.28];
const ARTWORK = '0.7 0.2 0 0 k 60 80 300 430 re f';

/** A PDF put together from its parts as text, so that any of them can be wrong. */
export class SmallPdf {
  /** Further entries of the catalogue. */
  root = '';
  readonly #objects: Buffer[] = [];
  /** The pages, in order. */
  readonly kids: string[] = [];

  /** Answers the new object's reference. */
  add(object: string): string {
    this.#objects.push(Buffer.from(object, 'latin1'));
    return `${this.#objects.length + 2} 0 R`;
  }

  /** `data` is packed, unless the entries name a filter of their own. */
  stream(entries: string, data: string | Uint8Array): string {
    const bytes = typeof data === 'string' ? Buffer.from(data, 'latin1') : data;
    const isPacked = entries.includes('/Filter');
    return this.rawStream(isPacked ? entries : `${entries}/Filter/FlateDecode`, isPacked ? bytes : deflateSync(bytes));
  }

  rawStream(entries: string, data: Uint8Array, length = data.length): string {
    const head = Buffer.from(`<<${entries}/Length ${length}>>\nstream\n`, 'latin1');
    this.#objects.push(Buffer.concat([head, data, Buffer.from('\nendstream')]));
    return `${this.#objects.length + 2} 0 R`;
  }

  page({ content = ARTWORK, resources = '', more = '', size = A5 }: SmallPage = {}): this {
    this.kids.push(this.loosePage({ content, resources, more, size }));
    return this;
  }

  /** In the file, but not among its pages. */
  loosePage({ content = ARTWORK, resources = '', more = '', size = A5 }: SmallPage = {}): string {
    const drawing = / R$/.test(content) ? content : this.stream('', content);
    const box = `/MediaBox[0 0 ${size.join(' ')}]`;
    return this.add(`<</Type/Page/Parent 2 0 R${box}/Resources<<${resources}>>/Contents ${drawing}${more}>>`);
  }

  /** `count`: how many pages it claims to have. */
  bytes(count = this.kids.length): Buffer {
    const catalog = `<</Type/Catalog/Pages 2 0 R${this.root}>>`;
    const tree = `<</Type/Pages/Count ${count}/Kids[${this.kids.join(' ')}]>>`;
    const parts: Buffer[] = [Buffer.from('%PDF-1.7\n')];
    const offsets: number[] = [];
    let end = parts[0]!.length;
    const write = (part: Buffer) => {
      parts.push(part);
      end += part.length;
    };
    for (const [at, object] of [Buffer.from(catalog, 'latin1'), Buffer.from(tree), ...this.#objects].entries()) {
      offsets.push(end);
      write(Buffer.concat([Buffer.from(`${at + 1} 0 obj\n`), object, Buffer.from('\nendobj\n')]));
    }
    const table = offsets.map((offset) => `${String(offset).padStart(10, '0')} 00000 n \n`).join('');
    const size = offsets.length + 1;
    write(
      Buffer.from(
        `xref\n0 ${size}\n0000000000 65535 f \n${table}trailer\n<</Size ${size}/Root 1 0 R>>\nstartxref\n${end}\n%%EOF\n`,
      ),
    );
    return Buffer.concat(parts);
  }
}
