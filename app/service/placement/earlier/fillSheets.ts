import { offsetRound, unite } from '../../../shared/geometry/clipper.ts';
import type { Path } from '../../../shared/geometry/path.ts';
import { type BinPolygon, getPolygonBounds, polygonArea } from '../../../shared/geometry/polygon.ts';
import { sortedByArea, turn } from '../NFPPlacement.ts';
import type { NfpCache } from '../nfpCache.ts';
import { Sheet, type TurnedPath } from '../oneByOne.ts';
import type { PlacementBase } from '../PlacementBase.ts';
import type { PartPlacement, PlacementPath, PlacementResult } from '../records.ts';

export interface NoFitPlacement extends PartPlacement {
  /** Where the copy could not go because of those before it; the first one of a sheet has none. */
  nfp?: Path[];
}

interface FilledSheets extends PlacementResult<TurnedPath> {
  placements: NoFitPlacement[][];
}

/** Further rules than those of today's placer: round corners around what is taken, and no use for small gaps. */
class EarlierSheet extends Sheet {
  /** For each copy placed, where it could not go because of those before it. */
  readonly blocked: (Path[] | undefined)[] = [];
  protected override readonly smallestRoom = 2;

  protected override place(path: TurnedPath) {
    const outcome = super.place(path);
    if (outcome === 'placed') this.blocked.push(this.blockedFor(path));
    return outcome;
  }

  protected override join(regions: readonly Path[]): Path[] {
    return unite(regions);
  }

  protected override widen(region: readonly Path[], distance: number): Path[] {
    return offsetRound(region, distance, 0.25 * this.scale);
  }
}

/**
 * Places copies by their no-fit polygons, the largest first, on as many sheets of the bin's outline as it takes. Nothing
 * when there is no bin.
 */
export function fillSheets(
  paths: readonly PlacementPath[],
  bin: BinPolygon | null | undefined,
  cache: NfpCache,
  { config, logger }: PlacementBase,
): FilledSheets | null {
  if (!bin?.length) {
    logger.error('Invalid bin polygon');
    return null;
  }
  const area = Math.abs(polygonArea(bin));
  logger.log(`${paths.length} parts (${getPolygonBounds(bin).minY > 1 ? 'REMNANT BIN' : 'FIRST GROUP'})`);
  const placements: NoFitPlacement[][] = [];
  let left = sortedByArea(paths.map(turn), -1);
  let fitness = 0;
  while (left.length > 0) {
    const sheet = new EarlierSheet({ bin, cache, config, weights: { width: 2, height: 1 }, logger });
    sheet.fill(left);
    fitness += 1;
    if (sheet.placed.length === 0) {
      logger.warn('No placements made, stopping');
      break;
    }
    fitness += sheet.box.width / area;
    placements.push(
      sheet.placed.map(({ path: { id, rotation }, x, y }, index) => {
        const nfp = sheet.blocked[index];
        return { x, y, id, rotation, ...(nfp && { nfp }) };
      }),
    );
    const placed = new Set(sheet.placed.map(({ path }) => path));
    left = left.filter((path) => !placed.has(path));
  }
  fitness += 2 * left.length;
  const counts = `${paths.length - left.length} placed, ${left.length} unplaced`;
  logger.log(`Placement complete: ${counts}, fitness ${fitness.toFixed(4)}`);
  return { placements, fitness, unplaced: left, area };
}
