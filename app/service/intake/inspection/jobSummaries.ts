/** What the screens learn of an inspection and of the fixes after it: numbers, codes and short lists. */
import type { StructureAction } from '../../../shared/intake/fixCommands.ts';
import type { ColourStage, FontStage, StageResult, StructureStage } from '../../../shared/intake/fixStages.ts';
import type { ImageCheck } from '../../../shared/intake/inspectCommand.ts';
import {
  findingByCode,
  type InspectResult,
  type IntakeFinding,
  inspectLevel,
  type OrderPaper,
} from '../../../shared/intake/inspection.ts';
import type { EndedState } from '../../../shared/intake/intakeJobs.ts';
import type {
  ColourSummary,
  FontSummary,
  InspectSummary,
  StructureSummary,
  Type3RgbSummary,
} from '../../../shared/intake/jobSummaries.ts';
import type { Type3RgbFix } from '../../../shared/intake/spot2cmykCommand.ts';
import { MOST_LISTED_PAGES, summariseFindings } from '../report/findings/index.ts';

/** Numbers count findings. */
const NOTHING_FOUND: Partial<InspectSummary> = {
  damagedPages: 0,
  repaired: false,
  imagePages: [],
  missingImagePages: [],
  contentTail: 0,
  openFailed: false,
  notPdf: null,
  pageCountMismatch: false,
  orphanRefs: 0,
  orphanRefsMinor: 0,
  encrypted: null,
  fonts: 0,
  typeMismatch: 0,
  typeErrors: 0,
  spotRisk: false,
  type3Shared: 0,
  type3Rgb: 0,
  printerMarks: false,
  printAnnots: 0,
  printWidgets: 0,
  type3Fonts: 0,
  sizes: 0,
  sameFile: null,
  hidden: false,
  aiNoPdf: false,
  aiLegacy: false,
  aiSuspect: false,
  hiddenLayers: null,
  illustrator: null,
  timeout: false,
};

/**
 * Later spreads win: the zeros of `NOTHING_FOUND` give way to what `summariseFindings` found, and
 * the merged picture pages replace both. A failed inspection gets none of these defaults, just
 * level, code and reason.
 */
export function inspectJobSummary(result: InspectResult): Partial<InspectSummary> {
  if (!result.ok) return { level: 'caution', code: 'inspect_failed', reason: result.error ?? null };
  const found = summariseFindings(result.findings);
  return {
    level: inspectLevel(result),
    ...NOTHING_FOUND,
    ...found,
    ...(found.imageGraded && damagedImagePages(found)),
    orderPaper: orderPaper(result.order_paper, findingByCode(result.findings)('order_paper_mismatch')),
    imagesPartial: imagesPartial(result.structure?.images),
  };
}

/**
 * Joins both page lists without duplicates: damaged [7, 12] and missing [7, 2] become [2, 7, 12].
 * The comparator is needed because a plain sort compares numbers as text and would put 12 before
 * 2. `missingImagePages` itself keeps its order.
 */
function damagedImagePages({ missingImagePages = [], imageDamagePages = [] }: Partial<InspectSummary>) {
  const imagePages = [...new Set([...imageDamagePages, ...missingImagePages])].sort((a, b) => a - b);
  return { imagePages, imageDamagePages };
}

/**
 * Three shapes come out: null when no paper was ordered, five fields when the file agrees with the
 * order, and the file's own measures as well when a mismatch was found.
 */
function orderPaper(paper: OrderPaper | undefined, mismatch: IntakeFinding<'order_paper_mismatch'> | undefined) {
  if (!paper) return null;
  const { name, w, h, sides, status } = paper;
  if (!mismatch) return { name, w, h, sides, status };
  const { level, file_w, file_h, file_size, scale_pct, ratio_differs, partial, pages } = mismatch;
  return {
    name,
    w,
    h,
    sides,
    status,
    level,
    fileW: file_w,
    fileH: file_h,
    fileSize: file_size,
    scalePct: scale_pct,
    ratioDiffers: ratio_differs,
    partial,
    pages: pages.slice(0, MOST_LISTED_PAGES),
  };
}

/** Null when every picture was looked at. */
function imagesPartial(images: ImageCheck | undefined) {
  // The negated comparison also catches a `total` that is undefined or NaN, which `total <= 0`
  // would let through.
  if (!images || !(images.total > 0) || images.checked >= images.total) return null;
  // Without `not_reached` the rest is worked out: of 10 pictures with 7 checked and 1 unchecked, 2
  // were not reached. The floor of 0 keeps counts that overlap from giving a negative number.
  const { total, checked, unchecked = 0, not_reached } = images;
  return {
    checked,
    total,
    unsupported: unchecked,
    notReached: not_reached ?? Math.max(0, total - checked - unchecked),
  };
}

export interface StageOutcome<Summary> {
  state: EndedState;
  summary: Partial<Summary>;
}

/** `finalName` is that of the fixed copy, if the stage went into it. */
export function structfixJobSummary(struct: StructureStage, finalName: string | null): StageOutcome<StructureSummary> {
  // A stage that didn't run carries little more than its status, so each field has a fallback
  // here.
  const { annots_failed, hidden_layer_failed, type3_failed, verify, fixes = [], actions = [] } = struct;
  return ended(struct, {
    fixes,
    actions: actions.map(actionSummary),
    annotsFailed: annots_failed?.code ?? null,
    hiddenFailed: hidden_layer_failed?.code ?? null,
    type3Failed: type3_failed ? type3FailedSummary(type3_failed) : null,
    orphansLeft: verify?.orphans_left ?? 0,
    renderPages: verify?.render_pages ?? 0,
    ...inFinal(struct, finalName),
  });
}

/**
 * Two rules decide what is told. `view` to `dos` go when falsy, so a 0 or false is dropped;
 * `ocgs`, `glyphs` and `bytes` go when undefined, so a 0 stays. `pages` is kept even when empty,
 * since an empty array is truthy.
 */
function actionSummary(action: StructureAction) {
  const { fix, kind, count, pages, view, widgets, dropped, hidden, regions, dos, ocgs, glyphs, bytes } = action;
  return {
    fix,
    kind,
    count,
    ...(pages && { pages: pages.slice(0, 200) }),
    ...given({ view, widgets, dropped, hidden, regions, dos }, Boolean),
    ...given({ ocgs, glyphs, bytes }, (value) => value !== undefined),
  };
}

function given(fields: Readonly<Record<string, unknown>>, counts: (value: unknown) => boolean) {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => counts(value)));
}

/**
 * Leaves out an absent reason, an empty place list and a zero count, and tells at most six places.
 */
function type3FailedSummary({ code, why, where = [], bad = 0 }: NonNullable<StructureStage['type3_failed']>) {
  return { code, ...(why && { why }), ...(where.length > 0 && { where: where.slice(0, 6) }), ...(bad > 0 && { bad }) };
}

export function fontfixJobSummary(fontfix: FontStage, finalName: string | null): StageOutcome<FontSummary> {
  const { counts, substituted = false } = fontfix;
  // `unfixed` is repeated outside `counts` so that it is 0, not missing, when the stage gave no
  // counts.
  const summary = { counts: counts ?? null, unfixed: counts?.unfixed ?? 0, substituted };
  const outcome = ended(fontfix, { ...summary, ...inFinal(fontfix, finalName) });
  // A font that stays as it was keeps the others from nothing.
  return fontfix.status === 'partial' ? { ...outcome, state: 'done' } : outcome;
}

/**
 * A missing `spot_on` counts as true. A stage that was run for another purpose has to say false
 * itself.
 */
export function spotJobSummary(spot: ColourStage, finalName: string | null): StageOutcome<ColourSummary> {
  const { converted = [], excluded = [], skipped = [], spot_on = true, type3_rgb } = spot;
  return ended(spot, {
    converted,
    excluded,
    skipped,
    spotOn: spot_on,
    type3Rgb: type3_rgb ? type3RgbSummary(type3_rgb) : null,
    ...inFinal(spot, finalName),
  });
}

/**
 * The result may hold nothing but a status, as for a stage that was not run. Typing the rest as
 * partial lets each field take its default.
 */
function type3RgbSummary({ status, ...fix }: NonNullable<ColourStage['type3_rgb']>): Type3RgbSummary {
  const known: Partial<Type3RgbFix> = fix;
  const { found = 0, fixed = 0, unfixed = 0, method = null, profile = null, code = null, colors = [] } = known;
  return {
    status,
    found,
    fixed,
    unfixed,
    method,
    profile,
    profileIssue: known.profile_issue ?? null,
    code,
    colors: colors.slice(0, 3).map(({ rgb, cmyk, uses }) => ({ rgb, cmyk, uses })),
  };
}

/**
 * Both conditions are needed: the stage made something, and a fixed copy exists to hold it. With
 * 'created' and a null name, `inFinal` is false; with 'none' and a name, the name is withheld too.
 */
function inFinal({ status }: StageResult, finalName: string | null) {
  const isMade = status === 'created' || status === 'partial';
  return { inFinal: isMade && finalName !== null, finalName: isMade ? finalName : null };
}

/**
 * A status without an entry becomes 'failed' in `ended`. That includes 'partial', which
 * `fontfixJobSummary` turns into 'done' afterwards.
 */
const STATES: Partial<Record<StageResult['status'], EndedState>> = {
  created: 'done',
  none: 'done',
  exists: 'skipped',
  skipped_damaged: 'skipped',
};

/**
 * Used when the stage gave no code of its own; 'failed' has no entry and so ends with a null code.
 */
const CODES: Partial<Record<StageResult['status'], string>> = {
  unsupported: 'unsupported',
  skipped_damaged: 'damaged',
  exists: 'exists',
};

/**
 * `summary` is spread after `status` and `code` but before `reason`, so a field of the first two
 * names in it would win, while `reason` can't be replaced.
 */
function ended<Summary extends object>({ status, code, reason }: StageResult, summary: Summary) {
  return {
    state: STATES[status] ?? 'failed',
    summary: { status, code: code ?? CODES[status] ?? null, ...summary, reason: reason ?? null },
  };
}
