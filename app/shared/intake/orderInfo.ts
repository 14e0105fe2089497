/*
 * Brings what an announcement or a screen row says of an order into one shape, and turns that
 * shape back into the flat fields that later steps carry. Missing values become empty strings or
 * empty lists on the way, so these need no null checks. A row yields only a name, digits and a
 * product, and its re-acceptance counts only when the name or the digits identify somebody.
 */
import { announced, intakeText } from './announcement.ts';
import type { IntakeRef } from './intakeJobs.ts';
import { orderIdentity } from './orderIdentity.ts';
import type { IntakeRowRef } from './orderRow.ts';
import { parseReaccept, reacceptRefFields } from './reaccept.ts';
import type { IntakeOrderInfo } from './receivedFile.ts';

const MOST_PRODUCTS = 20;
const LONGEST_OPTION = 1000;

/** What an announcement or an item of the pending list says of the order. */
export function intakeOrderInfo(source: unknown): IntakeOrderInfo {
  const text = (field: string) => intakeText(announced(source, field));
  // Anything but an array counts as an empty list, so a malformed field leaves the calls on the
  // result working.
  const texts = (field: string) => {
    const list = announced(source, field);
    return Array.isArray(list) ? list.map(intakeText) : [];
  };
  // Blank products are dropped before the cut and don't use up any of the 20 places; blank bundle
  // options stay in their list.
  return {
    name: String(announced(source, 'order_name') ?? ''),
    tel4: String(announced(source, 'order_tel4') ?? ''),
    product: text('order_product_label'),
    buyerName: text('order_buyer_name'),
    buyerTel: text('order_buyer_tel'),
    recvName: text('order_recv_name'),
    recvTel: text('order_recv_tel'),
    bundle: texts('order_bundle_items').filter(Boolean).slice(0, MOST_PRODUCTS),
    option: text('order_product_option').slice(0, LONGEST_OPTION),
    bundleOptions: texts('order_bundle_options')
      .slice(0, MOST_PRODUCTS)
      .map((option) => option.slice(0, LONGEST_OPTION)),
  };
}

export type RowOrder = Pick<IntakeOrderInfo, 'name' | 'tel4' | 'product'> & Pick<IntakeOrderInfo, 'reaccept'>;

/** The same from a row of the screens, which knows less. */
export function intakeRowOrder(row: Readonly<Partial<IntakeRowRef>>): RowOrder {
  const order = {
    name: String(row.order_name ?? ''),
    tel4: String(row.order_tel4 ?? ''),
    product: intakeText(row.order_product_label),
  };
  // Null, without a look at the re-acceptance fields, when the row has neither a name nor a digit
  // in `order_tel4`.
  return { ...order, reaccept: orderIdentity(order) && parseReaccept(row) };
}

/** By what a submission is known to every later step and to the screens. */
export function intakeFolderRef(
  clientLabel: string | null | undefined,
  submittedAt: string | null | undefined,
  order: Partial<IntakeOrderInfo> | null,
  submitId: string | null | undefined,
): IntakeRef {
  // Spreading null or undefined adds no keys, so without a re-acceptance those fields are absent
  // and not empty.
  return {
    client_label: clientLabel ?? '',
    submitted_at: submittedAt ?? '',
    order_name: order?.name ?? '',
    order_tel4: order?.tel4 ?? '',
    order_product_label: order?.product ?? '',
    submit_id: submitId ?? '',
    order_product_option: order?.option ?? '',
    ...(order?.reaccept && reacceptRefFields(order.reaccept)),
  };
}
