/*
 * Maps each code of a finding to what the folder's report and the screen are told of it. One table
 * serves both: tellFindings walks it and gathers lines for the report, and summariseFindings walks
 * it in the same order and merges small objects into one summary. Both look findings up by code,
 * so the lines follow the table and not the order of the findings. The table's type asks for an
 * entry for each code, so a new code does not compile until both sides are decided; null stands
 * for nothing on the screen.
 */
import {
  findingByCode,
  type GoodInspection,
  type IntakeCode,
  type IntakeFinding,
} from '../../../../shared/intake/inspection.ts';
import type { InspectSummary } from '../../../../shared/intake/jobSummaries.ts';
import type { Fixes, Line, Lines } from './Fixes.ts';
import { appleFonts, missingFonts, unusedFonts, wrongFontTypes } from './fonts.ts';
import {
  damagedImages,
  missingImages,
  repairedStructure,
  slightlyDamagedImages,
  uncheckedImages,
  unusedDamagedImages,
} from './images.ts';
import { hiddenLayers, printedAnnotations, printerMarks } from './layers.ts';
import { mixedPageSizes, otherPaper, sameFile } from './order.ts';
import {
  deletedPageReferences,
  deletedPages,
  harmlessRepairs,
  hiddenText,
  illustratorData,
  inspectionTimeout,
  linksToDeletedPages,
  riskySpotColours,
  spotColours,
  unfinishedInspection,
} from './others.ts';
import { rgbLetters, sharedType3Fonts, sharedType3InForms, type3Fonts } from './type3.ts';
import {
  cutContent,
  damagedPages,
  encrypted,
  illustratorWithoutPdf,
  legacyIllustrator,
  notPdf,
  openFailed,
  pageCountMismatch,
  perhapsWithoutPdf,
} from './unreadable.ts';

/** What is told of a finding. */
interface Told<Code extends IntakeCode> {
  /** In the report of the customer's folder. */
  readonly report: (finding: IntakeFinding<Code>, fixes: Fixes) => Lines;
  /** On the screen, which has a text for each field of the summary; null: nothing. */
  readonly screen: ((finding: IntakeFinding<Code>) => Partial<InspectSummary>) | null;
}

/** Of one finding, in what the screen learns of it. */
export const MOST_LISTED_PAGES = 40;

/** In the order in which the report has them: what keeps a file from being printed comes first. */
const FINDINGS: { readonly [Code in IntakeCode]: Told<Code> } = {
  ai_legacy_format: { report: legacyIllustrator, screen: () => ({ aiLegacy: true }) },
  ai_no_pdf_content: { report: illustratorWithoutPdf, screen: () => ({ aiNoPdf: true }) },
  ai_no_pdf_content_suspect: { report: perhapsWithoutPdf, screen: () => ({ aiSuspect: true }) },
  not_pdf: { report: notPdf, screen: ({ zero_filled }) => ({ notPdf: { zeroFilled: zero_filled } }) },
  open_failed: { report: openFailed, screen: () => ({ openFailed: true }) },
  encrypted: { report: encrypted, screen: ({ kind }) => ({ encrypted: kind }) },
  type3_shared: { report: sharedType3Fonts, screen: ({ fonts }) => ({ type3Shared: fonts }) },
  type3_rgb_text: { report: rgbLetters, screen: ({ count }) => ({ type3Rgb: count }) },
  hidden_layer_content: {
    report: hiddenLayers,
    // Only the list of pages is cut, to 40; count is passed on as it is.
    screen: ({ count, complex, pages }) => ({
      hiddenLayers: { count, complex, pages: pages.slice(0, MOST_LISTED_PAGES) },
    }),
  },
  benign_repairs: { report: harmlessRepairs, screen: null },
  illustrator_native: {
    report: illustratorData,
    screen: ({ format_version: format, creator_version: creator, private_bytes: bytes }) => ({
      illustrator: { format, creator, bytes },
    }),
  },
  orphan_pages: { report: deletedPages, screen: null },
  printer_marks_layer: { report: printerMarks, screen: () => ({ printerMarks: true }) },
  print_annots: {
    report: printedAnnotations,
    screen: ({ count, widgets }) => ({ printAnnots: count, printWidgets: widgets }),
  },
  type3_fonts: { report: type3Fonts, screen: ({ dicts, count }) => ({ type3Fonts: dicts || count || 1 }) },
  page_load_failed: { report: damagedPages, screen: ({ pages }) => ({ damagedPages: pages.length }) },
  page_count_mismatch: { report: pageCountMismatch, screen: () => ({ pageCountMismatch: true }) },
  image_missing: {
    report: missingImages,
    // The four picture findings set the same flag, so it does not matter which of them is merged
    // last.
    screen: ({ pages }) => ({ imageGraded: true, missingImagePages: pages }),
  },
  image_damage: {
    report: damagedImages,
    screen: ({ pages, max_missing_pct: imageDamagePct }) => ({
      imageGraded: true,
      imageDamagePages: pages,
      ...(imageDamagePct !== undefined && { imageDamagePct }),
    }),
  },
  image_damage_minor: { report: slightlyDamagedImages, screen: () => ({ imageGraded: true }) },
  image_damage_unused: { report: unusedDamagedImages, screen: () => ({ imageGraded: true }) },
  structure_repaired: { report: repairedStructure, screen: () => ({ repaired: true }) },
  content_tail_cut: { report: cutContent, screen: ({ pages }) => ({ contentTail: pages.length }) },
  fonts_not_embedded: { report: missingFonts, screen: ({ fonts }) => ({ fonts: fonts.length }) },
  unused_font_refs: { report: unusedFonts, screen: null },
  font_type_mismatch: {
    report: wrongFontTypes,
    // Two different numbers: the fonts concerned, and the letters affected in them. Three fonts
    // with 0, 2 and 5 letters give 3 and 7.
    screen: ({ fonts }) => ({
      typeMismatch: fonts.length,
      typeErrors: fonts.reduce((sum, { affected }) => sum + affected, 0),
    }),
  },
  orphan_page_ref: { report: deletedPageReferences, screen: ({ ref_count }) => ({ orphanRefs: ref_count }) },
  orphan_page_ref_minor: { report: linksToDeletedPages, screen: ({ ref_count }) => ({ orphanRefsMinor: ref_count }) },
  mixed_page_sizes: {
    report: mixedPageSizes,
    screen: ({ kinds, level }) => ({ sizes: kinds, ...(level === 'info' && { sizesLevel: level }) }),
  },
  // The screen has the ordered paper in any case, and with it what differs.
  order_paper_mismatch: { report: otherPaper, screen: null },
  same_file_in_folder: {
    report: sameFile,
    // The fields lose their prefix here; where is set only if the finding has a value for it that
    // is not empty.
    screen: ({ earlier_name: name, earlier_time: time, earlier_date: date, earlier_kind: kind, earlier_where }) => ({
      sameFile: { name, time, date, kind, ...(earlier_where && { where: earlier_where }) },
    }),
  },
  hidden_text: { report: hiddenText, screen: () => ({ hidden: true }) },
  spot_blend_risk: { report: riskySpotColours, screen: () => ({ spotRisk: true }) },
  spot_colors: { report: spotColours, screen: null },
  inspect_timeout: { report: inspectionTimeout, screen: () => ({ timeout: true }) },
  inspect_incomplete: { report: unfinishedInspection, screen: ({ phases }) => ({ incomplete: phases.slice(0, 20) }) },
  type3_shared_form: { report: sharedType3InForms, screen: null },
  apple_truetype_header: { report: appleFonts, screen: null },
  apple_system_fonts: { report: appleFonts, screen: null },
};

/**
 * Object.keys keeps the order in which these keys are written, so moving an entry in the table
 * moves its lines in the report. It also decides which entry would win if two set the same summary
 * field.
 */
const CODES = Object.keys(FINDINGS) as IntakeCode[];

/**
 * Detail has the ordinary lines first, then how far the picture check came, which belongs to no
 * finding, and the diagnosis lines last. For a good result, inspectBlock takes empty items as the
 * sign that it may give the page count or say that nothing is wrong, so nothing blank may get
 * through here.
 */
export function tellFindings(result: GoodInspection, fixes: Fixes): { items: string[]; detail: string[] } {
  const get = findingByCode(result.findings);
  // The type parameter ties the finding to the entry of the same code; with a plain union of codes
  // the compiler could not match the finding to its function. A code without a finding gives no
  // lines.
  const linesOf = <Code extends IntakeCode>(code: Code): Lines => {
    const finding = get(code);
    return finding ? FINDINGS[code].report(finding, fixes) : {};
  };
  const told = CODES.map((code) => linesOf(code));
  return {
    items: told.flatMap(({ items = [] }) => items).filter(isLine),
    detail: [
      ...told.flatMap(({ detail = [] }) => detail),
      uncheckedImages(result.structure?.images),
      ...told.flatMap(({ diagnosis = [] }) => diagnosis),
    ].filter(isLine),
  };
}

/**
 * Report functions write a condition and a text joined by &&, so false, 0, null and undefined can
 * arrive here; an empty text is dropped too.
 */
function isLine(line: Line): line is string {
  return typeof line === 'string' && line !== '';
}

/** What the screen learns of them. */
export function summariseFindings(findings: readonly IntakeFinding[]): Partial<InspectSummary> {
  const get = findingByCode(findings);
  const summaryOf = <Code extends IntakeCode>(code: Code) => {
    const finding = get(code);
    // Undefined for a code without a finding, or for one whose screen is null.
    return finding && FINDINGS[code].screen?.(finding);
  };
  // Object.assign skips undefined sources, so they need no filter, and without findings the result
  // is an empty object. Findings of open_failed and structure_repaired together give openFailed
  // and repaired, both true.
  return Object.assign({}, ...CODES.map((code) => summaryOf(code)));
}
