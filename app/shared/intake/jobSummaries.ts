/**
 * What each kind of job tells of its result, as the screens read it. A job that has not ended has said only some of it,
 * and so have records of earlier versions.
 */
import type { NormalizedCopy } from './copyCommands.ts';
import type { StructureAction, StructureFixes } from './fixCommands.ts';
import type { FinalCopy, StageResult } from './fixStages.ts';
import type { FontFixes } from './fontfixCommand.ts';
import type { ReportedPhase } from './inspectCommand.ts';
import type { OrderPaper, Verdict } from './inspection.ts';
import type { OutlineSummary } from './outlineCopies.ts';
import type { PlacementSummary } from './placement.ts';
import type { ColourFixes, Type3RgbFix } from './spot2cmykCommand.ts';

export type JobSummaries = {
  download: ReceivedSummary;
  unzip: UnzipSummary;
  doubira: CoverSheetSummary;
  inspect: InspectSummary;
  structfix: StructureSummary;
  fontfix: FontSummary;
  spot2cmyk: ColourSummary;
  printcopy: PrintCopySummary;
  outline: OutlineSummary;
};

/** Why a job failed: a code that has its words, and what was said besides. */
type Failure = { code: string | null; reason: string | null };

export type ReceivedSummary = Failure & {
  /** Name of the archive that the file was in. */
  fromArchive: string;
  placement: PlacementSummary & {
    /** It is no longer where it was put. */
    missing?: boolean;
  };
};

export type UnzipSummary = Failure & {
  level: string;
  already: boolean;
  pdf: number;
  other: number;
  skipped: number;
  /** Archives among them. */
  nested: number;
  reportPath: string | null;
};

export type CoverSheetSummary = Failure & { size: string };

/** Numbers count findings; 0 and null stand for none. */
export type InspectSummary = Failure & {
  level: Verdict;
  damagedPages: number;
  repaired: boolean;
  /** Pages with damaged pictures of any kind. Only a graded record tells the kinds apart. */
  imagePages: number[];
  imageGraded: boolean;
  missingImagePages: number[];
  imageDamagePages: number[];
  imageDamagePct: number;
  contentTail: number;
  openFailed: boolean;
  notPdf: { zeroFilled: boolean } | null;
  pageCountMismatch: boolean;
  orphanRefs: number;
  orphanRefsMinor: number;
  encrypted: 'open' | 'permissions' | null;
  fonts: number;
  /** Fonts, and characters that another program would show wrongly. */
  typeMismatch: number;
  typeErrors: number;
  spotRisk: boolean;
  type3Shared: number;
  type3Rgb: number;
  printerMarks: boolean;
  printAnnots: number;
  printWidgets: number;
  type3Fonts: number;
  sizes: number;
  sizesLevel: 'info';
  sameFile: EarlierFile | null;
  orderPaper: OrderPaperSummary | null;
  hidden: boolean;
  aiNoPdf: boolean;
  aiLegacy: boolean;
  aiSuspect: boolean;
  hiddenLayers: { count: number; complex: boolean; pages: number[] } | null;
  illustrator: { format: string | null; creator: string | null; bytes: number } | null;
  timeout: boolean;
  incomplete: ReportedPhase[];
  imagesPartial: { checked: number; total: number; unsupported: number; notReached: number } | null;
  /** A PDF of the same name came with this Illustrator file. */
  aiPdfSibling: boolean;
  final: FinalCopy & { missing?: boolean };
  reportPath: string | null;
  /** Of earlier versions. */
  structure: boolean;
};

export type EarlierFile = {
  name: string;
  time: string | null;
  date: string | null;
  kind: 'submitted' | 'received';
  where?: 'parent' | 'reaccept';
};

export type OrderPaperSummary = Omit<OrderPaper, 'bleed'> & {
  level?: 'info' | 'caution';
  fileW?: number;
  fileH?: number;
  fileSize?: string;
  scalePct?: number;
  ratioDiffers?: boolean;
  partial?: boolean;
  pages?: number[];
};

type FixSummary = Failure & {
  status: StageResult['status'];
  /** Whether it went into the file's one fixed copy. Earlier versions made a copy for each fix. */
  inFinal: boolean;
  finalName: string | null;
};

export type StructureSummary = FixSummary & {
  fixes: StructureFixes['fixes'];
  actions: Partial<StructureAction>[];
  annotsFailed: string | null;
  hiddenFailed: string | null;
  type3Failed: { code: string; why?: string; where?: string[]; bad?: number } | null;
  orphansLeft: number;
  renderPages: number;
  outPath: string;
  outMissing: boolean;
  mergedInto: string;
};

export type FontSummary = FixSummary & {
  counts: Partial<FontFixes['counts']> | null;
  unfixed: number;
  substituted: boolean;
  fixedPath: string;
  fixedMissing: boolean;
};

export type ColourSummary = FixSummary &
  Pick<ColourFixes, 'converted' | 'excluded' | 'skipped'> & {
    /** False: only letters were to be converted. */
    spotOn: boolean;
    type3Rgb: Type3RgbSummary | null;
    outPath: string;
    outMissing: boolean;
    fromFontfix: boolean;
  };

export type Type3RgbSummary = {
  status: Type3RgbFix['status'] | 'exists' | 'skipped_damaged';
  found: number;
  fixed: number;
  unfixed: number;
  method: string | null;
  profile: string | null;
  profileIssue: string | null;
  code: string | null;
  colors: { rgb: number[]; cmyk: number[]; uses: number }[];
};

export type PrintCopySummary = {
  status: 'ok' | 'skipped_danger' | 'skipped_ai' | 'skipped_ai_pdf_sibling' | 'failed';
  code: string | null;
  name: string | null;
  /** A code of the queue that delivers copies. */
  error: string | null;
  retry: boolean;
  gaveUp: boolean;
  attempts: number;
  norm: NormSummary;
};

/** How the pages of a print copy were fitted to standard sizes. */
export type NormSummary = {
  status: NormalizedCopy['status'];
  code?: string | undefined;
  /** The most frequent first; pages read like `1-6,8`. */
  sizes?: { key: string; count: number; pages: string }[];
  changed?: number;
  nonstandard?: number;
  nonstandardPages?: string;
};
