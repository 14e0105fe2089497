import type { OutlinedCopy, OutlineRequest } from '../../app/shared/intake/copyCommands.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { comparePages, samplePages } from '../rewrite/comparePages.ts';
import { FixFailure } from '../rewrite/FixFailure.ts';
import type { Revised, Revisions } from '../rewrite/Revisions.ts';
import { putNew, settle } from './bothVersions.ts';
import { ContentOutliner } from './ContentOutliner.ts';
import { withSpool } from './ContentSpool.ts';
import { chooseThreads, findDifferent } from './findDifferent.ts';
import { KeptText } from './KeptText.ts';

type Outlined = Omit<OutlinedCopy, 'status' | 'elapsed_ms' | 'max_pages'> & {
  status: 'created' | 'partial' | 'none';
};

/**
 * Each page gets paths in place of its text, and keeps the text beside them for the time being. Both are drawn, and pages
 * that would print differently return to what they had.
 */
export function outlineText(
  revisions: Revisions,
  { output, gate_workers }: OutlineRequest,
  mostPages: number,
): Outlined {
  revisions.progress('scan');
  const pages = revisions.read((pdf) => pdf.countPages());
  if (pages > mostPages) return { status: 'none', code: 'too_many_pages', pages };

  const kept = new Map<number, string>();
  const outlined = new Set<number>();
  let gate: Partial<Outlined> = {};
  withSpool(`${output}.contents.tmp`, (spool) => {
    revisions.revise(
      (pdf, later) => {
        const outliner = new ContentOutliner(pdf, later, spool);
        for (let page = 1; page <= pages; page++) {
          revisions.progress('outline', page, pages);
          const reason = outlinePage(outliner, pdf.findPage(page - 1), () => outlined.add(page));
          if (reason) kept.set(page, reason);
        }
        outliner.finish();
        revisions.progress('save');
        return outlined.size ? true : undefined;
      },
      (files) => {
        const { different, ...measured } = compare(revisions, files, [...outlined], gate_workers);
        gate = measured;
        for (const page of different) {
          outlined.delete(page);
          kept.set(page, 'gate');
        }
      },
    );
  });
  const found = { pages, text_pages: outlined.size + kept.size, outlined: outlined.size, ...describe(kept), ...gate };
  if (!found.text_pages) return { status: 'none', code: 'no_text', ...found };
  if (!outlined.size) return { status: 'none', ...found };

  revisions.revise(
    (pdf) => {
      for (let page = 1; page <= pages; page++) settle(pdf.findPage(page - 1), outlined.has(page));
      revisions.progress('save');
      return true;
    },
    (files) => verify(revisions, files, [...outlined]),
  );
  return { status: kept.size ? 'partial' : 'created', ...found };
}

/** Answers why the page keeps its text. */
function outlinePage(outliner: ContentOutliner, page: mupdf.PDFObject, onChange: () => void): string | undefined {
  try {
    const changes = outliner.outlinePage(page);
    if (changes.length) onChange();
    for (const change of changes) putNew(change);
    return undefined;
  } catch (error) {
    if (error instanceof KeptText) return error.reason;
    // So does the library say what it cannot read. Anything else is a crash, or the disk is full.
    if (error instanceof Error && error.name === 'Error' && !('syscall' in error)) return 'unreadable';
    throw error;
  }
}

/** Pages that differ at first are drawn once more, finer. */
function compare(revisions: Revisions, files: Revised, pages: number[], asked: OutlineRequest['gate_workers']) {
  const gate_workers = chooseThreads(asked, pages.length);
  const look = (phase: string, among: number[], isClose: boolean) =>
    findDifferent(files, among, { isClose, threads: Math.min(gate_workers.n, among.length) }, (done) =>
      revisions.progress(phase, done, among.length),
    );
  const doubtful = look('gate', pages, false);
  const different = look('gate_hires', doubtful, true);
  const hires = { gate_hires_checked: doubtful.length, gate_hires_passed: doubtful.length - different.length };
  return { different, gate_workers, ...hires };
}

function verify(revisions: Revisions, files: Revised, outlined: number[]): void {
  const sample = samplePages(outlined.length).map((at) => outlined[at - 1]!);
  let done = 0;
  comparePages(files, sample, ({ most }) => {
    revisions.progress('verify', ++done, sample.length);
    if (most > 0) throw new FixFailure('verify_failed', '저장한 사본이 다름');
  });
}

function describe(reasons: ReadonlyMap<number, string>) {
  const kept: Record<string, number> = {};
  for (const reason of reasons.values()) kept[reason] = (kept[reason] ?? 0) + 1;
  const kept_pages = [...reasons].map(([page, reason]) => ({ page, reason })).sort((a, b) => a.page - b.page);
  return { text_left_pages: reasons.size, kept, kept_pages, kept_pages_total: reasons.size };
}
