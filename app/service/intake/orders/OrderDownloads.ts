import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { renameWhenFree } from '../../../node/files.ts';
import { messageOf } from '../../../shared/errors.ts';
import { hotFolderOf, nameInHotFolder } from '../../../shared/hotFolder.ts';
import { announced } from '../../../shared/intake/announcement.ts';
import { SIDECAR_ENDING } from '../../../shared/jobs.ts';
import { config } from '../../../shared/mediator/Config.ts';
import type { PeerMessage } from '../../../shared/mediator/events.ts';
import { KeyedQueue } from '../../../shared/serial.ts';
import { QK_QUEUES } from '../../../shared/sticker/qkQueue.ts';
import { TaskPool } from '../../../shared/TaskPool.ts';
import type { ServiceConsole } from '../../base/Service.ts';
import { serviceRegistry } from '../../base/ServiceRegistry.ts';
import { fetchPart, removePart } from '../downloads/fetchPart.ts';
import { moveIntoFolder } from '../downloads/moveIntoFolder.ts';
import { uniqueFileName } from '../folders/freeNames.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { postRecord } from '../webRequest.ts';
import { type AnnouncedOrder, announcedOrder } from './announcedOrder.ts';
import { OrderReceipts } from './OrderReceipts.ts';

type ListedOrder = Readonly<Record<string, unknown>>;

/** How many listed orders are fetched side by side: one whose line hangs holds up no others. */
const MOST_AT_ONCE = 3;

/** Brings the print files of web orders into the hot folders of the queues that the orders name. */
export class OrderDownloads {
  readonly #receipts: OrderReceipts;
  readonly #files = new KeyedQueue();
  /** The orders that are here, and since when in this run. However long the web service names them, no list brings them. */
  readonly #deliveredAt = new Map<string, number>();
  readonly #slots = new TaskPool(MOST_AT_ONCE);
  /** Orders may have been announced that we haven't heard of, have failed, or wait for other settings. */
  #isListDue = true;
  /** The log has heard of them. Those of a queue that is switched off stay in the list. */
  readonly #listed = new Set<string>();
  /** The user has heard that they come. */
  readonly #told = new Set<string>();

  constructor(private readonly core: IntakeCore) {
    this.#receipts = new OrderReceipts(core.logger);
  }

  /** Finds out which orders the last run has delivered without the web service knowing. To be called first. */
  async start(): Promise<void> {
    try {
      for (const key of await this.#receipts.start()) this.#deliveredAt.set(key, performance.now());
    } catch (error) {
      this.core.logger.warn('[R2Service] 주문 수신 확인 기록 읽기 실패:', messageOf(error));
    }
  }

  /** Done when the download has ended. It never fails. */
  async receive(message: PeerMessage): Promise<void> {
    try {
      const order = announcedOrder(message, performance.now());
      await this.#wantAgain(order);
      const folder = await this.#hotFolderFor(order, this.core.logger);
      if (folder && order.signedUrl) await this.#download(order, folder);
    } catch (error) {
      this.#isListDue = true;
      this.core.logger.error('[R2Service] Download failed:', messageOf(error));
    }
    const key = announced(message, 'key', 'downloadKey');
    if (key) this.core.mediator.notification('R2DownloadKeyReceived', { key: String(key), raw: message });
  }

  /** After a time in which no announcement could reach us. */
  expectMissed(): void {
    this.#isListDue = true;
  }

  /**
   * Tells the web service again of orders that it doesn't know to be here, and fetches those that we have missed, if there
   * may be any. Answers how many of them are new. It never fails.
   */
  async fetchMissed(): Promise<number> {
    const [, count] = await Promise.all([this.#receipts.reportWaiting(), this.#isListDue ? this.#fetchListed() : 0]);
    return count;
  }

  async #fetchListed(): Promise<number> {
    this.#isListDue = false; // Until one of them fails.
    try {
      return await this.#fetchNews();
    } catch (error) {
      this.#isListDue = true;
      this.core.logger.error('[R2Service] checkInitialDownloads failed:', messageOf(error));
      return 0;
    }
  }

  async #fetchNews(): Promise<number> {
    const askedAt = performance.now();
    const listed = (await this.#list()).map((item) => announcedOrder(item, askedAt));
    const orders = listed.filter(({ key }) => !this.#deliveredAt.has(key));
    const noteFailure = (error: unknown) => {
      this.#isListDue = true;
      this.core.logger.error('[R2Service] check_download item failed:', messageOf(error));
    };
    const folders = new Map<AnnouncedOrder, string>();
    for (const order of orders) {
      const logger = this.#listed.has(order.key) ? undefined : this.core.logger;
      const folder = await this.#hotFolderFor(order, logger).catch(noteFailure);
      if (folder) folders.set(order, folder);
      this.#listed.add(order.key);
    }
    const news = new Set([...folders.keys()].filter(({ key }) => !this.#told.has(key)));
    for (const { key } of news) this.#told.add(key);
    const total = news.size;
    const tell = (current: number, status: 'start' | 'downloading' | 'complete') => {
      if (total > 0) this.core.mediator.notification('R2DownloadProgress', { current, total, status });
    };

    tell(0, 'start');
    let current = 0;
    let failed = 0;
    const fetch = async (order: AnnouncedOrder, folder: string) => {
      const isNew = news.has(order);
      if (isNew) tell(++current, 'downloading');
      await this.#download(order, folder).catch((error) => {
        if (isNew) failed += 1;
        noteFailure(error);
      });
    };
    await Promise.all(Array.from(folders, (wanted) => this.#slots.run(() => fetch(...wanted))));
    tell(total - failed, 'complete');
    return total;
  }

  async #list(): Promise<ListedOrder[]> {
    const qk_id = (await this.core.mediator.request('GetQkIdentity'))?.qk_id;
    if (!qk_id) {
      this.#isListDue = true;
      this.core.logger.warn('[R2Service] checkInitialDownloads skipped: missing qk_id');
      return [];
    }
    const { ok, status, statusText, text } = await postRecord(config.bridgeCheckDownloadUrl, { qk_id });
    if (!ok) throw new Error(`check_download failed: ${status} ${statusText}`);
    const data = JSON.parse(text) as { orders?: unknown };
    this.core.mediator.notification('R2DownloadListReceived', { qk_id, data });
    const orders: ListedOrder[] = Array.isArray(data.orders) ? data.orders : [];
    return orders
      .filter((order) => order?.['signed_url'] || order?.['signedUrl'])
      .map((order) => ({ ...order, qk_id, file_name: order['fileName'] }));
  }

  /** Empty for an order that is not fetched, at least not with the settings of now. */
  async #hotFolderFor({ facts, orderCode }: AnnouncedOrder, logger: ServiceConsole | undefined): Promise<string> {
    const { qk_queue: qkQueue, product_type: productType } = facts;
    const queue = Object.hasOwn(QK_QUEUES, qkQueue) ? QK_QUEUES[qkQueue] : undefined;
    if (!queue) {
      const known = { qkQueue: qkQueue || null, productType: productType || null, orderCode };
      logger?.warn('[R2Service] order skip — qkQueue 없음/미지원 (QK 대상 아님):', known);
      return '';
    }
    const settings = await serviceRegistry.get('settings')?.loadSettings(queue.settingsKey);
    if (!settings?.autoDownloadPdf) {
      this.#isListDue = true; // It may be switched on.
      const reason = `${queue.label} 설정 '주문된 PDF 자동 다운로드' 꺼짐`;
      logger?.log(`[R2Service] order skip — ${reason}:`, { qkQueue, orderCode });
      return '';
    }
    const folder = hotFolderOf(await this.core.mediator.request(queue.hotfolderEvent));
    logger?.log('[R2Service] order route:', { ...facts, hotfolderPath: folder });
    if (folder) return folder;
    this.#isListDue = true;
    logger?.warn(`[R2Service] order skip — ${queue.label} 핫폴더 미설정:`, { qkQueue, orderCode });
    return '';
  }

  /** An order that is pushed when it is here already has to come once more. If that fails, the list may bring it. */
  #wantAgain(order: AnnouncedOrder): Promise<void> {
    const { key } = order;
    return this.#files.run(key, async () => {
      if (!this.#deliveredAt.has(key) || this.#hasComeSince(order)) return;
      this.#deliveredAt.delete(key);
      await this.#receipts.forget(key); // What it says of the first time would count for the second.
    });
  }

  /** Pushed and listed at once, or pushed twice in a moment, it is one order. */
  #hasComeSince({ key, heardAt }: AnnouncedOrder): boolean {
    return (this.#deliveredAt.get(key) ?? Number.NEGATIVE_INFINITY) > heardAt;
  }

  async #download(order: AnnouncedOrder, folder: string): Promise<void> {
    const { key } = order;
    const isDelivered = await this.#files.run(key, async () => {
      if (this.#hasComeSince(order)) return false;
      await this.#deliver(order, folder);
      this.#deliveredAt.set(key, performance.now());
      return true;
    });
    if (isDelivered) await this.#receipts.report(key);
  }

  async #deliver(order: AnnouncedOrder, folder: string): Promise<void> {
    const { key, qkId, orderCode, facts } = order;
    await removePart(key); // A print file that is made anew keeps its address.
    const part = await fetchPart(order, this.core.logger);
    const name = await moveIntoFolder(this.core, part, folder, (file) => this.#place(order, folder, file));
    const path = join(folder, name);
    this.core.logger.log('[R2Service] Download complete:', { orderCode, file: path });
    const { product_type, cut_type, sheet_cut_line, nest_unit } = facts;
    this.core.mediator.notification('R2DownloadComplete', {
      qk_id: qkId,
      orderCode,
      file_name: name,
      file_path: path,
      product_type,
      cut_type,
      sheet_cut_line,
      nest_unit,
    });
  }

  /** The watcher of the folder reads the order's record at the moment at which the file shows up. */
  async #place({ key, qkId, orderCode, fileName, facts }: AnnouncedOrder, folder: string, file: string) {
    const name = await uniqueFileName(folder, nameInHotFolder(fileName), SIDECAR_ENDING);
    const sidecar = join(folder, name + SIDECAR_ENDING);
    if (qkId && orderCode) await this.#receipts.prepare(key, { qk_id: qkId, orderCode, file, sidecar });
    else this.core.logger.warn('[R2Service] notifyReceived skipped: missing qk_id or orderCode');
    try {
      await writeFile(sidecar, JSON.stringify({ ...facts, received_at: new Date().toISOString() }, null, 2));
    } catch (error) {
      this.core.logger.warn('[R2Service] sidecar write failed (계속 진행, origin=local 로 들어감):', error);
    }
    try {
      await renameWhenFree(file, join(folder, name));
    } catch (error) {
      await rm(sidecar, { force: true }).catch(() => undefined); // The name is then left to nobody.
      await this.#receipts.forget(key);
      throw error;
    }
    return name;
  }
}
