import {
  STRUCTURE_FIXES,
  type StructureAction,
  type StructureFix,
  type StructureFixes,
} from '../../app/shared/intake/fixCommands.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { comparePages, samplePages } from '../rewrite/comparePages.ts';
import { FixFailure } from '../rewrite/FixFailure.ts';
import type { Revisions } from '../rewrite/Revisions.ts';
import { stripIllustratorData } from './illustratorStrip.ts';
import { countPageObjects, dropOrphanPageReferences } from './orphanPages.ts';
import { removePermissions } from './permissions.ts';

type Mended = Omit<StructureFixes, 'fixes'> & { status: 'created' | 'none' };

/** These leave every page exactly as it is. */
const QUIET_FIXES: Partial<Record<StructureFix, [phase: string, mend: (pdf: mupdf.PDFDocument) => StructureAction[]]>> =
  {
    permissions: ['permissions', removePermissions],
    illustrator_strip: ['illustrator', stripIllustratorData],
    orphan_page_refs: ['fix', dropOrphanPageReferences],
  };

export function mendStructure(revisions: Revisions, fixes: readonly StructureFix[]): Mended {
  revisions.progress('open');
  const before = revisions.read(countPages);
  let render_pages = 0;
  const actions = revisions.revise(
    (pdf) => {
      const done = STRUCTURE_FIXES.filter((fix) => fixes.includes(fix)).flatMap((fix) => {
        const [phase, mend] = QUIET_FIXES[fix] ?? [];
        if (phase) revisions.progress(phase);
        return mend?.(pdf) ?? [];
      });
      if (done.length) revisions.progress('save');
      return done.length ? done : undefined;
    },
    (files) => {
      const pages = samplePages(before.pages);
      comparePages(files, pages, ({ most }) => {
        revisions.progress('render_check', ++render_pages, pages.length);
        if (most > 0) throw new FixFailure('render_mismatch', '보정 전후 그림이 다름');
      });
    },
  );
  if (!actions) return { status: 'none', actions: [] };
  const after = revisions.read(countPages);
  const dropped = before.orphans - after.orphans;
  if (fixes.includes('orphan_page_refs') && dropped > 0) {
    actions.push({ fix: 'orphan_page_refs', kind: 'orphans_dropped', count: dropped });
  }
  return {
    status: 'created',
    actions,
    verify: {
      pages: after.pages,
      page_objects: after.pages + after.orphans,
      orphans_before: before.orphans,
      orphans_left: after.orphans,
      render_pages,
    },
  };
}

function countPages(pdf: mupdf.PDFDocument): { pages: number; orphans: number } {
  const pages = pdf.countPages();
  return { pages, orphans: Math.max(0, countPageObjects(pdf) - pages) };
}
