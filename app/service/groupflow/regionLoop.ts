import type { PlacementJob, PolygonInstance } from '../nesting/records.ts';

export interface ScanLimits {
  regions: number;
  partsInRegion: number;
  milliseconds: number;
  /** Regions in a row in which nothing was placed. */
  failures: number;
}

/** With a single turn a part finds its place less easily, so more is tried. */
export function scanLimits(job: PlacementJob): ScanLimits {
  const { maxPartsPerGap } = job.nestOptions;
  return job.getNFPRotations().length >= 2
    ? { regions: 10, partsInRegion: maxPartsPerGap || 10, milliseconds: 30_000, failures: 2 }
    : { regions: 20, partsInRegion: 2 * (maxPartsPerGap || 30), milliseconds: 60_000, failures: 5 };
}

/** `fill` says how many parts it placed, or null for a region in which it had none to try. */
export function fillRegions<Region>(
  regions: readonly Region[],
  limits: ScanLimits,
  fill: (region: Region) => number | null,
): void {
  const started = performance.now();
  let failures = 0;
  for (const region of regions.slice(0, limits.regions)) {
    if (performance.now() - started > limits.milliseconds || failures >= limits.failures) return;
    const placed = fill(region);
    if (placed !== null) failures = placed > 0 ? 0 : failures + 1;
  }
}

/** Takes one copy of the part out of the list. */
export function takeOut(waiting: Pick<PolygonInstance, 'uuid'>[], uuid: string): void {
  const index = waiting.findIndex((part) => part.uuid === uuid);
  if (index >= 0) waiting.splice(index, 1);
}
