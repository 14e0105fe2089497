import type * as mupdf from '../pdf/mupdf.ts';
import type { PhaseResult } from './phases.ts';
import { unpack } from './unpack.ts';

/** What only streams have that pages are printed with: fonts, colour profiles, tables of characters, functions. */
const PRINTED_WITH = ['Length1', 'N', 'FunctionType', 'CMapName'];
const FONT_KINDS = /^(Type1C|CIDFontType0C|OpenType)$/;

/** Only after all else: the first reader may find out late that the places of objects are wrong, and then guesses them. */
export function checkStructure(pdf: mupdf.PDFDocument, until: number, countWarnings: () => number): PhaseResult {
  const { problems, isDone } = checkAllObjects(pdf, until);
  const warnings = countWarnings();
  const isRepaired = pdf.wasRepaired() || problems > 0;
  return {
    findings: isRepaired ? [{ code: 'structure_repaired', level: 'caution', warnings, deep_problems: problems }] : [],
    facts: { structure: { deep_check: isDone ? 'done' : 'timeout', open_warnings: warnings } },
  };
}

/** Reads every object of a document, until the given time. What pages draw themselves is checked with the pages. */
function checkAllObjects(pdf: mupdf.PDFDocument, until: number): { problems: number; isDone: boolean } {
  const objects = pdf.countObjects();
  let problems = 0;
  for (let number = 1; number < objects; number++) {
    if (number % 16 === 0 && Date.now() > until) return { problems, isDone: false };
    const object = pdf.newIndirect(number);
    if (object.isStream() && isPrintedWith(object) && !isReadable(object)) problems++;
    object.destroy();
  }
  return { problems, isDone: true };
}

function isPrintedWith(stream: mupdf.PDFObject): boolean {
  if (stream.get('Type').asName() === 'ObjStm') return false;
  return PRINTED_WITH.some((key) => !stream.get(key).isNull()) || FONT_KINDS.test(stream.get('Subtype').asName());
}

function isReadable(stream: mupdf.PDFObject): boolean {
  try {
    return unpack(stream).damage === undefined;
  } catch {
    return false;
  }
}
