import { join } from 'node:path';
import { messageOf } from '../../../shared/errors.ts';
import { SerialQueue } from '../../../shared/serial.ts';
import type { ServiceConsole } from '../../base/Service.ts';
import { copyErrorCode } from '../copyDestination.ts';
import { readRecord, writeRecord } from '../records/recordFile.ts';
import { type Delivery, deliverCopy } from './deliverCopy.ts';
import { MAX_AGE_MS, retryDelayMs, START_DELAY_MS } from './retryTimes.ts';

/** A delivery as it waits on disk: what it needs besides the file is looked up by its key when its time comes. */
export interface CopyOrder {
  src: string;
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
}

export type CopyResult =
  | { status: 'ok'; name: string; dest: string }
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
  #items: PrintCopyItem[] | null = null;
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
    try {
      const destination = await this.target.destination();
      if (!destination) return { status: 'off' };
      return await this.#queue.run(async () => {
        const delivered = await deliverCopy(destination, this.#deliveryOf(order));
        await this.#forget(order);
        return { status: 'ok', ...delivered };
      });
    } catch (failure) {
      const error = copyErrorCode(failure);
      this.logger.warn(`[${this.target.label}] 복사 실패:`, { error });
      return { status: 'failed', error, retry: error !== 'source_missing' && (await this.#wait(order, error)) };
    }
  }

  /** Answers how many were tried. */
  async retryNow(): Promise<number> {
    if (this.#isStopped) return 0;
    const items = await this.#read();
    for (const item of items) item.nextAt = Math.min(item.nextAt, this.clock());
    return items.length ? this.retryDue() : 0;
  }

  retryDue(): Promise<number> {
    return this.#passes.run(async () => {
      const now = this.clock();
      const due = (await this.#read()).filter(({ nextAt }) => nextAt <= now);
      let tried = 0;
      for (const item of due) {
        if (this.#isStopped) break;
        await this.#retry(item, now);
        tried += 1;
      }
      const next = Math.min(...(await this.#read()).map(({ nextAt }) => nextAt));
      if (Number.isFinite(next)) this.#wake(next - this.clock());
      return tried;
    });
  }

  async pendingSources(): Promise<string[]> {
    return (await this.#read()).map(({ src }) => src);
  }

  async #retry(item: PrintCopyItem, now: number): Promise<void> {
    const destination = await this.target.destination().catch(() => null);
    if (destination === null) {
      item.nextAt = now + retryDelayMs(1); // Nobody knows whether the file is still wanted.
      return;
    }
    // In one go with the list: a newer copy of the file may come at any moment.
    const outcome = await this.#queue.run(async () => {
      const items = await this.#read();
      if (!items.includes(item)) return null;
      const outcome = await this.#tryAgain(destination, item, now);
      if (outcome.status === 'ok' || outcome.final) {
        this.#items = items.filter((each) => each !== item);
      } else {
        const { attempts, error: lastError } = outcome;
        Object.assign(item, { attempts, lastError, nextAt: now + retryDelayMs(attempts) });
      }
      await this.#save();
      return outcome;
    });
    if (!outcome) return;
    if (outcome.status === 'ok') {
      this.logger.log(`[${this.target.label}] 다시 시도해 복사함:`, { attempts: outcome.attempts });
    }
    await this.#tell(item, outcome);
  }

  async #tryAgain(destination: string, item: PrintCopyItem, now: number): Promise<RetryOutcome> {
    if (!destination) return { status: 'failed', error: 'off', final: true, attempts: item.attempts };
    const attempts = item.attempts + 1;
    let hasBegun = false;
    const begins = (dest: string) => {
      hasBegun = true;
      item.begun = dest;
      return this.#save();
    };
    try {
      const delivery = { ...this.#deliveryOf(item), begun: item.begun, begins };
      return { status: 'ok', ...(await deliverCopy(destination, delivery)), attempts };
    } catch (failure) {
      if (hasBegun) delete item.begun; // It leaves nothing there; a folder out of reach may still hold an earlier copy.
      const error = copyErrorCode(failure);
      const final = error === 'source_missing' || now - item.firstAt >= MAX_AGE_MS;
      return { status: 'failed', error, final, attempts };
    }
  }

  async #tell(order: CopyOrder, outcome: RetryOutcome): Promise<void> {
    try {
      await this.target.retried(order, outcome);
    } catch (error) {
      this.logger.warn(`[${this.target.label}] 결과 반영 실패:`, messageOf(error));
    }
  }

  #deliveryOf(order: CopyOrder): Delivery {
    const { src, name } = order;
    return { src, name, ...this.target.detailsOf?.(order) };
  }

  /** A file that waits already waits once, as its newest copy. False: the list can't be read, so nothing waits. */
  async #wait(order: CopyOrder, lastError: string): Promise<boolean> {
    const now = this.clock();
    const nextAt = now + retryDelayMs(1);
    try {
      await this.#queue.run(async () => {
        const items = await this.#read();
        const waiting = items.find(sameFile(order));
        const replaced = waiting && waiting.src !== order.src ? waiting.src : null;
        if (waiting) Object.assign(waiting, order, { lastError, nextAt });
        else items.push({ ...order, id: this.#newId(now), attempts: 1, firstAt: now, nextAt, lastError });
        await this.#save();
        if (replaced) this.target.replaced?.(replaced);
      });
    } catch (error) {
      this.#warnOfList(error);
      return false;
    }
    this.#wake(retryDelayMs(1));
    return true;
  }

  /** The newest copy has arrived: an older one of the same file would be printed beside it. */
  async #forget(order: CopyOrder): Promise<void> {
    try {
      const items = await this.#read();
      const old = items.filter(sameFile(order));
      if (old.length === 0) return;
      this.#items = items.filter((item) => !old.includes(item));
      await this.#save();
      for (const { src } of old) if (src !== order.src) this.target.replaced?.(src);
    } catch (error) {
      this.#warnOfList(error); // The copy has arrived all the same.
    }
  }

  #warnOfList(error: unknown): void {
    this.logger.warn(`[${this.target.label}] 대기열을 읽지 못함:`, messageOf(error));
  }

  #newId(now: number): string {
    this.#counter += 1;
    return `c${now.toString(36)}${this.#counter}`;
  }

  async #read(): Promise<PrintCopyItem[]> {
    this.#items ??= (await readRecord(this.#file, isWaitingList))?.items ?? [];
    return this.#items;
  }

  async #save(): Promise<void> {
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
}

const sameFile = (order: CopyOrder) => (item: CopyOrder) => (item.key ?? item.src) === (order.key ?? order.src);

function isWaitingList(value: unknown): value is { items: PrintCopyItem[] } {
  return Array.isArray((value as { items?: unknown } | null)?.items);
}
