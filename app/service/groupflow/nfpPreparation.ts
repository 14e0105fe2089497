import type { NfpPair, NoFit, NoFitAnswer } from '../../shared/geometry/nofit.ts';
import {
  type BinPolygon,
  getPolygonBounds,
  isPolygonRecord,
  type Point,
  type Polygon,
  polygonArea,
  translatePolygon,
  withChildren,
} from '../../shared/geometry/polygon.ts';
import type { PlacementJob, PolygonInstance } from '../nesting/records.ts';
import { type NfpCache, nfpKey } from '../placement/nfpCache.ts';
import { simplerOutline } from './simplerOutline.ts';

/** Copies of equal shape and turn share their no-fit polygons. */
interface PartType {
  /** What is sent to the no-fit service; it may be simpler than the part. */
  polygon: Polygon;
  /** From the part's first point to the polygon's. */
  refShift: Point;
  /** The part's first point. */
  ref: Point;
  area: number;
  /** Of its copies in the list of instances. */
  indices: number[];
}

/** Null stands for the bin. */
type Computed = Map<PartType | null, Map<PartType, NoFit>>;

/** A bin that fills less of its box has notches. */
const CONCAVE_BELOW = 0.98;

/**
 * Asks for the no-fit polygons of all copies, computed once for every two types. The placer takes the largest parts
 * first, so in a plain bin one direction of a pair is enough and the other is its reflection; in a concave bin, where
 * small parts may go first, both are computed.
 */
export async function calculateAllNFPs(
  { nfp, logger }: PlacementJob,
  instances: readonly PolygonInstance[],
  bin: BinPolygon,
): Promise<NfpCache> {
  const started = performance.now();
  const types = partTypes(instances, logger);
  const concave = isConcave(bin);
  const between = types.flatMap((A, index) => (concave ? types : types.slice(index)).map((B) => ({ A, B })));
  const pairs = [...between, ...types.map((B) => ({ A: null, B }))];
  logger.log(
    `${types.length} types of ${instances.length} copies, concave bin: ${concave}, ` +
      `${between.length} part pairs (${concave ? 'full matrix' : 'upper triangle'})`,
  );
  const requests = pairs.map(({ A, B }): NfpPair => ({ A: A?.polygon ?? bin, B: B.polygon, inside: A === null }));
  const answers = await nfp.respondToBatchCalculateNFP({ pairs: requests });

  const computed: Computed = new Map([null, ...types].map((type) => [type, new Map()]));
  for (const [index, { A, B }] of pairs.entries()) {
    const answer = answers[index];
    if (!answer?.length) continue;
    const { x, y } = B.refShift;
    const noFit = movedRings(answer, (ring) => translatePolygon(ring, -x, -y));
    computed.get(A)!.set(B, noFit);
  }
  const failed = answers.filter((answer) => !answer?.length).length;
  const cache = cacheOf(types, computed);
  if (failed > 0) logger.warn(`NFP failed pairs: ${failed}/${pairs.length} (excluded from cache)`);
  const seconds = ((performance.now() - started) / 1000).toFixed(2);
  logger.log(`NFP calculation time: ${seconds}s, ${cache.size} cache entries`);
  return cache;
}

/** The largest first, as the placer takes them. */
function partTypes(instances: readonly PolygonInstance[], logger: PlacementJob['logger']): PartType[] {
  const types = new Map<string, PartType>();
  for (const [index, { polygon: own, rotation }] of instances.entries()) {
    const polygon = simplerOutline(own, logger);
    const key = `${polygonHash(polygon)}_${rotation}`;
    const known = types.get(key);
    if (known) {
      known.indices.push(index);
      continue;
    }
    const ref = own[0]!;
    const refShift = { x: polygon[0]!.x - ref.x, y: polygon[0]!.y - ref.y };
    types.set(key, { polygon, refShift, ref, area: Math.abs(polygonArea(own)), indices: [index] });
  }
  return [...types.values()].sort((a, b) => b.area - a.area);
}

/** Equal for outlines that differ by less than a hundredth of a unit and start at the same point. */
export function polygonHash(polygon: Polygon): string {
  if (polygon.length === 0) return 'empty';
  const { minX, minY } = getPolygonBounds(polygon);
  const hundredths = (value: number) => Math.round(value * 100) / 100;
  const text = polygon.map(({ x, y }) => `${hundredths(x - minX)},${hundredths(y - minY)}`).join('|');
  let hash = 0;
  for (let at = 0; at < text.length; at++) hash = (Math.imul(hash, 31) + text.charCodeAt(at)) | 0;
  return hash.toString(16);
}

function isConcave(bin: BinPolygon): boolean {
  const { width, height } = getPolygonBounds(bin);
  const box = width * height;
  return box > 0.001 && Math.abs(polygonArea(bin)) / box < CONCAVE_BELOW;
}

/** An entry for every two copies. Copies of the same two types share one list. */
function cacheOf(types: readonly PartType[], computed: Computed): NfpCache {
  const cache: NfpCache = new Map();
  const rotations = { Arotation: 0, Brotation: 0 };
  for (const B of types) {
    const innerFit = computed.get(null)!.get(B);
    if (innerFit) for (const b of B.indices) cache.set(nfpKey({ A: -1, B: b, inside: true, ...rotations }), innerFit);
    for (const A of types) {
      const noFit = computed.get(A)!.get(B) ?? reflected(computed.get(B)!.get(A), A.ref, B.ref);
      if (!noFit) continue;
      for (const a of A.indices) {
        for (const b of B.indices) {
          if (a !== b) cache.set(nfpKey({ A: a, B: b, inside: false, ...rotations }), noFit);
        }
      }
    }
  }
  return cache;
}

/** Where A may not be beside B tells where B may not be beside A. */
function reflected(noFit: NoFit | undefined, a: Point, b: Point): NoFit | undefined {
  return noFit && movedRings(noFit, (ring) => ring.map(({ x, y }) => ({ x: a.x + b.x - x, y: a.y + b.y - y })));
}

function movedRings(rings: NonNullable<NoFitAnswer>, move: (ring: Polygon) => Polygon): NoFit {
  return rings.map((ring) => {
    const { points, children } = isPolygonRecord(ring) ? ring : { points: ring, children: (ring as NoFit[0]).children };
    return withChildren(move(points), children?.map(move));
  });
}
