/*
 * Answers a batch of polygon pairs one by one, so that the answer at an index belongs to the pair
 * at that index. Each pair's outlines are first brought into one form, then the router chooses an
 * engine method and keeps times and counts for no-fit pairs. An exception from an engine sends the
 * pair to the clipping library, and a pair without any answer leaves null in its place. The
 * rebuilding of outlines and the fallback are exported because runBatches.ts needs them for
 * batches whose process failed.
 */
import type { NfpPair, NoFit, NoFitAnswer } from '../../shared/geometry/nofit.ts';
import { type PolygonWithChildren, withChildren } from '../../shared/geometry/polygon.ts';
import { difference, holeCount } from './compareAnswers.ts';
import { type EngineStats, emptyStats } from './engineStats.ts';

/** What a batch needs of the no-fit module; its second engine may be absent. */
export interface NoFitEngines {
  calculateNFP(pair: EnginePair): NoFit | null;
  calculateIFP(pair: EnginePair): NoFit | null;
  calculateNFPC2?: (pair: EnginePair) => NoFit | null;
}

interface EnginePair {
  A: PolygonWithChildren;
  B: PolygonWithChildren;
  searchEdges?: number;
}

export interface ComputedPairs {
  results: NoFitAnswer[];
  engineStats: EngineStats;
  /** Pairs that the clipping library answered. */
  fallbackCount: number;
}

/**
 * Limits only the stored details: with 20 mismatches the counter says 20 and the list holds the
 * first 12.
 */
const MAX_SAMPLES = 12;
const NAME = '[NFPChildProcess]';

export async function computePairs(
  pairs: readonly NfpPair[],
  engine: string,
  engines: NoFitEngines,
  debug = false,
): Promise<ComputedPairs> {
  const router = new EngineRouter(engine, engines);
  const results: NoFitAnswer[] = [];
  let fallbackCount = 0;
  for (const [index, pair] of pairs.entries()) {
    // Without debug a batch of 250 pairs logs three lines, at 0, 100 and 200.
    if (debug || index % 100 === 0) console.log(progressLine(index, pairs.length, pair));
    const A = rebuilt(pair?.A);
    const B = rebuilt(pair?.B);
    // A missing pair gives two empty lists and stops here, which is why the code below may read
    // the pair's fields unchecked.
    const invalid = A.length < 3 ? 'A' : B.length < 3 ? 'B' : null;
    if (invalid) {
      console.error(`${NAME} Invalid polygon ${invalid} at pair ${index}: ${(invalid === 'A' ? A : B).length} points`);
      // The null keeps later answers at the index of their pair.
      results.push(null);
      continue;
    }
    let answer: NoFit | null = null;
    let outcome = 'ok';
    try {
      const job: EnginePair = { A, B };
      if (pair.searchEdges !== undefined) job.searchEdges = pair.searchEdges;
      // Only an exception leads to the fallback; a null that the engine returns is kept as the
      // answer.
      answer = router.compute(job, pair.inside === true);
    } catch (error) {
      if (debug) console.log(`${NAME} Pair ${index}: ${(error as Error).message}`);
      answer = await byFallback(pair, A, B);
      if (answer) fallbackCount++;
      outcome = answer ? 'ok by the fallback' : 'no result';
    }
    if (debug) console.log(`${NAME} Pair ${index}: ${outcome}`);
    // Inner-fit rings with children become records, since JSON drops a named property of an array.
    results.push(pair.inside && answer ? answer.map(withHoles) : (answer ?? null));
  }
  return { results, engineStats: router.stats, fallbackCount };
}

/** Sends each pair to the engine that the settings name, and keeps the count. */
class EngineRouter {
  readonly stats: EngineStats;

  constructor(
    private readonly engine: string,
    private readonly engines: NoFitEngines,
  ) {
    this.stats = emptyStats(engine);
  }

  compute(job: EnginePair, inside: boolean): NoFit | null {
    // Leaves before any counter or timer is touched.
    if (inside) return this.engines.calculateIFP(job);
    // The second engine gets only outlines without children. With the engine 'c2', a pair whose A
    // has one child still goes to the first engine and counts in boostPairs.
    const eligible = !job.A.children?.length && !job.B.children?.length && this.engines.calculateNFPC2;
    if (eligible && this.engine === 'c2') return this.#second(job);
    if (eligible && this.engine === 'compare') return this.#compared(job);
    this.stats.boostPairs++;
    return this.#boost(job);
  }

  /**
   * Null and an empty list both make the first engine compute the pair again. Such a pair counts
   * in c2Pairs and c2EmptyFallbacks but not in boostPairs, while its time goes into both totals.
   */
  #second(job: EnginePair): NoFit | null {
    this.stats.c2Pairs++;
    const answer = this.#c2(job);
    if (answer?.length) return answer;
    this.stats.c2EmptyFallbacks++;
    return this.#boost(job);
  }

  /**
   * The first engine's answer is returned whether or not the two agree. The pair is counted after
   * both calls, so one on which either engine throws is missing from comparePairs.
   */
  #compared(job: EnginePair): NoFit | null {
    const boost = this.#boost(job);
    const c2 = this.#c2(job);
    this.stats.comparePairs++;
    const reason = difference(boost, c2);
    if (reason === null) return boost;
    this.stats.mismatches++;
    if (this.stats.mismatchSamples.length < MAX_SAMPLES) {
      this.stats.mismatchSamples.push({
        aLen: job.A.length,
        bLen: job.B.length,
        reason,
        boostRegions: boost?.length ?? 0,
        c2Regions: c2?.length ?? 0,
        boostHoles: holeCount(boost),
        c2Holes: holeCount(c2),
      });
    }
    return boost;
  }

  #boost(job: EnginePair): NoFit | null {
    const started = performance.now();
    try {
      return this.engines.calculateNFP(job);
    } finally {
      // In a finally block, so that the time of a call that throws is counted too.
      this.stats.boostMs += performance.now() - started;
    }
  }

  #c2(job: EnginePair): NoFit | null {
    const started = performance.now();
    try {
      // The assertion holds because compute checks that the method exists before it takes either
      // path to here.
      return this.engines.calculateNFPC2!(job);
    } finally {
      this.stats.c2Ms += performance.now() - started;
    }
  }
}

/** Null when the clipping library has no answer either. */
export async function byFallback(
  { inside }: Pick<NfpPair, 'inside'>,
  A: PolygonWithChildren,
  B: PolygonWithChildren,
): Promise<NoFit | null> {
  try {
    // Loaded only when it is needed: it takes longer to start than a batch to compute.
    const { fallbackFor } = await import('./fallback.ts');
    // The fallback returns its answer directly, so this try catches its exceptions as well as a
    // failed import. If it returned a promise, that would need an await here.
    return fallbackFor({ inside: inside === true })(A, B);
  } catch (error) {
    console.error(`${NAME} ClipperLib ${inside ? 'IFP ' : ''}fallback error: ${(error as Error).message}`);
    return null;
  }
}

/** A point list that carries its children, from either form in which a polygon travels. */
export function rebuilt(polygon: NfpPair['A'] | null | undefined): PolygonWithChildren {
  // An array is handed back as it is, not copied. Anything without a point list becomes an empty
  // list, which callers reject for having fewer than three points.
  if (Array.isArray(polygon)) return polygon;
  return Array.isArray(polygon?.points) ? withChildren(polygon.points, polygon.children) : [];
}

function withHoles(ring: PolygonWithChildren) {
  return ring.children?.length ? { points: [...ring], children: ring.children } : ring;
}

function progressLine(index: number, total: number, pair: NfpPair): string {
  const [a, b] = [rebuilt(pair?.A).length, rebuilt(pair?.B).length];
  return `${NAME} ${index}/${total}: A ${a} points, B ${b} points, inside ${pair?.inside === true}`;
}
