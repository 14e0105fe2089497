import { closeSync, openSync, readSync, rmSync, writeSync } from 'node:fs';
import { deflateSync } from 'node:zlib';
import { Deflated } from '../pdf/ObjectCopier.ts';

/** Takes half the time of the usual one, and paths get 3 % larger. */
const LEVEL = 4;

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
  keep(content: Uint8Array): () => Deflated {
    const start = this.#end;
    this.#append(deflateSync(content, { level: LEVEL }));
    const length = this.#end - start;
    return () => {
      const bytes = Buffer.allocUnsafe(length);
      readSync(this.#file, bytes, 0, length, start);
      return new Deflated(bytes);
    };
  }

  #append(bytes: Uint8Array): void {
    for (let at = 0; at < bytes.length; ) at += writeSync(this.#file, bytes, at, bytes.length - at, this.#end + at);
    this.#end += bytes.length;
  }

  discard(): void {
    closeSync(this.#file);
    rmSync(this.#path, { force: true });
  }
}
