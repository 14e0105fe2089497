import { createHash, hash } from 'node:crypto';
import { createReadStream, createWriteStream, readFileSync } from 'node:fs';
import { chmod, mkdir, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { setTimeout as pause } from 'node:timers/promises';
import { renameWhenFree, replaceFile } from '../../node/files.ts';
import { StallGuard } from '../../service/base/StallGuard.ts';
import { parseBlockMap, planStretches, readBlockMap, type Stretch } from './blockMap.ts';
import type { ReleaseFile } from './feed.ts';
import { type DownloadProgress, Progress } from './Progress.ts';
import { fetchSecurely, type Transport } from './transport.ts';

/** In the cache folder: the last installer that arrived whole, and the blocks it consists of. */
export const INSTALLER = process.platform === 'win32' ? 'installer.exe' : 'installer';
export const INSTALLER_BLOCK_MAP = 'current.blockmap';

const STALL_LIMIT_MS = 30_000;
const RETRY_PAUSE_MS = 300;

/**
 * Brings the installer of one release into the cache folder. Only a file with the right checksum gets the
 * installer's name; what a broken connection left is continued, also in a later run.
 */
export class InstallerDownload {
  readonly #installer: string;
  readonly #part: string;
  readonly #patched: string;

  constructor(
    private readonly file: ReleaseFile,
    private readonly folder: string,
    private readonly transport: Transport,
    private readonly onProgress: (progress: DownloadProgress) => void,
  ) {
    const name = Buffer.from(file.sha512, 'base64').toString('hex').slice(0, 16);
    this.#installer = join(folder, INSTALLER);
    this.#part = join(folder, `${name}.part`);
    this.#patched = join(folder, `${name}.patched`);
  }

  /** Answers the path of the complete, verified installer. */
  async run(): Promise<string> {
    if (await this.#isSound(this.#installer)) return this.#installer;
    await mkdir(this.folder, { recursive: true });
    await this.#removeOtherParts();

    const blockMap = await this.#fetchBlockMap();
    const arrived = blockMap && (await this.#patchLastInstaller(blockMap)) ? this.#patched : await this.#fetchWhole();
    await chmod(arrived, 0o755);
    await renameWhenFree(arrived, this.#installer);

    // Without it the next update is fetched whole.
    const mapPath = join(this.folder, INSTALLER_BLOCK_MAP);
    await (blockMap ? replaceFile(mapPath, blockMap) : rm(mapPath, { force: true }));
    return this.#installer;
  }

  async #fetchWhole(): Promise<string> {
    const continued = (await sizeOf(this.#part)) > 0;
    await this.#fetchRest();
    if (await this.#isSound(this.#part)) return this.#part;
    await rm(this.#part);
    if (!continued) throw new Error('The downloaded update has a wrong checksum and was thrown away');
    return this.#fetchWhole();
  }

  /** Goes on as long as each new connection brings something. */
  async #fetchRest(): Promise<void> {
    for (let present = await sizeOf(this.#part); present !== this.file.size; ) {
      const failure = await this.#fetchFrom(present).catch((error: Error) => error);
      const before = present;
      present = await sizeOf(this.#part);
      if (present <= before) throw failure ?? new Error('The download of the update ended early');
      if (failure) await pause(RETRY_PAUSE_MS);
    }
  }

  async #fetchFrom(present: number): Promise<void> {
    const stall = new StallGuard(STALL_LIMIT_MS);
    const response = await fetchSecurely(this.file.url, {
      ...this.transport,
      signal: stall.signal,
      ...(present > 0 && { range: [present] }),
    });
    const continues = response.headers.get('content-range')?.startsWith(`bytes ${present}-`) ?? false;
    if (response.status !== 200 && !(response.status === 206 && continues)) {
      await rm(this.#part, { force: true });
      throw new Error(`The update's download answered ${response.status}`);
    }
    const progress = new Progress(this.file.size, continues ? present : 0, this.onProgress);
    await pipeline(
      received(response, stall, progress),
      createWriteStream(this.#part, { flags: continues ? 'a' : 'w' }),
    );
  }

  /** Fetches only what differs from the last installer. Whatever hinders that, the whole file follows. */
  async #patchLastInstaller(blockMap: Buffer): Promise<boolean> {
    try {
      const lastMap = await readBlockMap(join(this.folder, INSTALLER_BLOCK_MAP));
      const stretches = planStretches(lastMap, await parseBlockMap(blockMap));
      if (stretches.every(({ from }) => from === 'new')) return false;
      await pipeline(this.#patchedContent(stretches), createWriteStream(this.#patched));
      if (await this.#isSound(this.#patched)) return true;
    } catch {
      // No installer or no list of its blocks from an earlier update, or a server that gives no parts of files.
    }
    await rm(this.#patched, { force: true });
    return false;
  }

  async *#patchedContent(stretches: readonly Stretch[]): AsyncGenerator<Uint8Array> {
    const missing = stretches.reduce((sum, { from, length }) => sum + (from === 'new' ? length : 0), 0);
    const progress = new Progress(missing, 0, this.onProgress);
    for (const { from, start, length } of stretches) {
      const end = start + length - 1;
      if (from === 'old') {
        yield* createReadStream(this.#installer, { start, end });
        continue;
      }
      const stall = new StallGuard(STALL_LIMIT_MS);
      const response = await fetchSecurely(this.file.url, {
        ...this.transport,
        signal: stall.signal,
        range: [start, end],
      });
      if (response.status !== 206) throw new Error('The server gives no parts of files');
      yield* received(response, stall, progress);
    }
  }

  async #fetchBlockMap(): Promise<Buffer | null> {
    const { blockMap } = this.file;
    if (!blockMap) return null;
    try {
      const signal = AbortSignal.timeout(STALL_LIMIT_MS);
      const response = await fetchSecurely(blockMap, { ...this.transport, signal });
      return response.ok ? Buffer.from(await response.arrayBuffer()) : null;
    } catch {
      // It only saves time.
      return null;
    }
  }

  async #isSound(path: string): Promise<boolean> {
    if ((await sizeOf(path)) !== this.file.size) return false;
    const checksum = createHash('sha512');
    await pipeline(createReadStream(path), checksum);
    return checksum.digest('base64') === this.file.sha512;
  }

  async #removeOtherParts(): Promise<void> {
    const own = [this.#part, this.#patched];
    for (const name of await readdir(this.folder)) {
      const path = join(this.folder, name);
      if (/\.(part|patched)$/.test(name) && !own.includes(path)) await rm(path, { force: true });
    }
  }
}

/** Whether the installer is still the file that arrived. Answers at once, since a process that ends waits for nothing. */
export function isIntact(installer: string, { sha512 }: ReleaseFile): boolean {
  try {
    return hash('sha512', readFileSync(installer), 'base64') === sha512;
  } catch {
    return false; // Somebody has removed it.
  }
}

async function* received(response: Response, stall: StallGuard, progress: Progress): AsyncGenerator<Uint8Array> {
  try {
    for await (const chunk of response.body ?? []) {
      stall.restart();
      progress.add(chunk.length);
      yield chunk;
    }
  } finally {
    stall.end();
  }
}

async function sizeOf(path: string): Promise<number> {
  const found = await stat(path).catch(() => null);
  return found?.size ?? 0;
}
