/** One part that is offered to a nesting. */
export interface NestItem {
  /** The part's job, and the name of its folder. */
  uuid: string;
  /** Copies to place, at least 1. */
  quantity: number;
  /** The part's job folder. */
  folderPath: string;
  /** The name the file came in with. */
  fileName: string;
}

/** What a nesting places one after another: `Group_0`, `Group_1` and so on, without gaps. */
export type GroupedItems = Record<string, NestItem[]>;

/** Every part with several copies is a group of its own; the single copies follow as one last group. */
export function groupItems(items: readonly NestItem[]): GroupedItems {
  const several = items.filter(({ quantity }) => quantity > 1).map((item) => [item]);
  const single = items.filter(({ quantity }) => quantity === 1);
  const groups = single.length > 0 ? [...several, single] : several;
  return Object.fromEntries(groups.map((group, index) => [`Group_${index}`, group]));
}
