import { copyFile, mkdir, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { onceWithinReach } from '../../../node/askFolder.ts';
import { copyErrorCode } from '../../../node/copyDestination.ts';
import { fileExists, replaceFile } from '../../../node/files.ts';
import { readRecord } from '../../../node/recordFile.ts';
import type { EngineMessage } from '../../../shared/engineCommands.ts';
import { messageOf } from '../../../shared/errors.ts';
import { outlineNameFor } from '../../../shared/intake/madeNames.ts';
import { SerialQueue } from '../../../shared/serial.ts';
import type { ServiceConsole } from '../../base/Service.ts';
import { deliverCopy } from '../delivery/deliverCopy.ts';
import { MAX_AGE_MS, MINUTE, retryDelayMs, START_DELAY_MS, timeUntil } from '../delivery/retryTimes.ts';
import type { OutlineResult } from './OutlineEngine.ts';

const MAX_PENDING = 3000;
/** How often it looks whether the rest of intake has become idle. */
const POLL_MS = 5000;

/** Where the news of a copy belongs, also when it comes in a later run. */
export interface OutlinedFile {
  /** Of the file's results, and its name there. */
  resultKey: string | null;
  fileName: string;
  /** The customer's. */
  folder: string;
  /** The file to be outlined has other fonts than the customer's already. */
  substitute: boolean;
  deadlineS: number;
  maxPages: number;
  /** Of its inspection, if there was one, and when that was. */
  recordPath?: string;
  inspectedAt?: string;
}

interface Wanted {
  /** The copy's name when no page keeps its text. */
  name: string;
  /** Its folder below the one that gathers all copies, */
  relDir?: string;
  /** or its own, whatever is set later. */
  destDir?: string;
  meta: OutlinedFile;
}

/** `src` may be moved or deleted as soon as it waits. It lies below `srcBase`, which may be on a share. */
export type OutlineOrder = Wanted & { src: string; srcBase: string };

export interface OutlineItem extends Wanted {
  id: string;
  /** Made: only its delivery is left. Ending: its owner is being told what came of it. */
  state: 'queued' | 'running' | 'made' | 'ending';
  enqueuedAt: number;
  /** Of the engine's work. */
  startedAt?: number;
  endedAt?: number;
  result?: OutlineResult;
  attempts: number;
  nextAt?: number;
  lastError?: string;
  /** Where it was written last: the application may have ended before that was done. */
  begun?: string;
}

type EngineTimes = Partial<Pick<OutlineItem, 'startedAt' | 'endedAt'>>;

export type OutlineEvent =
  | { type: 'queued'; restart?: true }
  | { type: 'start'; waitMs: number }
  | { type: 'progress'; progress: EngineMessage }
  | OutlineOutcome;

/** With `retry` the copy is made and waits for its folder; after all others the file has left the queue. */
export type OutlineOutcome = EngineTimes &
  (
    | { type: 'done'; result: OutlineResult; waitMs: number; attempts: number; name?: string; dest?: string }
    | { type: 'retry' | 'gaveup'; result: OutlineResult; error: string; attempts: number }
    | { type: 'skipped'; code: 'queue_full' | 'source_missing' | 'off'; error?: string }
  );

export interface OutlineOwner {
  /** In the user's data folder. */
  folder: string;
  /** `dest` gathers all copies; empty: each goes to its customer. Fails when nobody can tell: then everything waits. */
  settings(): Promise<{ on: boolean; dest: string }>;
  make(
    input: string,
    output: string,
    file: OutlinedFile,
    onProgress: (progress: EngineMessage) => void,
  ): Promise<OutlineResult>;
  /** Whether customers' files are being worked on: they go first. */
  isBusy(): boolean;
  /** Hears of everything in its order. */
  heard(file: OutlinedFile, event: OutlineEvent): void | Promise<void>;
}

/**
 * Makes copies with outlined text, one at a time and only while nothing else is to be done, since each may take half an
 * hour. Files wait on disk as copies of their own; a copy that does not arrive is delivered later.
 */
export class OutlineQueue {
  readonly #file = new SerialQueue();
  readonly #events = new SerialQueue();
  #items: OutlineItem[] | null = null;
  /** What is being made or delivered. */
  #current: OutlineItem | null = null;
  /** What its owner hears of the running one in place of its result, which nobody wants any more. */
  #instead: OutlineOutcome | 'nothing' | null = null;
  #isWorking = false;
  #isStopped = true;
  #timer: NodeJS.Timeout | undefined;
  #counter = 0;

  constructor(
    private readonly owner: OutlineOwner,
    private readonly logger: ServiceConsole,
    private readonly clock = Date.now,
  ) {}

  async start(): Promise<void> {
    this.#isStopped = false;
    this.#wake(START_DELAY_MS);
    const items = await this.#read();
    const waiting = items.filter(({ state }) => state === 'queued');
    await Promise.all(waiting.map((item) => this.#tell(item.meta, { type: 'queued', restart: true })));
  }

  /** What runs is thrown away, and begun anew after the next start. */
  stop(): void {
    this.#isStopped = true;
    clearTimeout(this.#timer);
  }

  /** Everything that is not done yet; null as long as that isn't known. */
  get items(): readonly Readonly<OutlineItem>[] | null {
    return this.#items;
  }

  async enqueue({ src, srcBase, ...wanted }: OutlineOrder): Promise<'queued' | 'full' | 'failed'> {
    const items = await this.#read();
    if (items.length >= MAX_PENDING) {
      await this.#tell(wanted.meta, { type: 'skipped', code: 'queue_full' });
      return 'full';
    }
    const now = this.clock();
    const id = `o${now.toString(36)}${++this.#counter}`;
    const item: OutlineItem = { ...wanted, id, state: 'queued', enqueuedAt: now, attempts: 0 };
    try {
      await mkdir(this.#workFolder, { recursive: true });
      await onceWithinReach(srcBase, () => copyFile(src, this.#inputOf(item)));
    } catch (failure) {
      await this.#removeFiles(item);
      const error = (await fileExists(src)) ? copyErrorCode(failure) : 'source_missing';
      await this.#tell(wanted.meta, { type: 'skipped', code: 'source_missing', error });
      return 'failed';
    }
    // The customer's folder has a new file of that name: a copy of the old one would be taken for the new one's.
    await this.#drop(items.filter(sameFile(item)), 'nothing');
    items.push(item);
    const told = this.#tell(item.meta, { type: 'queued' });
    await this.#save();
    await told;
    this.#wake(0);
    return 'queued';
  }

  /** Forgets everything that waits, and the result of what runs. Answers how many files were waiting. */
  async clear(): Promise<number> {
    return this.#drop([...(await this.#read())], { type: 'skipped', code: 'off' });
  }

  /** Tries at once what waits for its folder. */
  async retryNow(): Promise<void> {
    for (const item of await this.#read()) item.nextAt = 0;
    this.#wake(0);
  }

  #wake(delay: number): void {
    if (this.#isStopped) return;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.#work(), Math.max(0, delay)).unref();
  }

  async #work(): Promise<void> {
    if (this.#isWorking) return; // It looks at the list once more before it ends.
    this.#isWorking = true;
    try {
      while (await this.#doNext());
    } catch (error) {
      this.logger.warn('[OutlineQueue] 나중에 다시 시도:', messageOf(error));
      this.#wake(MINUTE);
    }
    this.#isWorking = false;
  }

  /** False: there is nothing to do for now. */
  async #doNext(): Promise<boolean> {
    const items = await this.#read();
    if (items.length === 0) return false;
    const { on, dest } = await this.owner.settings();
    if (this.#isStopped) return false;
    if (!on) {
      await this.clear();
      return false;
    }
    const now = this.clock();
    const made = items.filter(({ state }) => state === 'made');
    const due = made.find(({ nextAt = 0 }) => timeUntil(nextAt, now) === 0);
    const next = due ?? items.find(({ state }) => state === 'queued');
    if (next && (due || !this.owner.isBusy())) {
      this.#current = next;
      await (due ? this.#deliver(next, dest) : this.#make(next));
      this.#current = null;
      return true;
    }
    const times = made.map(({ nextAt = 0 }) => timeUntil(nextAt, now));
    if (next) times.push(POLL_MS);
    if (times.length) this.#wake(Math.min(...times));
    return false;
  }

  async #make(item: OutlineItem): Promise<void> {
    const { meta, enqueuedAt } = item;
    const startedAt = this.clock();
    const waitMs = startedAt - enqueuedAt;
    this.#instead = null;
    Object.assign(item, { state: 'running', startedAt });
    await this.#tell(meta, { type: 'start', waitMs });
    const output = this.#outputOf(item);
    let result = await this.owner
      .make(this.#inputOf(item), output, meta, (progress) => void this.#tell(meta, { type: 'progress', progress }))
      .catch((): OutlineResult => ({ status: 'failed', code: 'unexpected' }));
    if (this.#isStopped) {
      await remove(output);
      item.state = 'queued';
      return;
    }
    const endedAt = this.clock();
    const instead = this.#instead as OutlineOutcome | 'nothing' | null; // It may have been set meanwhile.
    if (instead) {
      return this.#end([item], instead === 'nothing' ? instead : { ...instead, startedAt, endedAt });
    }
    const isMade = result.status === 'created' || result.status === 'partial';
    if (isMade && !(await fileExists(output))) result = { ...result, status: 'failed', code: 'save_error' };
    if (!isMade || result.status === 'failed') {
      return this.#end([item], { type: 'done', result, waitMs, attempts: 0, startedAt, endedAt });
    }
    Object.assign(item, { state: 'made', result, endedAt, nextAt: endedAt });
    if (await this.#save()) await remove(this.#inputOf(item));
  }

  async #deliver(item: OutlineItem, dest: string): Promise<void> {
    const { meta, enqueuedAt, startedAt = enqueuedAt, endedAt = startedAt, result = { status: 'failed' } } = item;
    const attempts = item.attempts + 1;
    const facts = { result, attempts, startedAt, endedAt };
    try {
      const delivered = await this.#copyOut(item, outlineNameFor(item.name, result.status), dest);
      return await this.#end([item], { type: 'done', ...facts, waitMs: startedAt - enqueuedAt, ...delivered });
    } catch (failure) {
      const error = copyErrorCode(failure);
      const now = this.clock();
      if (error === 'source_missing' || now - endedAt >= MAX_AGE_MS) {
        return this.#end([item], { type: 'gaveup', ...facts, error });
      }
      Object.assign(item, { attempts, lastError: error, nextAt: now + retryDelayMs(attempts) });
      await this.#save();
      await this.#tell(meta, { type: 'retry', ...facts, error });
    }
  }

  #copyOut(item: OutlineItem, name: string, dest: string): Promise<{ name: string; dest: string }> {
    const { destDir, relDir, meta, begun } = item;
    const subfolder = async (destination: string) => {
      const folder = join(destination, relDir ?? '');
      await mkdir(folder, { recursive: true });
      return folder;
    };
    // No other step gives such names: the customer's folder needs no lock, which would hold up all others.
    return deliverCopy(destDir ?? (dest || meta.folder), {
      src: this.#outputOf(item),
      name,
      begun,
      begins: async (dest) => {
        item.begun = dest;
        await this.#save();
      },
      ...(!destDir && dest && { subfolder }),
    });
  }

  /** Takes files out of the queue; the one that is worked on goes when that has ended. */
  async #drop(items: readonly OutlineItem[], outcome: OutlineOutcome | 'nothing'): Promise<number> {
    const waiting = items.filter((item) => item !== this.#current && item.state !== 'ending');
    if (items.some((item) => item === this.#current)) this.#instead = outcome;
    if (waiting.length) await this.#end(waiting, outcome);
    return waiting.length;
  }

  /** They leave the list only after their owner knows: killed in between, the application tells it once more. */
  async #end(ended: readonly OutlineItem[], outcome: OutlineOutcome | 'nothing'): Promise<void> {
    for (const item of ended) item.state = 'ending';
    if (outcome !== 'nothing') await Promise.all(ended.map(({ meta }) => this.#tell(meta, outcome)));
    const items = await this.#read();
    const left = items.filter((item) => !ended.includes(item));
    items.splice(0, items.length, ...left);
    await this.#save();
    for (const item of ended) await this.#removeFiles(item);
  }

  #tell(file: OutlinedFile, event: OutlineEvent): Promise<void> {
    return this.#events.run(async () => {
      try {
        await this.owner.heard(file, event);
      } catch (error) {
        this.logger.warn('[OutlineQueue] 결과 반영 실패:', messageOf(error));
      }
    });
  }

  /** Always the same list, which is changed in place. */
  #read(): Promise<OutlineItem[]> {
    return this.#file.run(async () => {
      if (this.#items) return this.#items;
      const items = (await readRecord(this.#path, isWaitingList))?.items ?? [];
      for (const item of items) item.state = item.result ? 'made' : 'queued';
      await this.#removeLeftovers(items);
      this.#items = items;
      return items;
    });
  }

  /** False: what is on disk is older. The queue goes on with what it knows. */
  #save(): Promise<boolean> {
    return this.#file.run(async () => {
      try {
        await replaceFile(this.#path, JSON.stringify({ items: this.#items }));
        return true;
      } catch (error) {
        this.logger.warn('[OutlineQueue] 대기열 저장 실패:', messageOf(error));
        return false;
      }
    });
  }

  /** An engine or an application that was killed leaves large files. */
  async #removeLeftovers(items: readonly OutlineItem[]): Promise<void> {
    const wanted = new Set(items.map((item) => (item.result ? this.#outputOf(item) : this.#inputOf(item))));
    for (const name of await readdir(this.#workFolder).catch(() => [])) {
      const path = join(this.#workFolder, name);
      if (!wanted.has(path)) await remove(path);
    }
  }

  async #removeFiles(item: OutlineItem): Promise<void> {
    await remove(this.#inputOf(item));
    await remove(this.#outputOf(item));
  }

  #inputOf({ id }: OutlineItem): string {
    return join(this.#workFolder, `${id}.pdf`);
  }

  #outputOf({ id }: OutlineItem): string {
    return join(this.#workFolder, `${id}_out.pdf`);
  }

  get #workFolder(): string {
    return join(this.owner.folder, 'work');
  }

  get #path(): string {
    return join(this.owner.folder, 'pending.json');
  }
}

/** What somebody holds open goes at the next start. */
async function remove(path: string): Promise<void> {
  await rm(path, { force: true }).catch(() => undefined);
}

const sameFile = (wanted: Wanted) => (item: Wanted) =>
  item.meta.folder === wanted.meta.folder && item.meta.fileName === wanted.meta.fileName;

function isWaitingList(value: unknown): value is { items: OutlineItem[] } {
  return Array.isArray((value as { items?: unknown } | null)?.items);
}
