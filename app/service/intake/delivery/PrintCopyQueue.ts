import { join } from 'node:path';
import { copyErrorCode } from '../../../node/copyDestination.ts';
import { readRecord, writeRecord } from '../../../node/recordFile.ts';
import { messageOf } from '../../../shared/errors.ts';
import { SerialQueue } from '../../../shared/serial.ts';
import type { ServiceConsole } from '../../base/Service.ts';
import { type Delivery, deliverCopy } from './deliverCopy.ts';
import { MAX_AGE_MS, retryDelayMs, START_DELAY_MS, timeUntil } from './retryTimes.ts';

/** A delivery as it waits on disk: what it needs besides the file is looked up by its key when its time comes. */
export interface CopyOrder extends Pick<Delivery, 'src' | 'srcBase'> {
  name: string;
  /** Comes back with the outcome, also after a restart. */
  meta: Readonly<Record<string, unknown>>;
  subdir?: string;
  sidecar?: object;
  /** Stands for the file where something else is copied in its place. */
  key?: string;
}

export interface PrintCopyItem extends CopyOrder {
  id: string;
  attempts: number;
  firstAt: number;
  nextAt: number;
  lastError: string;
  /** Where its copy is being written: the application may end before that is done. */
  begun?: string;
  /** It was announced before, and has left the list since. */
  hasArrived?: true;
}

export type CopyResult =
  /** Only the run that delivered it knows where it is. */
  | { status: 'ok'; name: string; dest?: string }
  | { status: 'off' }
  /** Without `retry` the file itself is gone. */
  | { status: 'failed'; error: string; retry: boolean };

export type RetryOutcome =
  | { status: 'ok'; name: string; dest: string; attempts: number }
  /** A final one is not tried again. */
  | { status: 'failed'; error: string; final: boolean; attempts: number };

export interface CopyTarget {
  /** In the user's data folder. */
  folder: string;
  label: string;
  /** Empty when nothing is to be delivered. Fails when the settings can't be read: then everything waits. */
  destination(): Promise<string>;
  /** Everything else that belongs to a delivery. */
  detailsOf?(order: CopyOrder): Pick<Delivery, 'subfolder' | 'sidecar'>;
  /** Hears what came of an order that had to wait. */
  retried(order: CopyOrder, outcome: RetryOutcome): void | Promise<void>;
  /** Hears that a newer copy of the same file takes the place of one that waits. */
  replaced?(src: string): void;
}

/**
 * Delivers finished files into a folder that another program watches. What does not arrive waits on disk and is tried
 * again, for three days.
 */
export class PrintCopyQueue {
  /** Deliveries and changes of the list, one after another. */
  readonly #queue = new SerialQueue();
  readonly #passes = new SerialQueue();
  /** Null until it has been read; each change makes a new list. */
  #items: readonly PrintCopyItem[] | null = null;
  /** Their first delivery is up to whoever announced them. */
  readonly #announced = new Set<PrintCopyItem>();
  #timer: NodeJS.Timeout | undefined;
  #isStopped = true;
  #counter = 0;

  constructor(
    private readonly target: CopyTarget,
    private readonly logger: ServiceConsole,
    private readonly clock = Date.now,
  ) {}

  start(): void {
    this.#isStopped = false;
    this.#wake(START_DELAY_MS);
  }

  stop(): void {
    this.#isStopped = true;
    clearTimeout(this.#timer);
  }

  async copyNow(order: CopyOrder): Promise<CopyResult> {
    return this.deliver(await this.announce(order));
  }

  /**
   * Puts a copy on the list before it is made, so that it comes even if the application ends now; `deliver` has to follow.
   * A file that waits already waits once, as its newest copy.
   */
  async announce(
    order: CopyOrder,
    /** By an earlier run, which ended in the middle. */
    { wasAnnounced = false } = {},
  ): Promise<PrintCopyItem> {
    const now = this.clock();
    const item: PrintCopyItem = {
      ...order,
      id: `c${now.toString(36)}${++this.#counter}`,
      attempts: 0,
      firstAt: now,
      nextAt: now,
      lastError: '',
    };
    this.#announced.add(item);
    try {
      await this.#queue.run(async () => {
        const items = await this.#read();
        const old = items.find(sameFile(order));
        if (old) {
          const { id, attempts, firstAt, begun } = old;
          Object.assign(item, { id, attempts, firstAt, begun });
        } else if (wasAnnounced) {
          item.hasArrived = true;
          return;
        }
        this.#items = [...items.filter((each) => each !== old), item];
        await this.#save();
        if (old && old.src !== order.src) this.target.replaced?.(old.src);
      });
    } catch (error) {
      this.#warnOfList(error); // It is delivered all the same.
    }
    return item;
  }

  async deliver(item: PrintCopyItem): Promise<CopyResult> {
    if (item.hasArrived) return { status: 'ok', name: item.name };
    const outcome = await this.#try(item, this.clock());
    this.#announced.delete(item);
    if (outcome?.status === 'ok') return { status: 'ok', name: outcome.name, dest: outcome.dest };
    const { error } = outcome ?? { error: 'unknown' };
    if (error === 'off') return { status: 'off' };
    this.logger.warn(`[${this.target.label}] 복사 실패:`, { error });
    const retry = this.#items?.includes(item) === true;
    if (retry) this.#wake(retryDelayMs(1));
    return { status: 'failed', error, retry };
  }

  async pendingSources(): Promise<string[]> {
    return (await this.#read()).map(({ src }) => src);
  }

  /** Answers how many were tried. */
  async retryNow(): Promise<number> {
    if (this.#isStopped) return 0;
    for (const item of await this.#read()) item.nextAt = Math.min(item.nextAt, this.clock());
    return this.retryDue();
  }

  retryDue(): Promise<number> {
    return this.#passes.run(async () => {
      const now = this.clock();
      const waiting = async () => (await this.#read()).filter((item) => !this.#announced.has(item));
      let tried = 0;
      for (const item of (await waiting()).filter(({ nextAt }) => timeUntil(nextAt, now) === 0)) {
        if (this.#isStopped) break;
        const outcome = await this.#try(item, now);
        if (outcome) await this.#tell(item, outcome);
        tried += 1;
      }
      const next = Math.min(...(await waiting()).map(({ nextAt }) => timeUntil(nextAt, this.clock())));
      if (Number.isFinite(next)) this.#wake(next);
      return tried;
    });
  }

  /** Null: a newer copy of the file has come, or the settings can't be read, and nobody knows whether it is still wanted. */
  async #try(item: PrintCopyItem, now: number): Promise<RetryOutcome | null> {
    const destination = await this.target.destination().catch(() => null);
    return this.#queue.run(async () => {
      const isFirst = this.#announced.has(item);
      if (!isFirst && !this.#items?.includes(item)) return null;
      item.nextAt = now + retryDelayMs(1);
      if (destination === null) return null;
      const isLast = !isFirst && now - item.firstAt >= MAX_AGE_MS;
      const outcome = await this.#copy(destination, item, { isFirst, isLast });
      if (outcome.status === 'ok' || outcome.final) {
        this.#items = this.#items?.filter((each) => each !== item) ?? null;
      } else {
        const { attempts, error: lastError } = outcome;
        Object.assign(item, { attempts, lastError });
        if (!isFirst) item.nextAt = now + retryDelayMs(attempts);
      }
      await this.#save();
      return outcome;
    });
  }

  /** The first delivery of a newer copy counts as no further try of the file. */
  async #copy(
    destination: string,
    item: PrintCopyItem,
    { isFirst, isLast }: { isFirst: boolean; isLast: boolean },
  ): Promise<RetryOutcome> {
    if (!destination) return { status: 'failed', error: 'off', final: true, attempts: item.attempts };
    const attempts = isFirst ? Math.max(item.attempts, 1) : item.attempts + 1;
    let hasBegun = false;
    const begins = (dest: string) => {
      hasBegun = true;
      item.begun = dest;
      return this.#save();
    };
    const { src, srcBase, name, begun } = item;
    try {
      const delivery = { src, srcBase, name, ...this.target.detailsOf?.(item), begun, begins };
      return { status: 'ok', ...(await deliverCopy(destination, delivery)), attempts };
    } catch (failure) {
      if (hasBegun) delete item.begun; // It leaves nothing there; a folder out of reach may still hold an earlier copy.
      const error = copyErrorCode(failure);
      return { status: 'failed', error, final: error === 'source_missing' || isLast, attempts };
    }
  }

  async #tell(item: PrintCopyItem, outcome: RetryOutcome): Promise<void> {
    if (outcome.status === 'ok') {
      this.logger.log(`[${this.target.label}] 다시 시도해 복사함:`, { attempts: outcome.attempts });
    }
    try {
      await this.target.retried(item, outcome);
    } catch (error) {
      this.logger.warn(`[${this.target.label}] 결과 반영 실패:`, messageOf(error));
    }
  }

  async #read(): Promise<readonly PrintCopyItem[]> {
    this.#items ??= (await readRecord(this.#file, isWaitingList))?.items ?? [];
    return this.#items;
  }

  /** A list that could not be read stays as it is. */
  async #save(): Promise<void> {
    if (!this.#items) return;
    await writeRecord(this.#file, { items: this.#items }).catch((error) => {
      this.logger.warn(`[${this.target.label}] 대기열 저장 실패:`, messageOf(error));
    });
  }

  get #file(): string {
    return join(this.target.folder, 'pending.json');
  }

  #wake(delay: number): void {
    if (this.#isStopped) return;
    clearTimeout(this.#timer);
    const retry = () =>
      this.retryDue().catch((error) => {
        this.#warnOfList(error);
        this.#wake(retryDelayMs(1));
      });
    this.#timer = setTimeout(retry, Math.max(1000, delay)).unref();
  }

  #warnOfList(error: unknown): void {
    this.logger.warn(`[${this.target.label}] 대기열을 읽지 못함:`, messageOf(error));
  }
}

const sameFile = (order: CopyOrder) => (item: CopyOrder) => (item.key ?? item.src) === (order.key ?? order.src);

function isWaitingList(value: unknown): value is { items: PrintCopyItem[] } {
  return Array.isArray((value as { items?: unknown } | null)?.items);
}
