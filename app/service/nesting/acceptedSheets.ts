import { ACCESS_TIMEOUT_MS } from '../../node/askFolder.ts';
import type { NestedPartCount } from '../../shared/mediator/events.ts';
import type { GroupedItems } from '../../shared/nest/groupedItems.ts';
import { answerWithin } from '../../shared/timeLimit.ts';

type Parts = Promise<readonly NestedPartCount[]>;

/**
 * Accepted sheets on their way into the output folder, with the parts they hold. Until a sheet is recorded, the
 * window's list still offers its parts: a job begun meanwhile would print them once more.
 */
const onTheWay = new Set<{ held: Parts; delivered: Parts }>();

/** `delivered` answers no parts when the sheet did not arrive. */
export async function sendOnItsWay(held: Parts, delivered: Parts): Promise<void> {
  const sheet = { held, delivered };
  onTheWay.add(sheet);
  try {
    await delivered;
  } finally {
    onTheWay.delete(sheet);
  }
}

/** Waits for these sheets, and leaves a job no more copies of each part than they left. */
export async function withoutAcceptedCopies(groupedItems: GroupedItems): Promise<GroupedItems> {
  const parts = (await Promise.all(Array.from(onTheWay, takenBy))).flat();
  if (parts.length === 0) return groupedItems;
  const left = new Map<string, number>();
  for (const { uuid, remaining } of parts) left.set(uuid, Math.min(remaining, left.get(uuid) ?? remaining));
  const groups = Object.entries(groupedItems).map(([key, items]) => {
    const rest = items.map((item) => ({ ...item, quantity: Math.min(item.quantity, left.get(item.uuid) ?? Infinity) }));
    return [key, rest.filter(({ quantity }) => quantity > 0)] as const;
  });
  return Object.fromEntries(groups.filter(([, items]) => items.length > 0));
}

/**
 * A share that doesn't answer keeps only the parts of its sheets: nobody knows yet how many of their copies will have
 * been printed.
 */
async function takenBy({ held, delivered }: { held: Parts; delivered: Parts }): Parts {
  try {
    return await answerWithin(ACCESS_TIMEOUT_MS, delivered);
  } catch {
    return (await held).map((part) => ({ ...part, remaining: 0 }));
  }
}
