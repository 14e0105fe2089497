import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { fileExists } from '../../../node/files.ts';
import { readRecord, writeRecord } from '../../../node/recordFile.ts';
import { runtime } from '../../../node/runtime.ts';
import { messageOf } from '../../../shared/errors.ts';
import { config } from '../../../shared/mediator/Config.ts';
import { KeyedQueue, SerialQueue } from '../../../shared/serial.ts';
import type { ServiceConsole } from '../../base/Service.ts';
import { reportToWeb } from '../reportToWeb.ts';

interface Receipt {
  qk_id: string;
  orderCode: string;
  /** The fetched file before it gets its place. As long as it is there, the order was not delivered. */
  file: string;
  /** Its record in the hot folder, which is there first. */
  sidecar: string;
}

/**
 * The orders that lie in a hot folder and of which the web service doesn't know that yet. It would give them to us again
 * at the next start, and they would be printed twice: each is reported until the report is taken.
 */
export class OrderReceipts {
  readonly #path = join(runtime().userDataDir, 'order-receipts.json');
  readonly #writes = new SerialQueue();
  readonly #reports = new KeyedQueue();
  readonly #receipts = new Map<string, Receipt>();
  readonly #delivered = new Set<string>();
  /** When the web service took each report of this run. */
  readonly #toldAt = new Map<string, number>();

  constructor(private readonly logger: ServiceConsole) {}

  /** Finds what an earlier run of the application has left. */
  async start(): Promise<void> {
    const left = (await readRecord(this.#path, isReceipts)) ?? {};
    for (const [key, receipt] of Object.entries(left)) {
      if (await fileExists(receipt.file)) {
        await rm(receipt.sidecar, { force: true }).catch(() => undefined); // Its name is only left unused.
        continue;
      }
      this.#receipts.set(key, receipt);
      this.#delivered.add(key);
    }
    if (Object.keys(left).length > this.#receipts.size) await this.#save();
  }

  /** Whether the order is there, though a list that was asked for at this time (`performance.now()`) names it. */
  isOutdatedIn(askedAt: number, key: string): boolean {
    return this.#delivered.has(key) || (this.#toldAt.get(key) ?? Number.NEGATIVE_INFINITY) > askedAt;
  }

  /** To be called right before the file gets its place: the application may end right after. */
  async prepare(key: string, receipt: Receipt): Promise<void> {
    this.#receipts.set(key, receipt);
    await this.#save();
  }

  /** The file didn't get its place, or the web service knows that it has. */
  async forget(key: string): Promise<void> {
    this.#receipts.delete(key);
    this.#delivered.delete(key);
    await this.#save();
  }

  /** For an order that is there. One without a receipt can't be reported: it is known here alone. */
  async report(key: string): Promise<void> {
    this.#delivered.add(key);
    await this.#send(key);
  }

  async reportWaiting(): Promise<void> {
    for (const key of [...this.#delivered]) await this.#send(key);
  }

  #send(key: string): Promise<void> {
    return this.#reports.run(key, async () => {
      const receipt = this.#receipts.get(key);
      if (!receipt) return;
      const { qk_id, orderCode } = receipt;
      const record = { qk_id, orderCode };
      if (!(await reportToWeb(config.bridgeReceivedUrl, record, 'received', { orderCode }, this.logger))) return;
      this.#toldAt.set(key, performance.now());
      await this.forget(key);
    });
  }

  /** An order is worth more than its receipt: without one it may come a second time. */
  #save(): Promise<void> {
    return this.#writes.run(async () => {
      try {
        await writeRecord(this.#path, Object.fromEntries(this.#receipts));
      } catch (error) {
        this.logger.warn('[R2Service] 주문 수신 확인 기록 실패:', messageOf(error));
      }
    });
  }
}

function isReceipts(value: unknown): value is Readonly<Record<string, Receipt>> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
