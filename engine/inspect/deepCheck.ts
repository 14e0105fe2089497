import type { Finding } from '../../app/shared/intake/inspectCommand.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { allObjects } from '../pdf/objects.ts';
import { orphanTest } from './pageReferences.ts';
import type { FoundPage } from './pageTree.ts';
import type { PhaseResult } from './phases.ts';
import { describeRepairs } from './repairs.ts';
import { steadyTime } from './steadyTime.ts';
import { unpack } from './unpack.ts';

interface StructureSoFar {
  pages: readonly FoundPage[];
  /** The programs of fonts that pages write with. */
  fontPrograms: ReadonlySet<number>;
  /** Objects whose stated length was wrong. */
  mended: readonly number[];
  /** The pages could only be read after the places of all objects had been guessed. */
  isRepaired: boolean;
  hasOrphanReferences: boolean;
  countWarnings(): number;
}

/** Reads every object of a document, until the given time, and tells what had to be mended in it. */
export function checkStructure(pdf: mupdf.PDFDocument, until: number, soFar: StructureSoFar): PhaseResult {
  const { pages, mended, isRepaired, hasOrphanReferences } = soFar;
  const { problems, orphans, isDone } = readAllObjects(pdf, until, orphanTest(pages), soFar.fontPrograms);
  const warnings = soFar.countWarnings();
  const findings: Finding[] = [];
  if (isRepaired || problems) {
    findings.push({ code: 'structure_repaired', level: 'caution', warnings, deep_problems: problems });
  }
  if (orphans && !hasOrphanReferences) findings.push({ code: 'orphan_pages', level: 'info', orphans });
  // Only objects that no page needs were not in their places: some programs leave wrong ones for those.
  const kinds = describeRepairs(mended, pages, !isRepaired && pdf.wasRepaired());
  const repairs = kinds.reduce((sum, { count }) => sum + count, 0);
  if (repairs) findings.push({ code: 'benign_repairs', level: 'info', count: repairs, kinds });
  const deep_check = isDone ? 'done' : 'timeout';
  return { findings, facts: { structure: { deep_check, open_warnings: warnings, benign_repairs: repairs } } };
}

function readAllObjects(
  pdf: mupdf.PDFDocument,
  until: number,
  isOrphan: (object: mupdf.PDFObject) => boolean,
  fontPrograms: ReadonlySet<number>,
) {
  let problems = 0;
  let orphans = 0;
  for (const [number, object] of allObjects(pdf)) {
    if (number % 16 === 0 && steadyTime() > until) return { problems, orphans, isDone: false };
    if (object.isStream()) {
      if ((fontPrograms.has(number) || isPrintedWith(object)) && !isReadable(object)) problems++;
    } else if (isOrphan(object)) {
      orphans++;
    }
  }
  return { problems, orphans, isDone: true };
}

/** What only streams have that pages are printed with: colour profiles, tables of characters, functions. */
const PRINTED_WITH = ['N', 'FunctionType', 'CMapName'];

/** What pages draw themselves is checked with the pages. */
function isPrintedWith(stream: mupdf.PDFObject): boolean {
  if (stream.get('Type').asName() === 'ObjStm') return false;
  return PRINTED_WITH.some((key) => !stream.get(key).isNull());
}

function isReadable(stream: mupdf.PDFObject): boolean {
  try {
    return unpack(stream).damage === undefined;
  } catch {
    return false;
  }
}
