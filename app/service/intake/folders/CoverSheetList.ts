import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { readRecord, writeRecord } from '../../../node/recordFile.ts';
import { runtime } from '../../../node/runtime.ts';
import { messageOf } from '../../../shared/errors.ts';
import type { IntakeFileRef } from '../../../shared/intake/receivedFile.ts';
import { SerialQueue } from '../../../shared/serial.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { folderKey, refResultKey } from '../records/keys.ts';

export interface CoverSheetOrder {
  folder: string;
  /** Customers' folders lie below it. */
  baseDir: string;
  title: string;
  fileName: string;
  /** Of a file in the folder: the sheet's job stands with it. */
  ref: IntakeFileRef;
}

/** The folders that still get a cover sheet. The list is on disk, for the application may end before they have it. */
export class CoverSheetList {
  readonly #path = join(runtime().userDataDir, 'intake-cover-sheets.json');
  readonly #changes = new SerialQueue();
  #orders: Map<string, CoverSheetOrder> | null = null;

  constructor(private readonly core: IntakeCore) {}

  async all(): Promise<CoverSheetOrder[]> {
    await this.#change(({ size }) => size > 0); // It may have found no room on the disk before.
    return [...(this.#orders?.values() ?? [])];
  }

  add(order: CoverSheetOrder): Promise<void> {
    return this.#change((orders) => {
      const isNew = !orders.has(order.folder);
      orders.set(order.folder, order);
      return isNew;
    });
  }

  remove(folder: string): Promise<void> {
    return this.#change((orders) => orders.delete(folder));
  }

  /** Writes the list when the change answers so. It never fails: the sheets are made in any case while this run lasts. */
  #change(change: (orders: Map<string, CoverSheetOrder>) => boolean): Promise<void> {
    return this.#changes.run(async () => {
      try {
        this.#orders ??= await this.#readLeft();
        if (!change(this.#orders)) return;
        if (this.#orders.size > 0) await writeRecord(this.#path, { orders: [...this.#orders.values()] });
        else await rm(this.#path, { force: true });
      } catch (error) {
        this.core.logger.warn('[R2Service] 도비라 대기 목록 저장 실패:', messageOf(error));
      }
    });
  }

  async #readLeft(): Promise<Map<string, CoverSheetOrder>> {
    const left = await readRecord(this.#path, isCoverSheetList);
    const orders = new Map<string, CoverSheetOrder>();
    for (const order of left?.orders ?? []) {
      orders.set(order.folder, { ...order, ref: await this.#refNow(order) });
    }
    return orders;
  }

  /** The file may have been renamed since, and jobs are numbered anew in every run. */
  async #refNow({ folder, ref }: CoverSheetOrder): Promise<IntakeFileRef> {
    const { files = {} } = (await this.core.results.load(refResultKey(ref))) ?? {};
    const isSame = (name: string) => ref.contentCode !== null && files[name]?.content_code === ref.contentCode;
    return { ...ref, file: Object.keys(files).find(isSame) ?? ref.file, fileKey: folderKey(folder) };
  }
}

function isCoverSheetList(value: unknown): value is { orders: CoverSheetOrder[] } {
  return Array.isArray((value as { orders?: unknown } | null)?.orders);
}
