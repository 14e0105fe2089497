import type { QueuedPartRow } from '../../../../shared/jobs.ts';
import type { PartQueueEntry } from '../common/PartList.ts';
import { type QuantityRule, quantityFromFileName } from './fileNameQuantity.ts';

/** What the window remembers of a part that came in a new list; `known` is what it remembered before. */
export function entryOf(part: QueuedPartRow, known: PartQueueEntry | undefined, rule: QuantityRule): PartQueueEntry {
  const { folder_path: folderPath, file_name: fileName } = part;
  if (part.verify_status === 'fail') return { quantity: 0, folderPath, fileName, ready: false, failed: true };
  if (known?.locked) return known;
  const isNew = !known || (known.failed && known.quantity <= 0);
  const entry = { folderPath, fileName, ready: part.ready !== false, failed: false };
  // The window forgets its numbers when it closes; asked for anew, copies on earlier sheets would be printed again.
  if (isNew && part.remaining) return { ...entry, quantity: part.remaining, locked: true };
  return { ...entry, quantity: isNew ? initialQuantity(part, rule) : known.quantity };
}

function initialQuantity({ origin, qty, file_name }: QueuedPartRow, rule: QuantityRule): number {
  if (origin === 'web' && qty > 0) return qty;
  return rule.isOn ? quantityFromFileName(file_name, rule) : 1;
}
