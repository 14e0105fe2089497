import type { Polygon } from '../../shared/geometry/polygon.ts';
import type { NestItem } from '../../shared/nest/groupedItems.ts';
import type { ServiceLogger } from '../base/ServiceLogger.ts';
import type { GroupPlacers, PolygonInstance } from './records.ts';

/** A copy without a place: `source`, when it is there, is the part's uuid. */
export interface UnplacedPath {
  polygon: Polygon;
  source?: string;
  uuid?: string;
  rotation?: number;
}

/**
 * The copies that no group could place. A group after the first sees no more of the sheet than its remnant, so all of
 * them get one more try on the whole sheet after the last group.
 */
export class UnplacedParts {
  /** In the order of their registration. The last scan takes out what it places. */
  readonly list: PolygonInstance[] = [];
  readonly #logger: Pick<ServiceLogger, 'log' | 'warn'>;

  constructor(logger: Pick<ServiceLogger, 'log' | 'warn'>) {
    this.#logger = logger;
  }

  /** Answers how many copies were added; `reason` goes into the log. */
  registerPaths(paths: readonly UnplacedPath[], reason: string): number {
    const usable = paths.filter(({ polygon }) => polygon.length >= 3);
    for (const { polygon, source, uuid, rotation } of usable) {
      this.list.push({ polygon, uuid: source || uuid || '', rotation: rotation || 0 });
    }
    if (usable.length > 0) {
      this.#logger.log(`[${reason}] ${usable.length} unplaced part(s) registered, ${this.list.length} in all`);
    }
    return usable.length;
  }

  /** For a group that was skipped before its parts were loaded. */
  async registerItems(
    items: readonly NestItem[],
    reason: string,
    loadPolygons: GroupPlacers['loadPolygons'],
  ): Promise<number> {
    if (items.length === 0) return 0;
    try {
      return this.registerPaths(await loadPolygons(items), reason);
    } catch (error) {
      this.#logger.warn(`[${reason}] failed to register unplaced items: ${(error as Error).message}`);
      return 0;
    }
  }
}

/** The items less the copies in `placedParts`. The items themselves stay as they are. */
export function remainingItemsAfterGapFill(
  items: readonly NestItem[],
  placedParts: readonly { uuid?: string }[],
): NestItem[] {
  const placed = new Map<string, number>();
  for (const { uuid } of placedParts) if (uuid) placed.set(uuid, (placed.get(uuid) ?? 0) + 1);
  return items.flatMap((item) => {
    const quantity = item.quantity || 1;
    const left = placed.get(item.uuid) ?? 0;
    const taken = Math.min(quantity, left);
    placed.set(item.uuid, left - taken);
    if (taken === 0) return [item];
    return taken === quantity ? [] : [{ ...item, quantity: quantity - taken }];
  });
}
