import { messageOf } from '../../shared/errors.ts';
import { type BinPolygon, type Polygon, polygonArea, withChildren } from '../../shared/geometry/polygon.ts';
import type { NestingProgress } from '../../shared/mediator/events.ts';
import type { NestItem } from '../../shared/nest/groupedItems.ts';
import { extractRemnantFromAllPlacements, extractRemnantStraightLine, remnantGap } from '../remnant/remnantBin.ts';
import { drawPlacement } from '../svg/placementSvg.ts';
import { groupResult } from './groupResult.ts';
import type { NestingJob } from './NestingJob.ts';
import { outlinesOf } from './placedParts.ts';
import type { GroupPlacement, GroupPlacers, GroupResult, PolygonInstance } from './records.ts';
import { simulateRotationEfficiency } from './rotationTrial.ts';

/** A remnant smaller than this share of the sheet is scanned position by position: no-fit polygons gain nothing. */
const SMALL_REMNANT = 0.4;

/** Hears how a job gets on. */
export interface JobListener {
  progress(progress: Omit<NestingProgress, 'jobId'>): void;
  placed(group: Pick<GroupResult, 'groupIndex' | 'groupKey'>): void;
}

/**
 * Places the groups of a job one after another on one sheet. Each group gets the free area that the groups before it
 * left, and the placer that suits its kind.
 */
export class GroupLoop {
  constructor(
    private readonly job: NestingJob,
    private readonly placers: GroupPlacers,
    private readonly listener: JobListener,
  ) {}

  async run(): Promise<void> {
    for (const index of this.job.order.groupKeys.keys()) {
      try {
        await this.#placeGroup(index);
      } catch (error) {
        this.job.logger.error(`Group ${index} failed: ${messageOf(error)}`);
        throw error;
      }
    }
  }

  async #placeGroup(index: number): Promise<void> {
    const { job, placers } = this;
    const { groupKeys, groupedItems } = job.order;
    const groupKey = groupKeys[index]!;
    const isLast = index === groupKeys.length - 1;
    let items: readonly NestItem[] = groupedItems[groupKey] ?? [];
    job.logger.log(`Group ${index + 1}/${groupKeys.length} (${groupKey}): ${items.length} item(s)`);

    let bin = job.currentRemnant ? copyOf(job.currentRemnant) : job.getOutlineBin();
    await this.#chooseRotations(index, items, bin);

    let copies = copiesIn(items);
    const isCopyGroup = items.length === 1 && copies >= 2;
    let placement: GroupPlacement | null = null;
    if (isCopyGroup) {
      if (!job.skipRemainingGroups || job.currentRemnant) placement = await this.#placeCopies(index, items);
      if (!placement && job.skipRemainingGroups) {
        job.logger.warn(`Group ${index + 1} skipped: ${copies} copies`);
        await job.unplacedParts.registerItems(items, `Group ${index + 1} skip`, placers.loadPolygons);
        return;
      }
    } else if (!job.gapFillDone && job.placedPartsExclusions.length > 0) {
      job.gapFillDone = true;
      ({ items, bin } = await this.#fillGaps(index, items, bin));
      copies = copiesIn(items);
      if (copies === 0) {
        job.logger.log('All items placed in gap-fill, moving to next group');
        return;
      }
    }

    let loaded: PolygonInstance[] = [];
    placement ??= await this.#placeInSmallRemnant(index, items, bin);
    if (!placement) ({ placement, loaded } = await this.#placeByNoFitPolygons(index, items, bin));
    if (!placement) {
      job.logger.warn(`Group ${index + 1} skipped: no space`);
      job.unplacedParts.registerPaths(loaded, `Group ${index + 1} NFP no-space`);
      if (index === 0 && !isLast) job.currentRemnant ??= bin;
      return;
    }

    this.#addResult(await groupResult(job, index, placement, bin));
    const placed = placement.polygons.length;
    if (placed > 0 && placed < copies && !job.skipRemainingGroups) {
      job.logger.warn(`Group ${index + 1}: ${placed} of ${copies} copies placed`);
      job.skipRemainingGroups = true;
    }
    if (isLast) return;

    this.listener.progress({ groupIndex: index, stage: 'extracting_remnant' });
    placers.addPlacedPartsToExclusions(placement);
    job.currentRemnant =
      index === 0
        ? extractRemnantStraightLine(bin, outlinesOf(placement.polygons), remnantGap(job.nestOptions))
        : this.#remnantOfAll();
  }

  async #chooseRotations(index: number, items: readonly NestItem[], bin: BinPolygon): Promise<void> {
    const { job, placers } = this;
    const { groupKeys } = job.order;
    if (!(job.config.autoRotation ?? job.nestOptions.autoRotation)) return;
    this.listener.progress({
      groupIndex: index,
      stage: 'simulating_rotations',
      totalGroups: groupKeys.length,
      groupKey: groupKeys[index]!,
      itemCount: items.length,
    });
    const options = job.config.autoRotationOptions ?? job.nestOptions.autoRotationOptions;
    const { bestRotations, duration } = await simulateRotationEfficiency(job, placers, items, bin, options);
    job.logger.log(`Rotations ${bestRotations.join(', ')} chosen in ${duration.toFixed(0)} ms`);
    job.config.rotations = bestRotations;
  }

  async #placeCopies(index: number, items: readonly NestItem[]): Promise<GroupPlacement | null> {
    const { job, placers } = this;
    const { currentRemnant } = job;
    const options = { padding: job.nestOptions.gap ?? 2, groupIndex: index + 1 };
    this.listener.progress({
      groupIndex: index,
      stage: currentRemnant ? 'remnant_placement' : 'three_phase_placement',
    });
    const placement = currentRemnant
      ? await placers.placePartsInRemnant(items, currentRemnant, options)
      : await placers.placePartsThreePhase(items, job.getOutlineBin(), options);
    if (!placement) job.logger.warn('Group placement failed, falling back to NFP placement');
    return placement;
  }

  /** Single parts first go into the gaps that the groups before them left. Whatever fails here, the group goes on. */
  async #fillGaps(index: number, items: readonly NestItem[], bin: BinPolygon) {
    const { job, placers } = this;
    let remaining = items;
    let nextBin = bin;
    try {
      const fill = await placers.gapFillPlacement(items);
      if (fill) {
        const { gapPlacement, remainingItems } = fill;
        gapPlacement.groupIndex = index;
        const resultSvg = drawPlacement(gapPlacement, job.config, bin);
        placers.addPlacedPartsToExclusions(gapPlacement);
        remaining = remainingItems;
        const groupKey = `${job.order.groupKeys[index]}_gapfill`;
        this.#addResult({ groupIndex: index, groupKey, resultSvg, placement: gapPlacement });
        const remnant = gapPlacement.polygons.length > 0 ? this.#remnantOfAll() : null;
        if (remnant && remnant.length >= 3) {
          job.currentRemnant = withChildren(remnant, (job.currentRemnant ?? bin).children);
          nextBin = copyOf(job.currentRemnant);
        }
      }
    } catch (error) {
      job.logger.warn(`Gap fill: ${(error as Error).stack ?? messageOf(error)}`);
    }
    return { items: remaining, bin: nextBin };
  }

  async #placeInSmallRemnant(
    index: number,
    items: readonly NestItem[],
    bin: BinPolygon,
  ): Promise<GroupPlacement | null> {
    const { job, placers } = this;
    const sheetArea = Math.abs(polygonArea(job.getOutlineBin()));
    const ratio = sheetArea > 0 ? Math.abs(polygonArea(bin)) / sheetArea : 1;
    job.logger.log(`Free area: ${(ratio * 100).toFixed(1)}% of the sheet`);
    if (!job.currentRemnant || ratio >= SMALL_REMNANT) return null;
    this.listener.progress({ groupIndex: index, stage: 'small_bin_placement' });
    const placement = await placers.placePartsInSmallBin(items, job.currentRemnant, { groupIndex: index + 1 });
    if (!placement) job.logger.log('Small bin placement failed, falling back to NFP');
    const unplaced = (placement?.unplacedParts ?? []).map((path) => ({ ...path, rotation: 0 }));
    job.unplacedParts.registerPaths(unplaced, `Group ${index + 1} small bin`);
    return placement;
  }

  async #placeByNoFitPolygons(index: number, items: readonly NestItem[], bin: BinPolygon) {
    const { job, placers } = this;
    const { filteredItems, excludedItems } = await placers.filterItemsByArea(
      items,
      bin,
      job.nestOptions.areaEfficiency,
    );
    this.listener.progress({
      groupIndex: index,
      stage: 'loading_polygons',
      totalGroups: job.order.groupKeys.length,
      groupKey: job.order.groupKeys[index]!,
      itemCount: filteredItems.length,
    });
    const polygons = await placers.loadPolygons(filteredItems);
    const excluded = excludedItems.length > 0 ? await placers.loadPolygons(excludedItems) : [];
    this.listener.progress({ groupIndex: index, stage: 'optimizing_placement' });
    const placement = await placers.optimizePlacement(polygons, bin);
    if (placement && (placement.polygons.length < polygons.length || excludedItems.length > 0)) {
      try {
        await placers.gridScanRemainingSpace(placement, polygons, excluded, bin);
      } catch (error) {
        job.logger.warn(`[GridScan-Retry] Error: ${messageOf(error)}`);
      }
    }
    return { placement, loaded: [...polygons, ...excluded] };
  }

  #addResult(result: GroupResult): void {
    this.job.groupResults.push(result);
    this.listener.placed({ groupIndex: result.groupIndex, groupKey: result.groupKey });
  }

  #remnantOfAll(): Polygon | null {
    const { job } = this;
    return extractRemnantFromAllPlacements(job.getOutlineBin(), job.placedPartsExclusions, remnantGap(job.nestOptions));
  }
}

function copyOf(bin: BinPolygon): BinPolygon {
  return withChildren(
    bin.map(({ x, y }) => ({ x, y })),
    bin.children,
  );
}

function copiesIn(items: readonly NestItem[]): number {
  return items.reduce((sum, { quantity }) => sum + (quantity || 0), 0);
}
