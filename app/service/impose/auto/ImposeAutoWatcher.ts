import type { Dirent, Stats } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { AUTO_KINDS, type AutoKind, SIDECAR_SUFFIX } from '../../../shared/impose/autoLink.ts';
import type { WatcherStatus } from '../../../shared/impose/imposeJobs.ts';
import { answerWithin, TimeLimitExceeded } from '../../../shared/timeLimit.ts';
import { fileExists } from '../../base/files.ts';
import type { ServiceConsole } from '../../base/Service.ts';
import { ACCESS_TIMEOUT_MS, copyErrorCode } from '../../intake/copyDestination.ts';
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
  /** A job has the file already. */
  isKnown(path: string): boolean;
  lang(): string;
  readonly logger: ServiceConsole;
  readonly intervalMs?: number;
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
  /** As the last pass saw each file. */
  readonly #seen = new Map<string, Pick<Stats, 'size' | 'mtimeMs'>>();
  readonly #busy = new Set<string>();
  #timer: NodeJS.Timeout | undefined;
  #pass: Promise<void> | null = null;
  /** Its missing folders have been made. */
  #preparedRoot = '';
  /** It still owes an answer. */
  #silentRoot: string | null = null;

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
    this.#seen.clear();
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
    this.#timer = setTimeout(async () => {
      await this.tick().catch((error) => this.watching.logger.warn('[ImposeAutoWatcher]', codeOf(error)));
      if (this.running) this.#schedule(this.watching.intervalMs ?? POLL_MS);
    }, delay).unref();
  }

  async #look(): Promise<void> {
    const root = (await this.watching.getRoot().catch(() => '')).trim();
    if (!root) return this.#tell('no_folder', '');
    let entries: Dirent[];
    try {
      const folder = await this.#ask(root, () => stat(root));
      if (!folder.isDirectory()) return this.#tell('unreachable', root, 'not_dir');
      entries = await this.#ask(root, () => readdir(root, { withFileTypes: true }));
    } catch (error) {
      return codeOf(error) === 'ENOENT'
        ? this.#tell('missing', root, 'ENOENT')
        : this.#tell('unreachable', root, copyErrorCode(error));
    }
    this.#tell('watching', root);

    const present = new Set<string>();
    for (const kind of AUTO_KINDS) {
      for (const folder of await this.#foldersOf(root, entries, kind)) await this.#lookInto(folder, kind, present);
    }
    this.#preparedRoot = root;
    for (const path of this.#seen.keys()) if (!present.has(path)) this.#seen.delete(path);
  }

  /** A dead share answers nobody for minutes, and each question keeps a thread of the process waiting: one is enough. */
  async #ask<Answer>(root: string, question: () => Promise<Answer>): Promise<Answer> {
    if (this.#silentRoot === root) throw new TimeLimitExceeded(ACCESS_TIMEOUT_MS);
    const answer = question();
    try {
      return await answerWithin(ACCESS_TIMEOUT_MS, answer);
    } catch (error) {
      if (error instanceof TimeLimitExceeded) {
        const isHeard = () => {
          if (this.#silentRoot === root) this.#silentRoot = null;
        };
        this.#silentRoot = root;
        answer.then(isHeard, isHeard);
      }
      throw error;
    }
  }

  async #foldersOf(root: string, entries: readonly Dirent[], kind: AutoKind): Promise<string[]> {
    const folders = foldersOfKind(root, entries, kind);
    if (folders.length > 0 || root === this.#preparedRoot) return folders;
    try {
      return [await answerWithin(ACCESS_TIMEOUT_MS, makeKindFolder(root, kind, this.watching.lang()))];
    } catch (error) {
      this.watching.logger.warn('[ImposeAutoWatcher] 종류 폴더를 만들지 못함:', { kind, error: codeOf(error) });
      return [];
    }
  }

  async #lookInto(folder: string, kind: AutoKind, present: Set<string>): Promise<void> {
    const list = answerWithin(ACCESS_TIMEOUT_MS, readdir(folder, { withFileTypes: true }));
    for (const entry of await list.catch(() => [])) {
      if (!entry.isFile() || !/^(?!~\$|\.).*\.pdf$/i.test(entry.name)) continue;
      const path = join(folder, entry.name);
      const key = path.toLowerCase();
      present.add(key);
      if (await this.#hasSettled(path, key)) this.#handOver(path, key, kind);
    }
  }

  /** Two passes saw the same. */
  async #hasSettled(path: string, key: string): Promise<boolean> {
    const before = this.#seen.get(key);
    this.#seen.delete(key);
    if (this.#busy.has(key) || this.watching.isKnown(path)) return false;
    const now = await answerWithin(ACCESS_TIMEOUT_MS, stat(path)).catch(() => null);
    if (!now) return false;
    if (before?.size === now.size && before.mtimeMs === now.mtimeMs && now.size > 0) return true;
    this.#seen.set(key, { size: now.size, mtimeMs: now.mtimeMs });
    return false;
  }

  /** Nobody waits for it: a large file takes long to read. */
  async #handOver(path: string, key: string, kind: AutoKind): Promise<void> {
    this.#busy.add(key);
    try {
      const sidecarPath = path + SIDECAR_SUFFIX;
      await this.watching.onFile({ path, kind, sidecarPath: (await fileExists(sidecarPath)) ? sidecarPath : null });
    } catch (error) {
      this.watching.logger.warn('[ImposeAutoWatcher] 파일 처리 실패:', codeOf(error));
    }
    this.#busy.delete(key);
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
