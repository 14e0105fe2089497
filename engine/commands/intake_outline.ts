/*
 * Turns text into paths, or tells a probe whether that is possible here. Both need the second
 * reader, which is loaded first; then `outlineText` works on the revisions that `fixPdf` hands it,
 * and the outcome is reshaped for the caller.
 */
import { readVersions } from '../inspect/InspectionReport.ts';
import { fixPdf } from '../rewrite/fixPdf.ts';
import type { Command } from '../runCommand.ts';

const MOST_PAGES = 1000;
const LEAST_TIME = 1200;

export const run: Command<'intake_outline'> = async (payload, send) => {
  // A failed import is logged and yields `undefined`, so a probe can still answer with `pdfium_ok:
  // false`.
  const secondReader = await import('../pdf/pdfium.ts').catch((error) => void console.error(error));
  const missing = secondReader?.missingToDraw() ?? [];
  const isReady = secondReader !== undefined && !missing.length;
  if ('probe' in payload) {
    const { pdfium } = readVersions();
    const reader = { ...(pdfium && { pdfium }), pdfium_ok: isReady, pdfium_missing: missing };
    return { status: 'probe', max_pages: MOST_PAGES, deadline_s: LEAST_TIME, ...reader };
  }
  const max_pages = payload.max_pages ?? MOST_PAGES;
  if (!isReady) return { status: 'failed', code: 'outline_unavailable_pdfium_api', elapsed_ms: 0, max_pages };
  const { outlineText } = await import('../outlines/outlineText.ts');
  const { size_before, size_after, reason, ...outcome } = fixPdf(payload, send, (revisions) =>
    outlineText(revisions, payload, max_pages),
  );
  // `none` with a code, such as `no_text`, becomes `skipped`; without one it stays `none`.
  return {
    ...outcome,
    status: outcome.status === 'none' && outcome.code ? 'skipped' : outcome.status,
    sizes: { in: size_before, ...(size_after && { out: size_after }) },
    peak_mb: Math.round(process.resourceUsage().maxRSS / 1024),
    max_pages,
  };
};
