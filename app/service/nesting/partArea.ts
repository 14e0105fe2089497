/** What the part's file states in its first `total_svg_units2`; 0 when it states nothing. */
export function extractPathArea(svg: string): number {
  return Number.parseFloat(/total_svg_units2="([\d.]+)"/.exec(svg)?.[1] ?? '') || 0;
}
