import type { Found, Lines } from './Found.ts';
import { fontDiagnostics, missingFonts, unusedFonts, wrongFontTypes } from './fonts.ts';
import { damagedImages, repairedStructure, uncheckedImages } from './images.ts';
import { hiddenLayers, mergedPrinterMarks, printedAnnotations, printerMarksLeft } from './layers.ts';
import { mixedPageSizes, otherPaper, sameFile } from './order.ts';
import {
  deletedPageReferences,
  deletedPages,
  harmlessRepairs,
  hiddenText,
  illustratorData,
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
} from './unreadable.ts';

/** In the order in which the report has them: what keeps a file from being printed comes first. */
const TELLERS: readonly ((found: Found) => Lines)[] = [
  legacyIllustrator,
  illustratorWithoutPdf,
  notPdf,
  openFailed,
  encrypted,
  sharedType3Fonts,
  rgbLetters,
  hiddenLayers,
  mergedPrinterMarks,
  printedAnnotations,
  type3Fonts,
  damagedPages,
  pageCountMismatch,
  damagedImages,
  repairedStructure,
  cutContent,
  missingFonts,
  unusedFonts,
  wrongFontTypes,
  deletedPageReferences,
  mixedPageSizes,
  otherPaper,
  sameFile,
  hiddenText,
  riskySpotColours,
  spotColours,
  unfinishedInspection,
  uncheckedImages,
  harmlessRepairs,
  illustratorData,
  deletedPages,
  printerMarksLeft,
  sharedType3InForms,
  fontDiagnostics,
];

export function tellFindings(found: Found): { items: string[]; detail: string[] } {
  const told = TELLERS.map((tell) => tell(found));
  return {
    items: told.flatMap(({ items = [] }) => items).filter(isLine),
    detail: told.flatMap(({ detail = [] }) => detail).filter(isLine),
  };
}

function isLine(line: unknown): line is string {
  return typeof line === 'string' && line !== '';
}
