/** How the engines fared with a batch's no-fit pairs; inner fits are not counted. */
export interface EngineStats {
  engine: string;
  boostMs: number;
  c2Ms: number;
  boostPairs: number;
  c2Pairs: number;
  comparePairs: number;
  mismatches: number;
  /** Pairs that the second engine had no answer for and the first computed again. */
  c2EmptyFallbacks: number;
  mismatchSamples: MismatchSample[];
}

export interface MismatchSample {
  aLen: number;
  bLen: number;
  reason: string;
  boostRegions: number;
  c2Regions: number;
  boostHoles: number;
  c2Holes: number;
}

export function emptyStats(engine: string): EngineStats {
  return {
    engine,
    boostMs: 0,
    c2Ms: 0,
    boostPairs: 0,
    c2Pairs: 0,
    comparePairs: 0,
    mismatches: 0,
    c2EmptyFallbacks: 0,
    mismatchSamples: [],
  };
}

const MAX_SAMPLES = 15;

export function addStats(total: EngineStats, batch: Partial<EngineStats> | undefined): void {
  if (!batch) return;
  total.boostMs += batch.boostMs ?? 0;
  total.c2Ms += batch.c2Ms ?? 0;
  total.boostPairs += batch.boostPairs ?? 0;
  total.c2Pairs += batch.c2Pairs ?? 0;
  total.comparePairs += batch.comparePairs ?? 0;
  total.mismatches += batch.mismatches ?? 0;
  total.c2EmptyFallbacks += batch.c2EmptyFallbacks ?? 0;
  total.mismatchSamples.push(...(batch.mismatchSamples ?? []).slice(0, MAX_SAMPLES - total.mismatchSamples.length));
}
