/*
 * Holds what the checks share to build their results: lists of pages in one form, the verdict over
 * all findings, and the finding for a document that cannot be opened.
 */
import type { Finding, Inspection, PageList } from '../../app/shared/intake/inspectCommand.ts';

const MOST_PAGES = 1000;

/** Pages as a finding lists them: in order, each once, and not too many. */
export function pageList(pages: Iterable<number>): PageList {
  const sorted = [...new Set(pages)].sort((a, b) => a - b);
  if (sorted.length <= MOST_PAGES) return { pages: sorted };
  return { pages: sorted.slice(0, MOST_PAGES), pages_truncated: true };
}

/**
 * The worst level wins. Findings of level info alone still give ok, as does an empty list.
 */
export function verdictOf(findings: readonly Finding[]): Inspection['verdict'] {
  const isThere = (level: string) => findings.some((finding) => finding.level === level);
  return isThere('danger') ? 'danger' : isThere('caution') ? 'caution' : 'ok';
}

export const openFailed = (error: string, engine: 'mupdf' | 'pdfium' = 'mupdf'): Finding => ({
  code: 'open_failed',
  level: 'danger',
  engine,
  error,
});
