import * as engines from '../../lib/node-nofit/index.ts';
import type { NfpPair, NoFitAnswer } from '../../shared/geometry/nofit.ts';
import {
  isPolygonRecord,
  type Polygon,
  type PolygonWithChildren,
  withChildren,
} from '../../shared/geometry/polygon.ts';
import { config } from '../../shared/mediator/Config.ts';
import { serviceMediator } from '../base/ServiceMediator.ts';
import { computePairs } from '../nofit/computePairs.ts';
import { NFPService } from '../nofit/NFPService.ts';
import type { PlacementJob } from './records.ts';

/** In products of two outlines' points: about half a second's work. */
const SMALL_BATCH = 3_000_000;

/**
 * Computes a job's no-fit polygons. The service's processes need about a second to start, so a small batch is computed
 * here in the job's own thread, with the same answers.
 */
export class JobNoFit implements Pick<PlacementJob['nfp'], 'respondToBatchCalculateNFP'> {
  readonly #service = new NFPService({ serviceMediator });

  async respondToBatchCalculateNFP(question: { pairs: NfpPair[] }): Promise<NoFitAnswer[]> {
    const { pairs } = question;
    const cost = pairs.reduce((sum, { A, B }) => sum + pointsOf(A).length * pointsOf(B).length, 0);
    if (cost > SMALL_BATCH) return this.#service.respondToBatchCalculateNFP(question);
    const { results } = await computePairs(roundedPairs(pairs), config.nestOptions.nfpEngine || 'boost', engines);
    return results;
  }

  stop(): Promise<void> {
    return this.#service.stop();
  }
}

/** As the service writes them for its processes. An outline stays one list, which the no-fit module prepares once. */
function roundedPairs(pairs: readonly NfpPair[]): NfpPair[] {
  const known = new Map<NfpPair['A'], PolygonWithChildren>();
  const rounded = (outline: NfpPair['A']) => {
    let polygon = known.get(outline);
    if (!polygon) known.set(outline, (polygon = withChildren(round(pointsOf(outline)), outline.children?.map(round))));
    return polygon;
  };
  return pairs.map((pair) => ({ ...pair, A: rounded(pair.A), B: rounded(pair.B) }));
}

const pointsOf = (outline: NfpPair['A']) => (isPolygonRecord(outline) ? outline.points : outline);

function round(polygon: Polygon): Polygon {
  return polygon.map(({ x, y }) => ({ x: Math.round(x * 1e9) / 1e9, y: Math.round(y * 1e9) / 1e9 }));
}
