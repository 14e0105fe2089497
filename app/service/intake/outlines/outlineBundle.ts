/** What the inspection's record and the web service learn of a copy: numbers and codes. Null: nobody measured it. */
import { GLYPH_NOTE_KINDS, KEPT_KINDS, type OutlineSummary } from '../../../shared/intake/outlineCopies.ts';

/**
 * Follows what outlineBundle returns, so a new field there is in the type at once.
 * aggregateOutlineBundles names its fields itself and needs a line of its own for it.
 */
export type OutlineBundle = ReturnType<typeof outlineBundle>;

/**
 * Names, paths and error texts of the summary stay behind; of replaced fonts only their number
 * goes along.
 */
export function outlineBundle(summary: OutlineSummary) {
  const { keptPagesTotal, substituteMismatch, elapsedMs, peakMb } = summary;
  return {
    status: summary.status,
    code: summary.code,
    pages_total: summary.pages,
    pages_outlined: summary.outlined,
    kept: countsOf(KEPT_KINDS, (kind) => summary.keptKinds[kind]),
    gate_hires_checked: summary.hiresChecked,
    gate_hires_passed: summary.hiresPassed,
    gate_skipped_tr3: summary.skippedTr3,
    glyph_checked: summary.glyphChecked,
    glyph_failed: summary.glyphFailed,
    elapsed_s: elapsedMs === null ? null : toTenths(elapsedMs / 1000),
    peak_mb: peakMb === null ? null : Math.round(peakMb),
    max_pages: summary.maxPages,
    started_at: summary.engineStartedAt,
    ended_at: summary.engineEndedAt,
    engine_build: summary.engineBuild,
    kept_pages_total: keptPagesTotal,
    glyph_notes: summary.glyphNotes && glyphCounts(summary),
    font_substituted: summary.fontSubst?.length ?? null,
    // An engine that lists no pages doesn't look for it either.
    substitute_mismatch: keptPagesTotal === null && substituteMismatch === 0 ? null : substituteMismatch,
    tkoverlap_pages: summary.tkoverlapPages,
  };
}

/**
 * Kinds without a note come out as 0, and so does everything when glyphNotes is null. That is why
 * outlineBundle asks for null before it calls this.
 */
export function glyphCounts({ glyphNotes }: OutlineSummary) {
  return countsOf(GLYPH_NOTE_KINDS, (kind) => glyphNotes?.[kind]?.count);
}

/** The copies of an archive's files as one. */
export function aggregateOutlineBundles(bundles: readonly (OutlineBundle | undefined)[]) {
  // Undefined stands for a file without a bundle; it doesn't count in `files` either.
  const all = bundles.filter((bundle) => bundle !== undefined);
  if (all.length === 0) return null;
  // Leaves out nulls, so a file that nobody measured doesn't turn a sum into null. A sum is null
  // only when no file has a number: null and 3 give 3, null and null give null.
  const values = <Name extends keyof OutlineBundle>(name: Name) =>
    all.map((bundle) => bundle[name]).filter((value) => value !== null) as NonNullable<OutlineBundle[Name]>[];
  const sum = (name: Numbers) => total(values(name));
  const notes = values('glyph_notes');
  // Adding tenths can leave a tail, as 0.1 + 0.2 does, so the sum is rounded once more below.
  const seconds = sum('elapsed_s');
  // The times are ISO texts of one form, so sorting them as text sorts them by time: the first is
  // the earliest start, the last the latest end. engine_build isn't sorted; it comes from the last
  // bundle in the list that has one.
  return {
    status: commonStatus(all.map(({ status }) => status)),
    code: all.every(({ code }) => code === all[0]?.code) ? (all[0]?.code ?? null) : null,
    pages_total: sum('pages_total') ?? 0,
    pages_outlined: sum('pages_outlined') ?? 0,
    kept: countsOf(KEPT_KINDS, (kind) => total(all.map(({ kept }) => kept[kind]))),
    gate_hires_checked: sum('gate_hires_checked'),
    gate_hires_passed: sum('gate_hires_passed'),
    gate_skipped_tr3: sum('gate_skipped_tr3'),
    glyph_checked: sum('glyph_checked'),
    glyph_failed: sum('glyph_failed'),
    elapsed_s: seconds === null ? null : toTenths(seconds),
    peak_mb: values('peak_mb').sort(descending)[0] ?? null,
    max_pages: values('max_pages').sort(descending)[0] ?? null,
    started_at: values('started_at').sort()[0] ?? null,
    ended_at: values('ended_at').sort().at(-1) ?? null,
    engine_build: values('engine_build').at(-1) ?? null,
    kept_pages_total: sum('kept_pages_total'),
    glyph_notes: notes.length ? countsOf(GLYPH_NOTE_KINDS, (kind) => total(notes.map((note) => note[kind]))) : null,
    font_substituted: sum('font_substituted'),
    substitute_mismatch: sum('substitute_mismatch'),
    tkoverlap_pages: sum('tkoverlap_pages'),
    files: all.length,
  };
}

/**
 * Names of the fields that hold a number or null. With it the compiler refuses a `sum` of fields
 * such as `status` or `kept`.
 */
type Numbers = {
  [Name in keyof OutlineBundle]: OutlineBundle[Name] extends number | null ? Name : never;
}[keyof OutlineBundle];

/**
 * `found` must not be empty, which the caller has ruled out. In a mixed group one created or
 * partial copy is enough for 'partial', even beside a failed one; without any, failed goes before
 * none, and none before skipped.
 */
function commonStatus(found: readonly OutlineBundle['status'][]): OutlineBundle['status'] {
  if (found.every((status) => status === found[0])) return found[0]!;
  if (found.some((status) => status === 'created' || status === 'partial')) return 'partial';
  return (['failed', 'none', 'skipped'] as const).find((status) => found.includes(status)) ?? 'failed';
}

/**
 * Each kind in the list becomes a key, with 0 where there is no count, so the result has the same
 * keys whatever was found.
 */
function countsOf<Kind extends string>(kinds: readonly Kind[], count: (kind: Kind) => number | null | undefined) {
  return Object.fromEntries(kinds.map((kind) => [kind, count(kind) ?? 0])) as Record<Kind, number>;
}

/**
 * `reduce` has no start value here and would throw on an empty list.
 */
function total(numbers: readonly number[]): number | null {
  return numbers.length ? numbers.reduce((sum, number) => sum + number) : null;
}

const toTenths = (value: number) => Math.round(value * 10) / 10;
const descending = (a: number, b: number) => b - a;
