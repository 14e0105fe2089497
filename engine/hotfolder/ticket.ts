import { readWhenFree } from '../../app/node/filesNow.ts';
import { type JobTicket, SIDECAR_ENDING, type WebOrder } from '../../app/shared/jobs.ts';

const ORDER_FIELDS = ['order_code', 'product_type', 'cut_type', 'sheet_cut_line', 'shape', 'nest_unit'] as const;

/** The record of a new job, with the facts of the web order when the file came with them. */
export function makeTicket(path: string, name: string, sourceType: JobTicket['source_type']): JobTicket {
  const order = readSidecar(path + SIDECAR_ENDING);
  return {
    original_name: name.normalize('NFC'), // Some systems keep Korean letters in parts.
    source_type: sourceType,
    origin: order ? 'web' : 'local',
    ...(order && {
      order: Object.fromEntries(ORDER_FIELDS.flatMap((field) => (field in order ? [[field, order[field]]] : []))),
      qty: Number(order.qty) || 0,
    }),
    history: [{ ts: new Date().toISOString() }],
  };
}

function readSidecar(path: string): (WebOrder & { origin?: unknown; qty?: unknown }) | null {
  try {
    const record = JSON.parse(readWhenFree(path).toString());
    return record?.origin === 'web' ? record : null;
  } catch {
    return null; // Files that somebody puts into the folder by hand have none.
  }
}
