import type { BinPolygon, Polygon } from '../../shared/geometry/polygon.ts';
import type { NestOptions } from '../../shared/mediator/defaultOptions.ts';
import type { NestItem } from '../../shared/nest/groupedItems.ts';
import type { PlacedPart } from '../../shared/nest/nestingResult.ts';
import type { ServiceLogger } from '../base/ServiceLogger.ts';
import type { SheetBounds } from '../grid/rowRecords.ts';
import type { SheetChoices } from '../grid/sheetBin.ts';
import type { NFPService } from '../nofit/NFPService.ts';
import type { NfpCache } from '../placement/nfpCache.ts';
import type { PlacementBase } from '../placement/PlacementBase.ts';
import type { PlacementFront } from '../placement/PlacementFront.ts';
import type { OutlinedPlacement, PlacementPath, PlacementResult } from '../placement/records.ts';
import type { RemnantOptions } from '../remnant/RemnantPlacement.ts';
import type { SvgService } from '../svg/SvgService.ts';
import type { UnplacedParts } from './UnplacedParts.ts';

export type { PlacedPart };

/**
 * What the group loop and the placers of a group hand each other. Coordinates are nesting units on the sheet, areas
 * their squares, angles degrees.
 */

/** One copy of a part that waits for its place. */
export interface PolygonInstance {
  /** The part's; its copies share it. */
  uuid: string;
  /** Turned by `rotation` already, its first point at the origin. Every copy has a list of its own. */
  polygon: Polygon;
  rotation: number;
}

/** What a placer made of one group. Which of the optional fields are there depends on the placer. */
export interface GroupPlacement {
  /** In the order of placing. The scans that follow a placer add to it. */
  polygons: PlacedPart[];
  /** Copies placed, kept in step with `polygons` where it is there. */
  placed?: number;
  /** Copies that were given. */
  total?: number;
  efficiency?: number;
  fitness?: number;
  unplaced?: number;
  /** Copies without a place, for the group loop to register; the other placers register theirs themselves. */
  unplacedParts?: PlacementPath[];
  /** Holds the list of `polygons` itself. */
  placements?: PlacedPart[][];
  area?: number;
  /** From 0; the group loop sets it. */
  groupIndex?: number;
}

export interface GroupResult {
  /** From 0, in nesting order. */
  groupIndex: number;
  /** With "_gapfill" behind it for what filled the gaps between earlier groups. */
  groupKey: string;
  resultSvg: string;
  placement: GroupPlacement;
}

/** The settings of one job, taken when it starts. Lengths are millimetres where nothing else is said. */
export interface NestConfig extends SheetChoices {
  /** In nesting units, like the height. */
  sheetWidth: number;
  sheetHeight: number;
  spacing: number;
  /** The rotation trial replaces them. */
  rotations: number[];
  nfpRotations?: number[];
  autoRotation?: boolean;
  autoRotationOptions?: number[][];
  isMark?: boolean;
  markMargin?: number;
  markRadius?: number;
}

/** Places the copies of one part into what earlier groups left of the sheet. */
export interface RemnantPlacer extends PlacementBase {
  placePathsInRemnant(
    paths: readonly PlacementPath[],
    binPolygon: BinPolygon,
    sheetBounds: SheetBounds,
    options: RemnantOptions,
  ): Promise<PlacementResult & { placements: OutlinedPlacement[][] }>;
}

/** One nesting job, as its placers see it. */
export interface PlacementJob {
  readonly config: NestConfig;
  /** Those of its product, as they were when it started. No step reads any others. */
  readonly nestOptions: NestOptions;
  readonly productType: string;
  /** Parts of earlier groups where they lie: their true outlines, to which every reader adds its own gap. */
  readonly placedPartsExclusions: Polygon[];
  /** Area of a part by its uuid, as the part's file states it; only areas above 0. */
  readonly pathAreaCache: Map<string, number>;
  /** What no group could place, for the last scan over the whole sheet. */
  readonly unplacedParts: UnplacedParts;
  readonly groupResults: GroupResult[];

  readonly svg: Pick<SvgService, 'readSvgFile' | 'extractPolygon'>;
  readonly nfp: Pick<NFPService, 'respondToBatchCalculateNFP'>;
  readonly placementAlgorithm: PlacementFront;
  readonly remnantPlacement: RemnantPlacer;
  readonly logger: ServiceLogger;

  /** What the user knows a part by. */
  fileNameOf(uuid: string): string;
  /** The sheet less its border and register marks, made anew for each caller. */
  getDefaultBin(): BinPolygon;
  /** The same for outlines, which are a little larger than what is cut: parts are placed in it. */
  getOutlineBin(): BinPolygon;
  /** The turns for single parts: no-fit placement and the scans. */
  getNFPRotations(): number[];
  /** The turns for copies of one part in rows. */
  getGroupPlacementRotations(): number[];
}

export interface GroupPlacerOptions {
  /** The gap in millimetres; the job's `spacing` by default. */
  padding?: number;
  /** From 1 on. */
  groupIndex?: number;
}

/** An item with the area its copies need. */
export interface ItemWithArea extends NestItem {
  partArea: number;
  /** With the gap around it. */
  effectivePartArea: number;
  totalArea: number;
}

export interface AreaFilterResult {
  /** With the copies to offer; the list as it came when there was nothing to filter. */
  filteredItems: NestItem[];
  /** The copies held back. */
  excludedItems: ItemWithArea[];
  totalFilteredParts: number;
  skippedParts: number;
  binArea: number;
  targetArea: number;
  accumulatedArea: number;
}

export interface GapFill {
  gapPlacement: GroupPlacement;
  /** The items less the copies placed; items with no copy left are gone. */
  remainingItems: NestItem[];
}

/**
 * The steps by which the group loop places one group, bound to one job: `groupPlacers(job)` in `groupflow/` makes them.
 * A placer that answers null has registered nothing: the loop then offers the same copies to the next one.
 */
export interface GroupPlacers {
  /** The items that have no room on the empty sheet in any turn. */
  findTooLarge(items: readonly NestItem[]): Promise<NestItem[]>;
  /** One instance a copy. An item whose file cannot be read is left out. */
  loadPolygons(items: readonly NestItem[]): Promise<PolygonInstance[]>;
  addPlacedPartsToExclusions(placement: Pick<GroupPlacement, 'polygons'>): void;

  placePartsThreePhase(
    items: readonly NestItem[],
    bin: BinPolygon,
    options: GroupPlacerOptions,
  ): Promise<GroupPlacement | null>;
  placePartsInRemnant(
    items: readonly NestItem[],
    remnantBin: BinPolygon,
    options: GroupPlacerOptions,
  ): Promise<GroupPlacement | null>;
  placePartsInSmallBin(
    items: readonly NestItem[],
    remnantBin: BinPolygon,
    options: GroupPlacerOptions,
  ): Promise<GroupPlacement | null>;
  gapFillPlacement(items: readonly NestItem[]): Promise<GapFill | null>;

  filterItemsByArea(items: readonly NestItem[], bin: BinPolygon, multiplier?: number): Promise<AreaFilterResult>;
  calculateAllNFPs(polygons: readonly PolygonInstance[], bin: BinPolygon): Promise<NfpCache>;
  optimizePlacement(
    polygons: readonly PolygonInstance[],
    bin: BinPolygon,
    nfpCache?: NfpCache | null,
  ): Promise<GroupPlacement | null>;
  /**
   * Puts what `optimizePlacement` left, and what the area filter held back, into the free regions of the bin: adds to
   * the placement, and registers what is still without a place.
   */
  gridScanRemainingSpace(
    placement: GroupPlacement,
    polygons: readonly PolygonInstance[],
    excludedPolygons: readonly PolygonInstance[],
    bin: BinPolygon,
  ): Promise<void>;
  /** After the last group: tries all unplaced parts on the whole sheet and adds what it places to the last result. */
  finalCrossGroupGridScan(): Promise<void>;
}
