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

  constructor(private readonly logger: ServiceConsole) {}

  /** Finds what an earlier run of the application has left, and answers the orders that it has delivered. */
  async start(): Promise<string[]> {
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
    return [...this.#delivered];
  }

  /** To be called right before the file gets its place: the application may end right after. */
  async prepare(key: string, receipt: Receipt): Promise<void> {
    this.#receipts.set(key, receipt);
    await this.#save();
  }

  /** The file didn't get its place, the web service knows that it has, or the order has to come once more. */
  async forget(key: string): Promise<void> {
    this.#receipts.delete(key);
    this.#delivered.delete(key);
    await this.#save();
  }

  /** For an order that is there. One without a code has no receipt, and can't be reported. */
  async report(key: string): Promise<void> {
    if (!this.#receipts.has(key)) return;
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
      if (this.#receipts.get(key) === receipt) await this.forget(key); // Else the order has come once more meanwhile.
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
