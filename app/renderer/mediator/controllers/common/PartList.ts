import { type GroupedItems, groupItems, type NestItem } from '../../../../shared/nest/groupedItems.ts';

/** The parts that wait to be nested, by uuid, in the order in which they are offered to the nesting. */
export interface PartList {
  readonly itemDataMap: ReadonlyMap<string, PartQueueEntry>;
  getGroupedItems(): GroupedItems;
  getAllItems(): Pick<NestItem, 'uuid' | 'quantity'>[];
  /** So many files are on their way into the list. */
  readonly preparing?: number;
  _showDropToast(message: string, kind?: 'success' | 'error', ms?: number): void;
}

type Entries = PartList['itemDataMap'];

export function groupsOf(entries: Entries): GroupedItems {
  return groupItems(
    [...entries].map(([uuid, { quantity, folderPath, fileName }]) => ({ uuid, quantity, folderPath, fileName })),
  );
}

export function quantitiesOf(entries: Entries): Pick<NestItem, 'uuid' | 'quantity'>[] {
  return [...entries].filter(([, { quantity }]) => quantity > 0).map(([uuid, { quantity }]) => ({ uuid, quantity }));
}

export interface PartQueueEntry {
  /** Copies to nest; 0 for a part that failed. */
  quantity: number;
  folderPath: string;
  fileName: string;
  /** The part's outline is there. */
  ready: boolean;
  failed: boolean;
  /** After a partial nesting: the quantity is what remains, and the user cannot change it. */
  locked?: boolean;
}
