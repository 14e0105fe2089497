import type { CountedPages, NormalizedCopy } from '../../../shared/intake/copyCommands.ts';

/** The fitted print copies of an archive's files as one. Page numbers don't tell of which file they are. */
export function aggregateNorm(norms: readonly (NormalizedCopy | undefined)[]) {
  const all = norms.filter((norm) => norm !== undefined);
  if (all.length === 0) return null;
  const failed = all.filter(({ status }) => status === 'failed');
  const others = all.filter(({ status }) => status !== 'failed');
  const status = others.some((norm) => norm.status === 'applied') ? 'applied' : failed.length ? 'failed' : 'not_needed';
  const sum = (of: (norm: NormalizedCopy) => number | undefined) =>
    others.reduce((total, norm) => total + (of(norm) ?? 0), 0);
  const kept = countsOf(others.map(({ kept_reasons }) => kept_reasons));
  return {
    status,
    pages: sum(({ pages }) => pages),
    sizes: countsOf(others.map(({ sizes }) => sizes)),
    changed: {
      trimmed: sum(({ changed }) => changed?.trimmed),
      fitted: sum(({ changed }) => changed?.fitted),
      normalized: sum(({ changed }) => changed?.normalized),
    },
    nonstandard: {
      pages: '',
      count: sum(({ nonstandard }) => nonstandard?.count),
      sizes: totals(others.map(({ nonstandard }) => nonstandard?.sizes)),
    },
    files: all.length,
    failed: failed.length,
    ...(Object.keys(kept).length > 0 && { kept_reasons: kept }),
    ...(status === 'failed' && { code: failed[0]?.code ?? 'failed' }),
  };
}

function countsOf(groups: readonly (Record<string, CountedPages> | undefined)[]): Record<string, CountedPages> {
  const counts = groups.map((group = {}) =>
    Object.fromEntries(Object.entries(group).map(([key, { count }]) => [key, count])),
  );
  return Object.fromEntries(Object.entries(totals(counts)).map(([key, count]) => [key, { pages: '', count }]));
}

function totals(groups: readonly (Record<string, number> | undefined)[]): Record<string, number> {
  const sums: Record<string, number> = {};
  for (const [key, count] of groups.flatMap((group) => Object.entries(group ?? {})))
    sums[key] = (sums[key] ?? 0) + count;
  return sums;
}
