import { leavesDisorder } from '../leavesDisorder.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { openInPieces } from '../pdf/openPdf.ts';
import { openFailed } from './findings.ts';
import type { PhaseResult } from './phases.ts';

/** Without a document when nobody could print it: then a finding says why. */
export function openDocument(file: number): PhaseResult & { value?: mupdf.PDFDocument } {
  try {
    const { document } = openInPieces(file);
    if (!(document instanceof mupdf.PDFDocument)) return { findings: [openFailed('PDF 문서가 아님')] };
    if (document.needsPassword()) return { findings: [{ code: 'encrypted', level: 'danger', kind: 'open' }] };
    const isRestricted = document.getTrailer().get('Encrypt').isDictionary();
    return {
      value: document,
      findings: isRestricted ? [{ code: 'encrypted', level: 'caution', kind: 'permissions' }] : [],
    };
  } catch (error) {
    if (leavesDisorder(error)) throw error;
    const { message } = error as Error;
    // Of a protection that only its maker's readers can open.
    if (/encryption/.test(message)) return { findings: [{ code: 'encrypted', level: 'danger', kind: 'open' }] };
    return { findings: [openFailed(message)] };
  }
}
