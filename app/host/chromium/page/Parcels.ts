import { randomUUID } from 'node:crypto';
import { mkdir, open, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';

/** Large values on their way to a page, as files that only this user can read and that are gone afterwards. */
export class Parcels {
  constructor(readonly dir: string) {}

  /** Throws away what an interrupted run has left. */
  async clear(): Promise<void> {
    await rm(this.dir, { recursive: true, force: true });
    await mkdir(this.dir, { recursive: true, mode: 0o700 });
  }

  async lend(content: readonly Uint8Array[], use: (path: string) => Promise<void>): Promise<void> {
    const path = join(this.dir, randomUUID());
    try {
      const file = await open(path, 'wx', 0o600);
      try {
        for (const piece of content) await file.writeFile(piece);
      } finally {
        await file.close();
      }
      await use(path);
    } finally {
      await rm(path, { force: true });
    }
  }

  async isFile(path: string): Promise<boolean> {
    try {
      return (await stat(path)).isFile();
    } catch {
      return false;
    }
  }
}
