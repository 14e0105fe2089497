import type { NestedPartCount } from '../../shared/mediator/events.ts';
import type { GroupedItems } from '../../shared/nest/groupedItems.ts';

/**
 * Accepted sheets on their way into the output folder, with the parts they hold. Until a sheet is recorded, the
 * window's list still offers its parts: a job begun meanwhile would print them once more.
 */
const onTheWay = new Set<Promise<readonly NestedPartCount[]>>();

export async function sendOnItsWay(delivery: Promise<readonly NestedPartCount[]>): Promise<void> {
  onTheWay.add(delivery);
  try {
    await delivery;
  } finally {
    onTheWay.delete(delivery);
  }
}

/** Waits for these sheets, and leaves a job no more copies of each part than they left. */
export async function withoutAcceptedCopies(groupedItems: GroupedItems): Promise<GroupedItems> {
  const parts = (await Promise.all(onTheWay)).flat();
  if (parts.length === 0) return groupedItems;
  const left = new Map<string, number>();
  for (const { uuid, remaining } of parts) left.set(uuid, Math.min(remaining, left.get(uuid) ?? remaining));
  const groups = Object.entries(groupedItems).map(([key, items]) => {
    const rest = items.map((item) => ({ ...item, quantity: Math.min(item.quantity, left.get(item.uuid) ?? Infinity) }));
    return [key, rest.filter(({ quantity }) => quantity > 0)] as const;
  });
  return Object.fromEntries(groups.filter(([, items]) => items.length > 0));
}
