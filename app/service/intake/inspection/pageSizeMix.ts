/*
 * Lowers or removes the caution about mixed page sizes, as the settings ask, and works out the
 * verdict anew from the findings that remain. It changes `result` in place.
 */
import {
  type GoodInspection,
  type IntakeFinding,
  type Verdict,
  verdictRank,
} from '../../../shared/intake/inspection.ts';
import type { CustomerIntakeSettings } from '../../../shared/settings/customerIntake.ts';

/** Gives pages of different sizes the weight that the shop's settings want, and the file the verdict that is left. */
export function applyPageSizeMixLevel(
  result: GoodInspection,
  level: CustomerIntakeSettings['pageSizeMixLevel'],
): 'unchanged' | 'info' | 'off' {
  // Without such a caution the index is -1, the lookup gives undefined and nothing changes.
  const index = result.findings.findIndex((each) => each.code === 'mixed_page_sizes' && each.level === 'caution');
  const finding = result.findings[index] as IntakeFinding<'mixed_page_sizes'> | undefined;
  if (level === 'caution' || !finding) return 'unchanged';
  result.findings.splice(index, 1, ...(level === 'info' ? [{ ...finding, level, lowered: true as const }] : []));
  result.verdict = verdictOf(result.findings);
  return level;
}

function verdictOf(findings: readonly IntakeFinding[]): Verdict {
  // The highest-ranked level wins; an empty list gives 'ok'.
  return findings.reduce<Verdict>(
    (verdict, { level }) => (verdictRank(level) > verdictRank(verdict) ? (level as Verdict) : verdict),
    'ok',
  );
}
