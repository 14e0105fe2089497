import type { QueuedPartRow } from '../../../../shared/jobs.ts';
import type { PartQueueEntry } from './PartList.ts';

/**
 * What the window remembers of a part that came in a new list. `known` is what it remembered before; a part that is
 * new to it begins with what was typed before, or with the first quantity.
 */
export function entryOf(part: QueuedPartRow, known: PartQueueEntry | undefined, firstQuantity: number): PartQueueEntry {
  const { folder_path: folderPath, file_name: fileName } = part;
  if (part.verify_status === 'fail') return { quantity: 0, folderPath, fileName, ready: false, failed: true };
  if (known?.locked) return known;
  const isNew = !known || (known.failed && known.quantity <= 0);
  const entry = { folderPath, fileName, ready: part.ready !== false, failed: false };
  // The window forgets its numbers when it closes; asked for anew, copies on earlier sheets would be printed again.
  if (isNew && part.remaining) return { ...entry, quantity: part.remaining, locked: true };
  return { ...entry, quantity: isNew ? (part.typed_qty ?? firstQuantity) : known.quantity };
}
