import type { EngineMessage, EnginePayload } from '../../engineCommands.ts';
import type { GridPlacementAnswer, GridPlacementOrder, NfpPair, NoFit, NoFitAnswer } from '../../geometry/nofit.ts';
import type { GroupedItems, NestItem } from '../../nest/groupedItems.ts';
import type { DeliveredNesting, NestingConfirmation, NestingResult } from '../../nest/nestingResult.ts';

/** Nesting jobs: from Start to the delivered sheet. */
export interface NestingEvents {
  StartNesting: NestingOrder;
  /** The running job ends before its next group. */
  StopNesting: undefined;
  NestingProgress: NestingProgress;
  NestingComplete: NestingResult;
  /** A start that was refused, a job that failed, or a confirmation without files. */
  NestingError: { jobId: string; error: string; userMessage?: string };
  /** A page that has just been loaded may have missed the running job's progress, or a result that waits for its answer. */
  TellNestingAgain: undefined;
  KillThumbProcess: Record<string, never> | undefined;
  NestingCompleteConfirmed: NestingConfirmation;
  NestingStickerCompleteConfirmed: NestingConfirmation;
  NestingConfirmed: DeliveredNesting;
  NestingStickerConfirmed: DeliveredNesting;
}

export interface NestingRequests {
  GetNestingStatus: () => NestingStatus;
  SimulateRotations: (question: RotationTrialOrder) => RotationTrial;

  CalculateNFP: (pair: NfpPair) => NoFit;
  CalculateIFP: (pair: NfpPair) => NoFit;
  BatchCalculateNFP: (question: { pairs: NfpPair[] }) => NoFitAnswer[];
  CalculateGridPlacement: (order: GridPlacementOrder) => GridPlacementAnswer;
  SvgToPolygon: (order: EnginePayload) => EngineMessage;
}

export interface NestingOrder {
  groupedItems: GroupedItems;
  productType?: string;
  /** By default "nest_" and the time. */
  jobId?: string;
  /** Replaces single settings for this job. */
  config?: Record<string, unknown>;
  itemQuantity?: unknown;
  target?: string;
}

export interface NestingProgress {
  jobId: string;
  /** From 0. */
  groupIndex: number;
  stage:
    | 'simulating_rotations'
    | 'remnant_placement'
    | 'three_phase_placement'
    | 'small_bin_placement'
    | 'loading_polygons'
    | 'optimizing_placement'
    | 'extracting_remnant';
  totalGroups?: number;
  groupKey?: string;
  itemCount?: number;
}

export interface NestingStatus {
  isNesting: boolean;
  currentJob: { jobId: string; config: object } | null;
  currentGroupIndex: number;
  totalGroups: number;
  groupResults: { groupIndex: number; groupKey: string }[];
}

/** Asks which turns place the most copies on a sheet, without nesting them. */
export interface RotationTrialOrder {
  items: NestItem[];
  /** Sheet sizes in nesting units. */
  binConfig?: { sheetWidth?: number; sheetHeight?: number; [option: string]: unknown };
  /** Each a list of degrees that are dealt out in turn. */
  rotationOptions?: number[][];
}

export interface RotationTrial {
  bestRotations: number[];
  /** Best first. */
  results: RotationTrialResult[];
  duration: number;
}

export interface RotationTrialResult {
  rotations: number[];
  placedCount: number;
  totalCount: number;
  placementRatio: number;
  placedArea?: number;
  binArea?: number;
  efficiency: number;
  maxY: number;
  fitness?: number;
  score: number;
  error?: string;
}
