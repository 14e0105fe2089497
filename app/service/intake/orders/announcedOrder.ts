import { announced } from '../../../shared/intake/announcement.ts';
import { getDownloadFileName } from '../../../shared/intake/cleanNames.ts';
import type { OrderSidecar } from '../../../shared/jobs.ts';
import { nestUnitOfQueue } from '../../../shared/sticker/qkQueue.ts';
import { keyOfFacts } from '../records/keys.ts';

type Message = Readonly<Record<string, unknown>>;

/** An order's print file that the web service has for us. */
export interface AnnouncedOrder {
  /** Secret, and good for a limited time only. */
  signedUrl: string;
  /** The same file of the same order has the same key, however often it is announced. */
  key: string;
  orderCode: string | null;
  qkId: string | null;
  fileName: string;
  /** When we heard of it: `performance.now()`. */
  heardAt: number;
  facts: Omit<OrderSidecar, 'received_at'>;
}

/** From a pushed message or an item of the order list. Without an address there is nothing to fetch. */
export function announcedOrder(message: Message, heardAt: number): AnnouncedOrder {
  const signedUrl = textOf(announced(message, 'signed_url', 'signedUrl'));
  const orderCode = textOf(announced(message, 'orderCode')) || null;
  const fileName = getDownloadFileName(signedUrl, message);
  // A file's signed address is another one each time.
  const file = URL.canParse(signedUrl) ? new URL(signedUrl).pathname : signedUrl;
  return {
    signedUrl,
    key: `order-${keyOfFacts(orderCode, file)}`,
    orderCode,
    qkId: textOf(announced(message, 'qk_id')) || null,
    fileName,
    heardAt,
    facts: orderFacts(message, orderCode),
  };
}

function orderFacts(message: Message, orderCode: string | null): AnnouncedOrder['facts'] {
  const payload = (message['payload'] ?? {}) as Message;
  const fact = (name: string) => payload[name] ?? message[name];
  const queue = textOf(fact('qkQueue')).trim();
  return {
    origin: 'web',
    order_code: orderCode,
    qk_queue: queue,
    product_type: textOf(fact('productType')),
    cut_type: textOf(fact('cutType')),
    sheet_cut_line: Number(fact('sheetCutLine')) || 0,
    shape: textOf(fact('shape')),
    nest_unit: nestUnitOfQueue(queue),
    qty: Number(fact('qty')) || 0,
  };
}

const textOf = (value: unknown) => String(value ?? '');
