import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '../../../shared/errors.ts';
import { hotFolderOf } from '../../../shared/hotFolder.ts';
import { announced } from '../../../shared/intake/announcement.ts';
import { SIDECAR_ENDING } from '../../../shared/jobs.ts';
import { config } from '../../../shared/mediator/Config.ts';
import type { PeerMessage } from '../../../shared/mediator/events.ts';
import { KeyedQueue } from '../../../shared/serial.ts';
import { QK_QUEUES } from '../../../shared/sticker/qkQueue.ts';
import { renameWhenFree } from '../../base/files.ts';
import { serviceRegistry } from '../../base/ServiceRegistry.ts';
import { fetchPart, removePart } from '../downloads/fetchPart.ts';
import { moveIntoFolder } from '../downloads/moveIntoFolder.ts';
import { uniqueFileName } from '../folders/freeNames.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { postRecord } from '../webRequest.ts';
import { type AnnouncedOrder, announcedOrder } from './announcedOrder.ts';
import { OrderReceipts } from './OrderReceipts.ts';

type ListedOrder = Readonly<Record<string, unknown>>;

/** Brings the print files of web orders into the hot folders of the queues that the orders name. */
export class OrderDownloads {
  readonly #receipts: OrderReceipts;
  readonly #files = new KeyedQueue();
  /** When each order of this run was delivered. */
  readonly #deliveredAt = new Map<string, number>();

  constructor(private readonly core: IntakeCore) {
    this.#receipts = new OrderReceipts(core.logger);
  }

  /** Finds out which orders the last run has delivered without the web service knowing. To be called first. */
  async start(): Promise<void> {
    await this.#receipts.start().catch((error) => {
      this.core.logger.warn('[R2Service] 주문 수신 확인 기록 읽기 실패:', messageOf(error));
    });
  }

  /** Done when the download has ended. It never fails. */
  async receive(message: PeerMessage): Promise<void> {
    try {
      await this.#download(announcedOrder(message, performance.now()));
    } catch (error) {
      this.core.logger.error('[R2Service] Download failed:', messageOf(error));
    }
    const key = announced(message, 'key', 'downloadKey');
    if (key) this.core.mediator.notification('R2DownloadKeyReceived', { key: String(key), raw: message });
  }

  /** Fetches the orders that came while the application wasn't running. It never fails. */
  async checkAtStart(): Promise<void> {
    const { logger, mediator } = this.core;
    try {
      await this.#receipts.reportWaiting();
      const heardAt = performance.now();
      const orders = (await this.#list()).map((item) => announcedOrder(item, heardAt));
      const total = orders.length;
      if (total === 0) return;

      mediator.notification('R2DownloadProgress', { current: 0, total, status: 'start' });
      for (const [index, order] of orders.entries()) {
        mediator.notification('R2DownloadProgress', { current: index + 1, total, status: 'downloading' });
        if (this.#receipts.isWaiting(order.key)) continue;
        await this.#download(order).catch((error) => {
          logger.error('[R2Service] check_download item failed:', messageOf(error));
        });
      }
      mediator.notification('R2DownloadProgress', { current: total, total, status: 'complete' });
    } catch (error) {
      logger.error('[R2Service] checkInitialDownloads failed:', messageOf(error));
    }
  }

  /** Tells the web service again of orders that it doesn't know to be here. */
  reportWaiting(): Promise<void> {
    return this.#receipts.reportWaiting();
  }

  async #list(): Promise<ListedOrder[]> {
    const qk_id = (await this.core.mediator.request('GetQkIdentity'))?.qk_id;
    if (!qk_id) {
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

  async #download(order: AnnouncedOrder): Promise<void> {
    const { facts, orderCode, signedUrl, key, heardAt } = order;
    const { logger } = this.core;
    const { qk_queue: qkQueue, product_type: productType } = facts;
    const queue = Object.hasOwn(QK_QUEUES, qkQueue) ? QK_QUEUES[qkQueue] : undefined;
    if (!queue) {
      const known = { qkQueue: qkQueue || null, productType: productType || null, orderCode };
      return logger.warn('[R2Service] order skip — qkQueue 없음/미지원 (QK 대상 아님):', known);
    }
    const settings = await serviceRegistry.get('settings')?.loadSettings(queue.settingsKey);
    if (!settings?.autoDownloadPdf) {
      const reason = `${queue.label} 설정 '주문된 PDF 자동 다운로드' 꺼짐`;
      return logger.log(`[R2Service] order skip — ${reason}:`, { qkQueue, orderCode });
    }
    const folder = hotFolderOf(await this.core.mediator.request(queue.hotfolderEvent));
    logger.log('[R2Service] order route:', { ...facts, hotfolderPath: folder });
    if (!folder) {
      return logger.warn(`[R2Service] order skip — ${queue.label} 핫폴더 미설정:`, { qkQueue, orderCode });
    }
    if (!signedUrl) return;

    const isNew = await this.#files.run(key, async () => {
      // Pushed and listed at once, it is one order. Pushed again later, somebody wants it again.
      if ((this.#deliveredAt.get(key) ?? Number.NEGATIVE_INFINITY) > heardAt) return false;
      await this.#deliver(order, folder);
      this.#deliveredAt.set(key, performance.now());
      return true;
    });
    if (isNew) await this.#receipts.report(key);
  }

  async #deliver(order: AnnouncedOrder, folder: string): Promise<void> {
    const { key, qkId, orderCode, facts } = order;
    await removePart(key); // A print file that is made anew keeps its address.
    const part = await fetchPart(order.signedUrl, key, this.core.logger);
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
    const name = await uniqueFileName(folder, fileName, SIDECAR_ENDING);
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
