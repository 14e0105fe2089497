/*
 * Runs the wanted fixes over one PDF and gathers their actions, proof and failures into a single
 * answer. The quiet fixes share one revision and come first; each careful fix then makes a
 * revision of its own through the same `revisions`. An error in the quiet group is not caught here
 * and ends everything, while careful fixes turn theirs into part of the answer. Pages and leftover
 * page objects are counted before and after, to tell what the rewriting dropped.
 */
import type { StructureAction, StructureFix, StructureFixes } from '../../app/shared/intake/fixCommands.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { comparePages, samplePages } from '../rewrite/comparePages.ts';
import { FixFailure } from '../rewrite/FixFailure.ts';
import type { Revisions } from '../rewrite/Revisions.ts';
import { flattenAnnotations } from './annotsFlatten.ts';
import { mergeCropMarks } from './cropmarksMerge.ts';
import { removeHiddenLayers } from './hiddenLayerRemove.ts';
import { stripIllustratorData } from './illustratorStrip.ts';
import type { MendedPart } from './MendedPart.ts';
import { countPageObjects, dropOrphanPageReferences } from './orphanPages.ts';
import { removePermissions } from './permissions.ts';
import { outlineType3Text } from './type3Outline.ts';

/**
 * `phase` is the name that progress is told under. `mend` answers an empty list when it found
 * nothing to do.
 */
type QuietFix = [fix: StructureFix, phase: string, mend: (pdf: mupdf.PDFDocument) => StructureAction[]];

/** These leave every page exactly as it is, or nothing is mended at all. */
const QUIET_FIXES: QuietFix[] = [
  ['permissions', 'permissions', removePermissions],
  ['illustrator_strip', 'illustrator', stripIllustratorData],
  ['orphan_page_refs', 'fix', dropOrphanPageReferences],
  ['cropmarks_merge', 'cropmarks', mergeCropMarks],
];

/** Each of these is left out by itself where it would change what is printed. */
const CAREFUL_FIXES: [fix: StructureFix, mend: (revisions: Revisions) => MendedPart][] = [
  ['hidden_layer_remove', removeHiddenLayers],
  ['annots_flatten', flattenAnnotations],
  ['type3_outline', outlineType3Text],
];

/** Of all the time there is. Pages that nobody touched are drawn to prove that their copies are sound. */
const TIME_FOR_SAMPLES = 0.3;

type Mended = Omit<StructureFixes, 'fixes'> & { status: 'created' | 'none' };

export function mendStructure(revisions: Revisions, fixes: readonly StructureFix[]): Mended {
  revisions.progress('open');
  const before = revisions.read((pdf) => ({ ...countPages(pdf), restrictions: removePermissions(pdf) }));
  // Filtering the tables, not the request, fixes the order: however `fixes` is sorted, the tables
  // decide what runs first.
  const quiet = QUIET_FIXES.filter(([fix]) => fixes.includes(fix));
  const careful = CAREFUL_FIXES.filter(([fix]) => fixes.includes(fix));
  const { actions, render_pages } = mendQuietly(revisions, quiet, before.pages);
  const parts = careful.map(([, mend]) => mend(revisions));
  actions.push(...parts.flatMap((part) => part.actions ?? []));
  // Without actions and proof, only the entries that tell of a failure remain. They go into the
  // answer even when the status is `none`.
  const failures = Object.assign({}, ...parts.map(({ actions, verify, ...failed }) => failed));
  if (!actions.length) return { status: 'none', actions, ...failures };
  if (!fixes.includes('permissions')) actions.unshift(...before.restrictions); // No revision keeps them.

  const after = revisions.read(countPages);
  // Leftover pages go when the file is written anew, so only counting again shows how many: 5
  // before and 2 after make 3 dropped.
  const dropped = before.orphans - after.orphans;
  if (fixes.includes('orphan_page_refs') && dropped > 0) {
    actions.push({ fix: 'orphan_page_refs', kind: 'orphans_dropped', count: dropped });
  }
  const verify = {
    pages: after.pages,
    page_objects: after.pages + after.orphans,
    orphans_before: before.orphans,
    orphans_left: after.orphans,
    render_pages,
    ...Object.assign({}, ...parts.map((part) => part.verify)),
  };
  return { status: 'created', actions, verify, ...failures };
}

function mendQuietly(revisions: Revisions, fixes: readonly QuietFix[], pageCount: number) {
  let render_pages = 0;
  const actions = revisions.revise(
    (pdf) => {
      const done = fixes.flatMap(([, phase, mend]) => {
        revisions.progress(phase);
        return mend(pdf);
      });
      // Nothing done means no revision, and the empty list below stands in for the actions.
      return done.length ? done : undefined;
    },
    (files, done) => {
      // Of the quiet fixes only this one edits page contents, so its pages are all compared; for
      // the others samples do.
      const changed = done.flatMap(({ kind, pages = [] }) => (kind === 'cropmarks_merged' ? pages : []));
      const pages = new Set([...changed, ...samplePages(pageCount)]);
      // Asked before each page. With two changed pages it holds at 0, 1 and 2 drawn: both changed
      // pages and one sample are compared whatever the time, further samples only while time is
      // left.
      const drawn = takeWhile(pages, () => render_pages <= changed.length || revisions.usedTime < TIME_FOR_SAMPLES);
      comparePages(files, drawn, ({ most }) => {
        revisions.progress('render_check', ++render_pages, pages.size);
        if (most > 0) throw new FixFailure('render_mismatch', '보정 전후 그림이 다름');
      });
    },
  );
  return { actions: actions ?? [], render_pages };
}

/**
 * Lazy on purpose: the condition depends on work done with the values handed out before.
 */
function* takeWhile<Value>(values: Iterable<Value>, isWanted: () => boolean): Generator<Value, void> {
  for (const value of values) {
    if (!isWanted()) return;
    yield value;
  }
}

function countPages(pdf: mupdf.PDFDocument): { pages: number; orphans: number } {
  const pages = pdf.countPages();
  // A page tree may list one object twice: 10 pages made of 9 objects give 0 leftovers, not -1.
  return { pages, orphans: Math.max(0, countPageObjects(pdf) - pages) };
}
