/*
 * Binds the steps of group placement to one job, so that a caller passes only what concerns the
 * group. The steps share their state through that job: the outlines already standing, the group
 * results and the parts without a place. Their order is therefore up to the caller, and matters.
 */
import { translatePolygon } from '../../shared/geometry/polygon.ts';
import type { GroupPlacers, PlacementJob } from '../nesting/records.ts';
import { filterItemsByArea } from './areaFilter.ts';
import { finalCrossGroupGridScan } from './finalScan.ts';
import { gapFillPlacement } from './gapFilling.ts';
import { gridScanRemainingSpace } from './gridScanRetry.ts';
import { loadPolygons } from './loadPolygons.ts';
import { optimizePlacement } from './nfpPlacement.ts';
import { calculateAllNFPs } from './nfpPreparation.ts';
import { placePartsInRemnant, placePartsThreePhase } from './rowGroups.ts';
import { placePartsInSmallBin } from './smallBin.ts';
import { findTooLarge } from './turns.ts';

/** The steps that place one group, bound to a job. */
export function groupPlacers(job: PlacementJob): GroupPlacers {
  return {
    findTooLarge: (...order) => findTooLarge(job, ...order),
    loadPolygons: (...order) => loadPolygons(job, ...order),
    // Placed polygons are turned but not moved, so each is shifted to where it stands. Calling
    // this twice for one placement would add its outlines twice.
    addPlacedPartsToExclusions: ({ polygons }) => {
      for (const { polygon, x, y } of polygons) job.placedPartsExclusions.push(translatePolygon(polygon, x, y));
    },
    placePartsThreePhase: (...order) => placePartsThreePhase(job, ...order),
    placePartsInRemnant: (...order) => placePartsInRemnant(job, ...order),
    placePartsInSmallBin: (...order) => placePartsInSmallBin(job, ...order),
    // Works on its own copy of the exclusions, so what it places is unknown to later groups until
    // it is added to the job's list.
    gapFillPlacement: (...order) => gapFillPlacement(job, ...order),
    filterItemsByArea: (...order) => filterItemsByArea(job, ...order),
    calculateAllNFPs: (...order) => calculateAllNFPs(job, ...order),
    optimizePlacement: (...order) => optimizePlacement(job, ...order),
    // Adds to the placement it is given and registers what is left as unplaced.
    gridScanRemainingSpace: (...order) => gridScanRemainingSpace(job, ...order),
    // Needs the results of the groups in the job, and does nothing without them.
    finalCrossGroupGridScan: () => finalCrossGroupGridScan(job),
  };
}
