import type { BinPolygon, Polygon } from '../../shared/geometry/polygon.ts';
import type { NestOptions } from '../../shared/mediator/defaultOptions.ts';
import type { GroupedItems } from '../../shared/nest/groupedItems.ts';
import { perMM } from '../../shared/units.ts';
import type { ServiceLogger } from '../base/ServiceLogger.ts';
import { sheetBin, sheetLayout } from '../grid/sheetBin.ts';
import { PlacementFront } from '../placement/PlacementFront.ts';
import { RemnantPlacement } from '../remnant/RemnantPlacement.ts';
import { isSticker, nfpSpacing } from './jobSettings.ts';
import type { GroupResult, NestConfig, PlacementJob } from './records.ts';
import { UnplacedParts } from './UnplacedParts.ts';

/** What a job is made of; it can be sent to a thread. */
export interface JobOrder {
  jobId: string;
  groupedItems: GroupedItems;
  /** In nesting order. */
  groupKeys: string[];
  productType: string;
  config: NestConfig;
  nestOptions: NestOptions;
  /** Where the job's drawings go, and the uuid that names them; null when no part has one. */
  output: { folder: string; uuid: string } | null;
}

const CLIPPER_SCALE = 10_000_000;

/** One nesting job on its way from group to group. */
export class NestingJob implements PlacementJob {
  readonly config: NestConfig;
  readonly nestOptions: NestOptions;
  readonly productType: string;
  readonly placedPartsExclusions: Polygon[] = [];
  readonly pathAreaCache = new Map<string, number>();
  readonly unplacedParts: UnplacedParts;
  readonly groupResults: GroupResult[] = [];
  readonly placementAlgorithm: PlacementFront;
  readonly remnantPlacement: RemnantPlacement;

  private readonly fileNames: ReadonlyMap<string, string>;

  /** The free area for the next group; null: the whole sheet, on which the parts placed so far are in the way. */
  currentRemnant: BinPolygon | null = null;
  /** A group of copies did not fit: later ones are only tried in a remnant. */
  skipRemainingGroups = false;
  gapFillDone = false;

  constructor(
    readonly order: JobOrder,
    readonly svg: PlacementJob['svg'],
    readonly nfp: PlacementJob['nfp'],
    readonly logger: ServiceLogger,
  ) {
    this.config = order.config;
    this.nestOptions = order.nestOptions;
    this.productType = order.productType;
    this.unplacedParts = new UnplacedParts(logger);
    const items = Object.values(order.groupedItems).flat();
    this.fileNames = new Map(items.map(({ uuid, fileName }) => [uuid, fileName]));
    const spacing = nfpSpacing(this.nestOptions) * perMM * this.nestOptions.nestRatio;
    this.placementAlgorithm = new PlacementFront({ clipperScale: CLIPPER_SCALE, spacing });
    this.remnantPlacement = new RemnantPlacement({ clipperScale: CLIPPER_SCALE, spacing });
  }

  fileNameOf(uuid: string): string {
    return this.fileNames.get(uuid) || uuid;
  }

  getDefaultBin(growth = 0): BinPolygon {
    return sheetBin(sheetLayout(this.config, this.nestOptions, this.productType), this.logger, growth);
  }

  getOutlineBin(): BinPolygon {
    return this.getDefaultBin(this.nestOptions.polygonOffset);
  }

  getNFPRotations(): number[] {
    const { nestOptions } = this;
    return (
      this.config.nfpRotations ??
      nestOptions.nfpRotations ??
      this.config.rotations ??
      nestOptions.rotations ?? [0, 90, 180, 270]
    );
  }

  /** The user's rotations are those of single parts; copies in rows only ever turn by half. */
  getGroupPlacementRotations(): number[] {
    if (!isSticker(this.productType)) return [0, 180];
    const allowed = this.config.nfpRotations ?? this.nestOptions.nfpRotations ?? [0, 180];
    return allowed.length === 1 && allowed[0] === 0 ? [0] : [0, 180];
  }
}
