import type { Stats } from 'node:fs';
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { askFolder } from '../../../node/askFolder.ts';
import { copyErrorCode } from '../../../node/copyDestination.ts';
import { type FolderEntry, fileExists, readFolder } from '../../../node/files.ts';
import { AUTO_KINDS, type AutoKind, SIDECAR_SUFFIX } from '../../../shared/impose/autoLink.ts';
import type { WatcherStatus } from '../../../shared/impose/imposeJobs.ts';
import type { ServiceConsole } from '../../base/Service.ts';
import { codeOf } from '../errorCode.ts';
import { foldersOfKind, makeKindFolder } from './kindFolders.ts';

const POLL_MS = 1000;

export interface AutoFile {
  path: string;
  kind: AutoKind;
  sidecarPath: string | null;
}

interface Watching {
  /** The watched folder; empty when there is none. */
  getRoot(): Promise<string>;
  /** Gets every PDF that has stopped changing. One for which it makes no job comes again. */
  onFile(file: AutoFile): Promise<void>;
  /** The watched folder is there. */
  reached(): void;
  /** Tells which files have a job already, as they are now. Asked anew for each pass. */
  known(): (path: string, now: Stats) => boolean;
  lang(): string;
  readonly logger: ServiceConsole;
}

/**
 * Looks for new PDFs in the folders of each kind. They often lie on a share that comes and goes: no access waits for long,
 * and the watched folder itself is never made.
 */
export class ImposeAutoWatcher {
  state: { status: WatcherStatus; root: string; at: string | null; error: string | null } = {
    status: 'off',
    root: '',
    at: null,
    error: null,
  };
  /** As the last pass saw each file that is new. */
  #seen: ReadonlyMap<string, Stats> = new Map();
  readonly #busy = new Set<string>();
  #timer: NodeJS.Timeout | undefined;
  #pass: Promise<void> | null = null;
  /** Its missing folders have been made. */
  #preparedRoot = '';

  constructor(private readonly watching: Watching) {}

  get running(): boolean {
    return this.#timer !== undefined;
  }

  start(): void {
    if (!this.running) this.#schedule(0);
  }

  stop(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#seen = new Map();
    this.#tell('off', '');
  }

  /** One look at everything; whoever asks during one waits for its end. */
  tick(): Promise<void> {
    this.#pass ??= this.#look().finally(() => {
      this.#pass = null;
    });
    return this.#pass;
  }

  #schedule(delay: number): void {
    const timer = setTimeout(async () => {
      await this.tick().catch((error) => this.watching.logger.warn('[ImposeAutoWatcher]', codeOf(error)));
      const isStillOurs = this.#timer === timer; // Else it was stopped meanwhile, and perhaps started anew.
      if (isStillOurs) this.#schedule(POLL_MS);
    }, delay).unref();
    this.#timer = timer;
  }

  async #look(): Promise<void> {
    const root = (await this.watching.getRoot().catch(() => '')).trim();
    if (!root) return this.#tell('no_folder', '');
    let entries: FolderEntry[];
    try {
      const folder = await askFolder(root, () => stat(root));
      if (!folder.isDirectory()) return this.#tell('unreachable', root, 'not_dir');
      entries = await askFolder(root, () => readFolder(root));
    } catch (error) {
      return codeOf(error) === 'ENOENT'
        ? this.#tell('missing', root, 'ENOENT')
        : this.#tell('unreachable', root, copyErrorCode(error));
    }
    this.#tell('watching', root);
    this.watching.reached();

    const isKnown = this.watching.known();
    const seen = new Map<string, Stats>();
    for (const { path, kind } of await this.#pdfsBelow(root, entries)) {
      if (this.#busy.has(path)) continue;
      const now = await askFolder(root, () => stat(path)).catch(() => null);
      if (!now || isKnown(path, now)) continue;
      if (isSame(now, this.#seen.get(path))) this.#handOver(path, kind, root);
      else seen.set(path, now);
    }
    this.#seen = seen;
  }

  async #pdfsBelow(root: string, entries: readonly FolderEntry[]): Promise<Pick<AutoFile, 'path' | 'kind'>[]> {
    const files = [];
    for (const kind of AUTO_KINDS) {
      for (const folder of await this.#foldersOf(root, entries, kind)) {
        for (const path of await pdfsIn(folder, root)) files.push({ path, kind });
      }
    }
    this.#preparedRoot = root;
    return files;
  }

  async #foldersOf(root: string, entries: readonly FolderEntry[], kind: AutoKind): Promise<string[]> {
    const folders = foldersOfKind(root, entries, kind);
    if (folders.length > 0 || root === this.#preparedRoot) return folders;
    try {
      return [await askFolder(root, () => makeKindFolder(root, kind, this.watching.lang()))];
    } catch (error) {
      this.watching.logger.warn('[ImposeAutoWatcher] 종류 폴더를 만들지 못함:', { kind, error: codeOf(error) });
      return [];
    }
  }

  /** Nobody waits for it: a large file takes long to read. */
  async #handOver(path: string, kind: AutoKind, root: string): Promise<void> {
    this.#busy.add(path);
    try {
      const sidecarPath = path + SIDECAR_SUFFIX;
      const hasSidecar = await askFolder(root, () => fileExists(sidecarPath));
      await this.watching.onFile({ path, kind, sidecarPath: hasSidecar ? sidecarPath : null });
    } catch (error) {
      this.watching.logger.warn('[ImposeAutoWatcher] 파일 처리 실패:', codeOf(error));
    }
    this.#busy.delete(path);
  }

  #tell(status: WatcherStatus, root: string, error: string | null = null): void {
    const { logger } = this.watching;
    const isNews = status !== this.state.status || root !== this.state.root;
    this.state = { status, root, at: new Date().toISOString(), error };
    if (isNews && status === 'watching') logger.log('[ImposeAutoWatcher] 감시 중');
    if (isNews && status === 'unreachable') {
      logger.warn('[ImposeAutoWatcher] 감시 폴더에 접근할 수 없음 — 다음에 다시 봄:', { error });
    }
  }
}

/** Neither hidden files nor those that an office program keeps beside an open one. */
async function pdfsIn(folder: string, root: string): Promise<string[]> {
  const entries = await askFolder(root, () => readFolder(folder)).catch(() => []);
  return entries
    .filter((entry) => entry.isFile() && /^(?!~\$|\.).*\.pdf$/i.test(entry.name))
    .map(({ name }) => join(folder, name));
}

/** Two passes in a row saw the same: nobody writes it any more. */
function isSame(now: Stats, before: Stats | undefined): boolean {
  return now.size > 0 && now.size === before?.size && now.mtimeMs === before.mtimeMs;
}
