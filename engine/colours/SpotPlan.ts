import { isFinishing } from '../inspect/colors.ts';
import { PlanChanged } from './PlanChanged.ts';

/** Which inks of a document become process colours: each of them everywhere, or it would print in two ways. */
export class SpotPlan {
  /** Inks that are no colours: cut lines, foil, white. */
  readonly excluded = new Set<string>();
  /** With the reason, in Korean. */
  readonly skipped = new Map<string, string>();

  /** `inks` are those of one colour space, which can only be converted as a whole; process inks are left empty. */
  converts(inks: readonly string[]): boolean {
    const spots = inks.filter(Boolean);
    const colors = spots.filter((name) => !isFinishing(name));
    for (const name of spots) if (isFinishing(name)) this.excluded.add(name);
    if (!colors.length) return false;
    if (colors.length < spots.length) this.skip(colors, '후가공 색과 한데 섞여 있음');
    if (colors.some((name) => this.skipped.has(name))) this.skip(colors, '바꿀 수 없는 별색과 한데 섞여 있음');
    return !this.skipped.has(colors[0]!);
  }

  /** Once all are known to stay, the work goes on. */
  skip(inks: readonly string[], reason: string): void {
    const more = inks.filter((name) => name && !this.skipped.has(name));
    for (const name of more) this.skipped.set(name, reason);
    if (more.length) throw new PlanChanged();
  }
}
