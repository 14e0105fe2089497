/** What came of a copy, as the file's results keep it: numbers and codes, and where the copy is. */
import type { EngineMessage } from '../../../shared/engineCommands.ts';
import type { FinalCopy, FontStage } from '../../../shared/intake/fixStages.ts';
import type { EndedState } from '../../../shared/intake/intakeJobs.ts';
import type { ResultProgress } from '../../../shared/intake/intakeResults.ts';
import {
  type GateWorkers,
  GLYPH_NOTE_KINDS,
  type KeptKind,
  keptKind,
  type OutlineSummary,
} from '../../../shared/intake/outlineCopies.ts';
import type { OutlineResult } from './OutlineEngine.ts';
import type { OutlinedFile, OutlineOutcome } from './OutlineQueue.ts';

/** Reasons, pages and fonts that are kept one by one. */
const MOST_KEPT = 20;
/**
 * Limits both the rounds of the gate's workers and the list of parallel fallbacks.
 */
const MOST_ROUNDS = 8;
/**
 * For each kind of glyph note.
 */
const MOST_CHARACTERS = 5;
const LONGEST_REASON = 60;

/**
 * 'retry' and 'gaveup' count as failed even when the engine itself succeeded, because the copy
 * wasn't delivered. The engine's 'none' and 'partial' are 'done'.
 */
export function outlineState(outcome: OutlineOutcome): EndedState {
  if (outcome.type === 'skipped') return 'skipped';
  const { status } = outcome.result;
  if (outcome.type !== 'done' || status === 'failed') return 'failed';
  return status === 'skipped' ? 'skipped' : 'done';
}

/**
 * The order of the spreads matters: deliveryOf comes last, so that its `code` replaces the
 * engine's when delivery failed.
 */
export function outlineSummary(
  outcome: OutlineOutcome,
  file: OutlinedFile,
  engineBuild: string | null,
): OutlineSummary {
  // A skipped outcome has no engine result. This small one lets the helpers below run as usual and
  // fill in zeros and nulls.
  const result: OutlineResult = outcome.type === 'skipped' ? { status: 'skipped', code: outcome.code } : outcome.result;
  return {
    status: result.status,
    code: result.code ?? null,
    ...pagesOf(result),
    maxPages: result.max_pages ?? file.maxPages,
    substitute: file.substitute,
    ...lettersOf(result),
    ...checksOf(result),
    sizeIn: result.sizes?.in ?? null,
    sizeOut: result.sizes?.out ?? null,
    waitMs: 'waitMs' in outcome ? outcome.waitMs : null,
    elapsedMs: result.elapsed_ms ?? null,
    deadlineS: file.deadlineS,
    peakMb: result.peak_mb ?? null,
    engineStartedAt: isoTime(outcome.startedAt),
    engineEndedAt: isoTime(outcome.endedAt),
    engineBuild,
    ...deliveryOf(outcome),
  };
}

/** It also clears what an earlier try has left in the results. */
function deliveryOf(outcome: OutlineOutcome) {
  const none = { retry: false, gaveUp: false, error: null };
  switch (outcome.type) {
    case 'skipped':
      return { ...none, error: outcome.error ?? null };
    case 'done': {
      // Unless both name and dest are there, the summary gets no path, and removeOldVariant then
      // finds nothing to delete.
      const { name, dest, attempts } = outcome;
      return { ...none, ...(name && dest && { name, path: dest, attempts }) };
    }
    case 'retry':
    case 'gaveup': {
      // Only `code` is replaced, not `status`: a summary can say 'created' together with
      // 'deliver_failed', meaning that the copy was made but didn't arrive.
      const { error, attempts } = outcome;
      const retry = outcome.type === 'retry';
      return { code: retry ? 'deliver_retry' : 'deliver_failed', retry, gaveUp: !retry, error, attempts };
    }
  }
}

function pagesOf({ kept = {}, kept_pages, ...result }: OutlineResult) {
  const keptKinds: Partial<Record<KeptKind, number>> = {};
  // Goes through all reasons before the lists are cut, so the counts by kind are complete. {
  // 'substitute mismatch': 2, 'gate: page too large': 1 } gives gate 2 and large 1.
  for (const [reason, pages] of Object.entries(kept)) {
    const kind = keptKind(reason);
    keptKinds[kind] = (keptKinds[kind] ?? 0) + pages;
  }
  // From here on the lists are shortened, so the pages in keptReasons can add up to fewer than
  // those in keptKinds.
  const reasons = Object.entries(kept).slice(0, MOST_KEPT);
  const pages = kept_pages?.slice(0, MOST_KEPT);
  return {
    pages: result.pages ?? 0,
    textPages: result.text_pages ?? 0,
    outlined: result.outlined ?? 0,
    left: result.text_left_pages ?? 0,
    keptKinds,
    keptReasons: Object.fromEntries(reasons.map(([reason, pages]) => [reason.slice(0, LONGEST_REASON), pages])),
    keptPages: pages?.map(({ page, reason }) => ({ page, reason: reason.slice(0, LONGEST_REASON) })) ?? null,
    keptPagesTotal: result.kept_pages_total ?? null,
    substituteMismatch: kept['substitute mismatch'] ?? 0,
  };
}

/**
 * A missing list of fonts stays null while an empty one stays empty; the bundle's font_substituted
 * tells them apart as null and 0.
 */
function lettersOf({ substituted, glyph_notes }: OutlineResult) {
  const fonts = substituted?.slice(0, MOST_KEPT);
  return {
    fontSubst:
      fonts?.map(({ from, to, rule }) => ({ from: from.slice(0, 80), to: to.slice(0, 80), rule: rule.slice(0, 20) })) ??
      null,
    glyphNotes: glyphNotesOf(glyph_notes),
  };
}

/** Only kinds that occur, with their most frequent characters. The names of fonts are nobody's business. */
function glyphNotesOf(notes: OutlineResult['glyph_notes'] = {}): OutlineSummary['glyphNotes'] {
  const found: NonNullable<OutlineSummary['glyphNotes']> = {};
  for (const kind of GLYPH_NOTE_KINDS) {
    // A kind that the engine doesn't mention gets the count 0 and is dropped. When no kind is
    // left, the answer is null instead of an empty object.
    const { count = 0, unicode = {} } = notes[kind] ?? {};
    if (count <= 0) continue;
    // Lets through '?', single code points such as 'U+AC00' and sequences such as 'U+0041 U+0301';
    // other text from the engine doesn't reach the results. Sorting has to come before the cut to
    // MOST_CHARACTERS.
    const characters = Object.entries(unicode)
      .filter(([code]) => /^(\?|U\+[0-9A-F]{4,6}( U\+[0-9A-F]{4,6})*)$/.test(code))
      .sort(([, a], [, b]) => b - a);
    found[kind] = { count, unicode: Object.fromEntries(characters.slice(0, MOST_CHARACTERS)) };
  }
  return Object.keys(found).length ? found : null;
}

/**
 * `??` replaces only what is missing: a glyph_checked of 0 stays 0 and doesn't become null.
 */
function checksOf(result: OutlineResult) {
  return {
    glyphChecked: result.glyph_checked ?? null,
    glyphFailed: result.glyph_failed ?? null,
    hiresChecked: result.gate_hires_checked ?? null,
    hiresPassed: result.gate_hires_passed ?? null,
    skippedTr3: result.gate_skipped_tr3 ?? null,
    tkoverlapPages: result.tkoverlap_pages ?? null,
    gateWorkers: gateWorkersOf(result.gate_workers),
    parallelFallback: result.parallel_fallback?.slice(0, MOST_ROUNDS).map(({ reason }) => reason.slice(0, 20)) ?? null,
    parallelMemoryPages: result.parallel_memory_pages ?? null,
  };
}

/**
 * An empty `why` becomes null through `||`; the numbers use `??` and so keep a 0.
 */
function gateWorkersOf(workers: OutlineResult['gate_workers']): GateWorkers | null {
  if (!workers) return null;
  return {
    n: workers.n,
    why: workers.why.slice(0, 20) || null,
    startMs: workers.start_ms ?? null,
    availMb: workers.avail_mb,
    estMb: workers.est_mb,
    phys: workers.phys ?? null,
    cpu: workers.cpu,
    rounds: workers.rounds?.slice(0, MOST_ROUNDS) ?? null,
  };
}

/** How far the engine is. Whoever writes that down does so at once when the key changes. */
export function outlineProgressFields({ phase, done, total, round, hires }: EngineMessage) {
  const again = atLeastOne(round);
  const finer = atLeastOne(hires);
  // Without a usable total there are no page counts, even if `done` is known. With a total, a
  // missing `done` or one below 1 counts as 0.
  const pages = atLeastOne(total) && {
    done: atLeastOne(done) ?? 0,
    total: Number(total),
    ...(finer && { hires: finer }),
  };
  const progress: ResultProgress | null = pages || again ? { ...pages, ...(again && { round: again }) } : null;
  // The key holds the phase and the round but not the pages: going from page 3 to 4 leaves it as
  // it is, while a new round changes it.
  return { phase: phase ?? null, progress, key: `${phase ?? ''}|${again ?? 0}` };
}

/**
 * Takes finite numbers from 1 up and rounds them down: 2.7 gives 2, while 0, NaN and the text '3'
 * give null.
 */
function atLeastOne(value: unknown): number | null {
  return Number.isFinite(value) && (value as number) >= 1 ? Math.floor(value as number) : null;
}

/** Whether the file that is outlined shows fonts that are not the customer's: its copy looks like them. */
export function outlineSubstitute(fontfix: FontStage | null, final: Pick<FinalCopy, 'applied'> | null): boolean {
  // What the font stage reports counts only if its result went into the final file.
  if (!final?.applied.includes('fontfix')) return false;
  // One visible replacement is enough; fonts replaced only in hidden text don't change how the
  // page looks.
  return (fontfix?.dicts ?? []).some(
    ({ status, rule, hidden_only }) => status === 'fixed' && (rule === 'liberation' || rule === 'noto') && !hidden_only,
  );
}

/**
 * Only undefined gives null; 0 is a valid time.
 */
function isoTime(ms: number | undefined): string | null {
  return ms === undefined ? null : new Date(ms).toISOString();
}
