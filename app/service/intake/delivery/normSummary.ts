import type { NormalizedCopy } from '../../../shared/intake/copyCommands.ts';
import type { NormSummary } from '../../../shared/intake/jobSummaries.ts';

/** What the screens tell of fitted pages: the most frequent size first. */
export function normJobSummary({ status, code, sizes = {}, changed, nonstandard }: NormalizedCopy): NormSummary {
  if (status === 'failed') return { status, code };
  return {
    status,
    sizes: Object.entries(sizes)
      .map(([key, { count, pages }]) => ({ key, count, pages }))
      .sort((a, b) => b.count - a.count),
    changed: Object.values(changed ?? {}).reduce((sum, count) => sum + count, 0),
    nonstandard: nonstandard?.count ?? 0,
    nonstandardPages: nonstandard?.pages ?? '',
  };
}
