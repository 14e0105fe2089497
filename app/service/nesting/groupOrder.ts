import { join } from 'node:path';
import { fileExists, readWhenFree } from '../../node/files.ts';
import { messageOf } from '../../shared/errors.ts';
import type { GroupedItems, NestItem } from '../../shared/nest/groupedItems.ts';
import type { ServiceLogger } from '../base/ServiceLogger.ts';

/** The outline that part preparation made of the part's cut line. */
export function flattenedSvgPath({ folderPath, uuid }: Pick<NestItem, 'folderPath' | 'uuid'>): string {
  return join(folderPath, 'derived', 'svg', `${uuid}_flattened.svg`);
}

/** Some part has no outline yet: it may have come in a moment ago. */
export async function isAnyBeingPrepared(groupedItems: GroupedItems): Promise<boolean> {
  const haveOutlines = Object.values(groupedItems).flatMap((items) =>
    items.map((item) => fileExists(flattenedSvgPath(item))),
  );
  return (await Promise.all(haveOutlines)).includes(false);
}

/** Groups with the highest parts first; the groups of single parts, which fill what is left, at the end. */
export async function sortGroupsByPartHeight(
  groupKeys: readonly string[],
  groupedItems: GroupedItems,
  logger: Pick<ServiceLogger, 'warn'>,
): Promise<string[]> {
  const isSingle = (key: string) => (groupedItems[key] ?? []).every(({ quantity }) => (quantity ?? 1) === 1);
  const heights = new Map<string, number>();
  for (const key of groupKeys) {
    if (!isSingle(key)) heights.set(key, await partHeight(groupedItems[key]![0]!, logger));
  }
  const byHeight = [...heights.keys()].sort((a, b) => heights.get(b)! - heights.get(a)!);
  return [...byHeight, ...groupKeys.filter(isSingle)];
}

async function partHeight(item: NestItem, logger: Pick<ServiceLogger, 'warn'>): Promise<number> {
  try {
    const svg = (await readWhenFree(flattenedSvgPath(item))).toString();
    return Number.parseFloat(/<cutlineBBox\b[^>]*\bheight="([^"]*)"/.exec(svg)?.[1] ?? '') || 0;
  } catch (error) {
    logger.warn(`The height of ${item.fileName} is not known: ${messageOf(error)}`);
    return 0;
  }
}
