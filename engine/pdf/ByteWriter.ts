/** Puts bytes and text together in one growing block. */
export class ByteWriter {
  #block: Buffer;
  #length = 0;

  constructor(expectedLength: number) {
    this.#block = Buffer.allocUnsafe(expectedLength);
  }

  text(latin1: string): void {
    this.#reserve(latin1.length);
    this.#length += this.#block.write(latin1, this.#length, 'latin1');
  }

  copy(source: Uint8Array, from: number, to: number): void {
    this.#reserve(to - from);
    this.#block.set(source.subarray(from, to), this.#length);
    this.#length += to - from;
  }

  finish(): Uint8Array {
    return this.#block.subarray(0, this.#length);
  }

  #reserve(more: number): void {
    if (this.#length + more <= this.#block.length) return;
    const larger = Buffer.allocUnsafe(2 * (this.#length + more));
    larger.set(this.#block.subarray(0, this.#length));
    this.#block = larger;
  }
}
