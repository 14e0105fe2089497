import type { TextKey } from '../../../i18nRenderer.ts';
import type { PartQueueEntry } from '../common/PartList.ts';

export interface NoParts {
  readonly reason: 'empty' | 'all_failed' | 'mixed' | 'zero_qty';
  readonly total: number;
  readonly failed: number;
  readonly zeroQty: number;
  /** Parts without an outline yet; they count in none of the reasons. */
  readonly processing: number;
}

/** Why a list offers nothing that could be nested. */
export function diagnoseNoParts(entries: Iterable<PartQueueEntry>): NoParts {
  const all = [...entries];
  const total = all.length;
  const failed = all.filter((entry) => entry.failed).length;
  const zeroQty = all.filter((entry) => !entry.failed && !(entry.quantity > 0)).length;
  const processing = all.filter((entry) => !entry.failed && entry.ready === false).length;
  return { reason: reasonOf(total, failed), total, failed, zeroQty, processing };
}

function reasonOf(total: number, failed: number): NoParts['reason'] {
  if (total === 0) return 'empty';
  if (failed === total) return 'all_failed';
  return failed > 0 ? 'mixed' : 'zero_qty';
}

export const NO_PARTS_TEXTS: Readonly<Record<NoParts['reason'], TextKey>> = {
  empty: 'nest.noPartsEmpty',
  all_failed: 'nest.noPartsFailed',
  mixed: 'nest.noPartsFailed',
  zero_qty: 'nest.noPartsZeroQty',
};
