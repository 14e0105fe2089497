/*
 * Leads one document through the inspection, phase by phase, in an order that matters: it must be
 * open and have pages before anything else is read. Reading the contents yields the `use`, on
 * which most later checks depend; if that phase fails, those are left out, while page references,
 * Illustrator data and the deep check still run. Each phase hands its findings to `phases.run` and
 * gets back only the value that later phases need. The checks that may take longest, of the
 * structure and the pictures, come last.
 */
import * as mupdf from '../pdf/mupdf.ts';
import { PrintedAnnotations } from './annotations.ts';
import { ContentReader } from './ContentReader.ts';
import { checkHiddenLayers, checkHiddenText, checkPages } from './checkPages.ts';
import { checkSpots } from './colors.ts';
import type { DocumentUse } from './DocumentUse.ts';
import { checkStructure } from './deepCheck.ts';
import { openFailed } from './findings.ts';
import { checkAppleFonts, checkFonts, checkType3, checkType3Colors } from './fonts.ts';
import { checkFontTypes } from './fontTypes.ts';
import { checkIllustrator } from './illustrator.ts';
import { Layers } from './Layers.ts';
import { openDocument } from './openDocument.ts';
import { checkPageReferences } from './pageReferences.ts';
import { checkSizes, countSizes, groupPages, measurePage } from './pageSizes.ts';
import { type FoundPage, findPages } from './pageTree.ts';
import type { PhaseResult, Phases } from './phases.ts';
import { PictureCheck } from './pictures.ts';
import { readUse } from './readUse.ts';
import { checkSpotRisk } from './spotRisk.ts';
import { steadyTime } from './steadyTime.ts';
import { mendStreamLengths } from './streamLengths.ts';

export interface ReadingTimes {
  /** When all has to be done, as `steadyTime` tells it. */
  until: number;
  /**
   * The most that the deep check may take, in milliseconds, even when more time is left.
   */
  deepCheckMs: number;
}

/** Inspects a document with the first reader. */
export async function readDocument(file: number, times: ReadingTimes, phases: Phases): Promise<void> {
  let warnings = 0;
  const countWarning = () => {
    warnings++;
  };
  // Set before the file is opened, so that warnings from opening it are counted too.
  mupdf.setLog({ error: countWarning, warning: countWarning });
  // Nothing comes back when the phase failed or was skipped; without a document there is nothing
  // more to do.
  const pdf = await phases.run('open', () => openDocument(file));
  if (!pdf) return;
  const pages = await phases.run('pages', () => countPages(pdf));
  // An empty list ends the inspection as well; `countPages` has then already reported it.
  if (!pages?.length) return;
  await phases.run('page_sizes', () => measurePages(pages));

  const annotations = new PrintedAnnotations();
  const reader = new ContentReader(new Layers(pdf));
  // Kept outside the phase, so that the deep check learns of the mended streams even if the
  // reading after it fails.
  const mended: number[] = [];
  const use = await phases.run('content_streams', (onProgress) => {
    // Has to come before the reading, which would otherwise miss the content beyond a length that
    // is too short.
    mended.push(...mendStreamLengths(pdf, file));
    const value = readUse(pages, reader, annotations, {
      until: times.until,
      onPage: (number) => onProgress(number, pages.length),
    });
    // `value` goes to the later phases, the rest is the result of this one.
    return { value, ...checkPages(pages, value) };
  });
  phases.reached('pages');

  if (use) await checkUse(use, reader, annotations, pages, phases);
  // Asked before the deep check, so that nothing that happens there can change the answer.
  const isRepaired = pdf.wasRepaired();
  const orphanReferences = await phases.run('page_refs', () => {
    const findings = checkPageReferences(pdf, pages);
    // The number serves as the value so that "none found" (0) can be told from "phase failed"
    // (undefined).
    return { findings, value: findings.length };
  });
  // Leaves out the pages that could not be loaded.
  const present = pages.flatMap(({ object }) => object ?? []);
  await phases.run('ai_native', () => ({ findings: checkIllustrator(pdf, present, use?.withShortText ?? []) }));
  phases.reached('before_deep');

  // With 3 seconds left and 5 allowed, the deep check gets 3.
  const deepCheckEnd = Math.min(times.until, steadyTime() + times.deepCheckMs);
  // If the phase failed, this is true: references to deleted pages cannot be ruled out then.
  const hasOrphanReferences = orphanReferences !== 0;
  // The object numbers of the font programs in use; fonts without one share the entry 0.
  const fontPrograms = new Set([...(use?.fonts.keys() ?? [])].map(({ program }) => program?.asIndirect() ?? 0));
  // The warnings are passed as a function because their number can still grow during the deep
  // check.
  const soFar = { pages, fontPrograms, mended, isRepaired, hasOrphanReferences, countWarnings: () => warnings };
  await phases.run('deep_check', () => checkStructure(pdf, deepCheckEnd, soFar));
  // Without the `use` it is unknown which pictures are drawn.
  if (!use) return;
  await phases.run('images', async (onProgress) => {
    const check = new PictureCheck(pages, use);
    await check.run(times.until, (done) => onProgress(done, check.total));
    // The progress is a fact even when time ran out, and tells how many pictures were not reached.
    return { findings: check.findings(), facts: { structure: { images: check.progress } } };
  });
}

/**
 * No pages at all counts as a failure to open; the empty value makes `readDocument` stop.
 */
function countPages(pdf: mupdf.PDFDocument): PhaseResult & { value: FoundPage[] } {
  const value = findPages(pdf);
  return value.length ? { value, facts: { pages: value.length } } : { value, findings: [openFailed('페이지가 없음')] };
}

function measurePages(pages: readonly FoundPage[]): PhaseResult {
  // Pages that could not be loaded have no size and are left out; the count of sizes is derived
  // from these groups.
  const page_boxes = groupPages(pages.flatMap(({ object, number }) => (object ? measurePage(object, number) : [])));
  const page_sizes = countSizes(page_boxes);
  return { findings: checkSizes(page_sizes), facts: { page_boxes, page_sizes } };
}

/** The phases that only look at what the pages use. */
async function checkUse(
  use: DocumentUse,
  { fonts }: ContentReader,
  annotations: PrintedAnnotations,
  pages: readonly FoundPage[],
  phases: Phases,
): Promise<void> {
  // Each check is a phase of its own, so that one that fails costs only its own findings.
  await phases.run('fonts', () => {
    const described = fonts.map(({ isEmbedded, isIdentity, hasToUnicode }) => ({
      embedded: isEmbedded,
      identity: isIdentity,
      to_unicode: hasToUnicode,
    }));
    return { findings: checkFonts(fonts, use), facts: { fonts: described } };
  });
  await phases.run('font_types', () => ({ findings: checkFontTypes(fonts, use) }));
  await phases.run('type3_shared', () => ({ findings: checkType3(use) }));
  await phases.run('type3_rgb', () => ({ findings: checkType3Colors(use) }));
  await phases.run('hidden_text', () => checkHiddenText(use, pages.length));
  await phases.run('spots', () => {
    // Page numbers begin at 1, places in the list at 0. Only pages with both spot colours and
    // effects are read again for the risk.
    const atRisk = use.withSpotsAndEffects.flatMap((number) => pages[number - 1]?.object ?? []);
    return { findings: [...checkSpotRisk(atRisk), ...checkSpots(use.spots)] };
  });
  await phases.run('hidden_layers', () => checkHiddenLayers(use));
  await phases.run('printer_marks', () => {
    const marked = use.withPrinterMarks;
    return { findings: marked.length ? [{ code: 'printer_marks_layer', level: 'info', pages: marked }] : [] };
  });
  await phases.run('print_annots', () => ({ findings: annotations.findings() }));
  await phases.run('diagnostics', () => ({ findings: checkAppleFonts(use) }));
}
