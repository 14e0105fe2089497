import { closeSync, openSync, readSync, rmSync, writeSync } from 'node:fs';
import { deflateSync, inflateSync } from 'node:zlib';

export function withSpool(path: string, use: (spool: ContentSpool) => void): void {
  const spool = new ContentSpool(path);
  try {
    use(spool);
  } finally {
    spool.discard();
  }
}

/** Holds the new contents on disk until they are written: those of a thick book would not fit into memory. */
export class ContentSpool {
  readonly #path: string;
  readonly #file: number;
  #end = 0;

  constructor(path: string) {
    this.#path = path;
    this.#file = openSync(path, 'w+');
  }

  /** Answers what gives the content back. */
  keep(content: Uint8Array): () => Uint8Array {
    const packed = deflateSync(content, { level: 1 });
    const start = this.#end;
    for (let at = 0; at < packed.length; ) at += writeSync(this.#file, packed, at, packed.length - at, start + at);
    this.#end += packed.length;
    return () => {
      const bytes = Buffer.allocUnsafe(packed.length);
      readSync(this.#file, bytes, 0, bytes.length, start);
      return inflateSync(bytes);
    };
  }

  discard(): void {
    closeSync(this.#file);
    rmSync(this.#path, { force: true });
  }
}
