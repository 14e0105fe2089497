import type { Finding } from '../../app/shared/intake/inspectCommand.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { PrintedAnnotations } from './annotations.ts';
import { ContentReader } from './ContentReader.ts';
import { checkHiddenLayers, checkHiddenText, checkPages } from './checkPages.ts';
import { checkSpots } from './colors.ts';
import { DocumentUse } from './DocumentUse.ts';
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
import { checkSpotRisk } from './spotRisk.ts';
import { describeRepairs, mendStreamLengths } from './streamLengths.ts';

export interface ReadingTimes {
  /** When all has to be done, in milliseconds since 1970. */
  until: number;
  deepCheckMs: number;
}

/** Inspects a document with the first reader. */
export async function readDocument(file: number, times: ReadingTimes, phases: Phases): Promise<void> {
  let warnings = 0;
  mupdf.setLog({ error: () => void warnings++, warning: () => void warnings++ });
  const pdf = await phases.run('open', () => openDocument(file));
  if (!pdf) return;
  const pages = await phases.run('pages', () => countPages(pdf));
  if (!pages?.length) return;
  await phases.run('page_sizes', () => measurePages(pages));
  const annotations = new PrintedAnnotations();
  const reader = new ContentReader(new Layers(pdf));
  const use = await phases.run('content_streams', (onProgress) => {
    const mended = mendStreamLengths(pdf, file);
    const value = new DocumentUse();
    for (const { number, object } of pages) {
      if (!object) continue;
      if (number % 20 === 0) onProgress(number, pages.length);
      const usage = reader.readPage(object);
      annotations.read(object, number, reader, usage);
      value.addPage(number, usage);
    }
    const { findings = [], isIncomplete } = checkPages(pages, value);
    const repairs = describeRepairs(mended, pages);
    return {
      value,
      isIncomplete,
      findings: [...findings, ...repairs],
      facts: { structure: { benign_repairs: mended.length } },
    };
  });
  phases.reached('pages');
  if (use) await checkUse(use, reader, annotations, pages, phases);
  await phases.run('page_refs', () => ({ findings: checkPageReferences(pdf, pages) }));
  const present = pages.flatMap(({ object }) => object ?? []);
  await phases.run('ai_native', () => ({ findings: checkIllustrator(pdf, present, use?.lengths ?? []) }));
  phases.reached('before_deep');
  await phases.run('deep_check', () =>
    checkStructure(pdf, Math.min(times.until, Date.now() + times.deepCheckMs), () => warnings),
  );
  if (use)
    await phases.run('images', (onProgress) => checkPictures(new PictureCheck(pages, use), times.until, onProgress));
}

function countPages(pdf: mupdf.PDFDocument): PhaseResult & { value: FoundPage[] } {
  const value = findPages(pdf);
  return { value, facts: { pages: value.length }, findings: value.length ? [] : [openFailed('페이지가 없음')] };
}

function measurePages(pages: readonly FoundPage[]): PhaseResult {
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
  await phases.run('fonts', () => ({
    findings: checkFonts(fonts, use),
    facts: {
      fonts: fonts.map(({ isEmbedded, isIdentity, hasToUnicode }) => ({
        embedded: isEmbedded,
        identity: isIdentity,
        to_unicode: hasToUnicode,
      })),
    },
  }));
  await phases.run('font_types', () => ({ findings: checkFontTypes(fonts, use) }));
  await phases.run('type3_shared', () => ({ findings: checkType3(use) }));
  await phases.run('type3_rgb', () => ({ findings: checkType3Colors(use) }));
  await phases.run('hidden_text', () => checkHiddenText(use, pages.length));
  await phases.run('spots', () => {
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

async function checkPictures(
  check: PictureCheck,
  until: number,
  onProgress: (done: number, total: number) => void,
): Promise<PhaseResult> {
  await check.run(until, (done) => onProgress(done, check.total));
  const findings: Finding[] = check.findings();
  return { findings, facts: { structure: { images: check.progress } } };
}
