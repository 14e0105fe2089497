import * as engines from '../../lib/node-nofit/index.ts';
import type { NfpPair } from '../../shared/geometry/nofit.ts';
import {
  isPolygonRecord,
  type Polygon,
  type PolygonWithChildren,
  withChildren,
} from '../../shared/geometry/polygon.ts';
import type { NestOptions } from '../../shared/mediator/defaultOptions.ts';
import { computePairs } from '../nofit/computePairs.ts';
import type { PlacementJob } from './records.ts';

/**
 * Computes a job's no-fit polygons in the job's own thread, with the answers of the no-fit service. The service's
 * processes exchange outlines in files, and that takes them longer than the polygons take here.
 */
export const jobNoFit = ({ nfpEngine }: NestOptions): PlacementJob['nfp'] => ({
  async respondToBatchCalculateNFP({ pairs }) {
    const { results } = await computePairs(roundedPairs(pairs), nfpEngine || 'boost', engines);
    return results;
  },
});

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
