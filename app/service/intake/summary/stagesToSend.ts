/** What came of the fixes and copies, as the web service learns it: no sentences, no paths, no page of a customer's. */
import { GLYPH_NOTE_KINDS, KEPT_KINDS } from '../../../shared/intake/outlineCopies.ts';
import { spotNames } from './findingsToSend.ts';
import {
  build,
  code,
  count,
  extension,
  type Fields,
  fields,
  fontName,
  list,
  number,
  numbersOnly,
  pageList,
  present,
  shortText,
  term,
  utcTime,
} from './shapes.ts';

/**
 * A size or time that is missing, negative or not whole becomes null, which keeps "not known"
 * apart from 0.
 */
const sizes = (stage: Fields) => ({
  elapsed_ms: count(stage['elapsed_ms']),
  size_before: count(stage['size_before']),
  size_after: count(stage['size_after']),
});

/**
 * Status always holds a text, with "unknown" for a missing or misshapen one, while code may be
 * null.
 */
const outcome = (stage: Fields) => ({ status: code(stage['status']) ?? 'unknown', code: code(stage['code']) });

export function fontfixToSend(value: unknown) {
  const stage = fields(value);
  if (!stage) return null;
  // Entries that are no records are dropped here, so they count neither in the total of dicts nor
  // in any group.
  const dicts = list(stage['dicts'])
    .map(fields)
    .filter((dict) => dict !== null);
  // Lets yes-or-no values through as well; unfixed is therefore checked again with count, which
  // refuses them and gives 0.
  const counts = numbersOnly(stage['counts']);
  const groups = fontGroups(dicts);
  // Three answers are possible: true, false, and null where the stage did not say.
  const complete = stage['font_index_complete'];
  return {
    ...outcome(stage),
    retried_without_pc: stage['retried_without_pc'] === true,
    first_code: code(stage['first_code']),
    pc_failed: dicts.filter((dict) => dict['pc_failed'] === true).length,
    counts,
    unfixed: count(counts['unfixed']) ?? 0,
    direct_unfixed: count(stage['direct_unfixed']),
    substituted: Boolean(stage['substituted']),
    font_index_complete: typeof complete === 'boolean' ? complete : null,
    ...sizes(stage),
    dicts: dicts.length,
    by_status: countBy(dicts.map((dict) => code(dict['status']))),
    ...(groups.length > 0 && { fonts: groups.slice(0, 60) }),
    ...(groups.length > 60 && { fonts_total: groups.length }),
  };
}

/**
 * Dicts without a valid status are passed over, so the numbers may add up to less than the total
 * of dicts.
 */
function countBy(codes: readonly (string | null)[]): Record<string, number> {
  const counts: Record<string, number> = {};
  for (const each of codes) if (each) counts[each] = (counts[each] ?? 0) + 1;
  return counts;
}

/** Fonts that fared alike, the largest group first. */
function fontGroups(dicts: readonly Fields[]): Fields[] {
  // Maps the serialised description to its group, so that many dicts with the same fate take one
  // entry in the summary.
  const groups = new Map<string, { about: Fields; dicts: Fields[] }>();
  for (const dict of dicts) {
    const about = {
      name: fontName(dict['name']),
      rule: code(dict['rule']),
      font: fontName(dict['font']),
      status: code(dict['status']),
      form: term(dict['form']),
      ...present({ pc_ext: extension(dict['pc_ext']) }),
      ...(dict['pc_failed'] === true && { pc_failed: true, pc_fail: code(dict['pc_fail']) }),
      ...(dict['symbol'] === true && { symbol: true }),
    };
    // Works as a key because the description is built in the same order each time. Optional marks
    // are part of it: a dict with pc_failed forms a different group from one that is otherwise
    // alike.
    const key = JSON.stringify(about);
    const group = groups.get(key);
    if (group) group.dicts.push(dict);
    else groups.set(key, { about, dicts: [dict] });
  }
  const sum = (of: readonly Fields[], field: string) => of.reduce((all, dict) => all + (count(dict[field]) ?? 0), 0);
  // Sorting comes before the caller's cut to 60 groups, so the smallest groups are the ones lost.
  // Three alike dicts with 10, 20 and no glyphs become one entry with n 3 and glyphs 30.
  return [...groups.values()]
    .sort((a, b) => b.dicts.length - a.dicts.length)
    .map(({ about, dicts: alike }) => ({
      ...about,
      n: alike.length,
      glyphs: sum(alike, 'glyphs'),
      notdef: sum(alike, 'notdef'),
      missing: sum(alike, 'missing'),
      hidden_only: alike.every((dict) => dict['hidden_only'] === true),
    }));
}

export function spotsToSend(value: unknown) {
  const stage = fields(value);
  // Null tells that the stage left no record; an empty record still gives a full entry with status
  // "unknown" and zeros.
  if (!stage) return null;
  return {
    ...outcome(stage),
    from_fontfix: Boolean(stage['from_fontfix']),
    elapsed_ms: count(stage['elapsed_ms']),
    images: count(stage['images']) ?? 0,
    shadings: count(stage['shadings']) ?? 0,
    warnings: list(stage['warnings']).length,
    converted: list(stage['converted']).slice(0, 100).map(conversion).filter(Boolean),
    excluded: spotNames(stage['excluded']),
    skipped: spotNames(stage['skipped']),
    spot_on: stage['spot_on'] !== false,
    type3_rgb: lettersToSend(stage['type3_rgb']),
  };
}

function conversion(value: unknown) {
  const spot = fields(value);
  const name = shortText(spot?.['name'], 64);
  // A conversion without a name is dropped by the caller's filter. As the caller takes the first
  // 100 before this check, fewer than 100 may remain.
  if (!spot || !name) return null;
  const cmyk = Array.isArray(spot['cmyk']) ? spot['cmyk'].filter((part) => number(part) !== null).slice(0, 4) : null;
  return { name, cmyk, uses: count(spot['uses']) ?? 0, process_only: Boolean(spot['process_only']) };
}

function lettersToSend(value: unknown) {
  const fix = fields(value);
  if (!fix) return null;
  const gate = fields(fix['gate']);
  // Missing numbers become 0 here, unlike those of sizes, which become null.
  const counts = ['found', 'fixed', 'unfixed', 'replaced', 'inserted'].map((key) => [key, count(fix[key]) ?? 0]);
  return {
    ...outcome(fix),
    ...Object.fromEntries(counts),
    pages: list(fix['pages']).length,
    method: code(fix['method']),
    profile: shortText(fix['profile'], 64),
    profile_issue: code(fix['profile_issue']),
    gate: gate && { ok: Boolean(gate['ok']), reason: code(gate['reason']) },
  };
}

/**
 * Counts that an action may carry besides its main one. They are sent when above 0, so an action
 * shows just those that apply to it.
 */
const ACTION_COUNTS = [
  ...['widgets', 'white_boxes', 'dropped', 'left', 'glyphs', 'shapes', 'hidden', 'forms'],
  ...['bytes', 'regions', 'dos', 'ocgs'],
];

/**
 * The caller decides whether the stage is in the final file; it is sent as merged, apart from the
 * status, because a copy can be created and still not be used.
 */
export function structureToSend(value: unknown, isInFinal: boolean) {
  const stage = fields(value);
  if (!stage) return null;
  // Without a verification the keys picked from it are still sent, each as null.
  const verify = fields(stage['verify']) ?? {};
  return {
    ...outcome(stage),
    fixes: list(stage['fixes']).map(code).filter(Boolean).slice(0, 20),
    actions: list(stage['actions']).slice(0, 50).map(actionToSend).filter(Boolean),
    merged: isInFinal,
    annots_failed: annotationFailure(fields(stage['annots_failed'])),
    type3_failed: type3Failure(fields(stage['type3_failed'])),
    hidden_layer_failed: layerFailure(fields(stage['hidden_layer_failed'])),
    ...pick(verify, ['hidden_pages', 'type3_pages'], count),
    ...pick(verify, ['type3_max_over_pct', 'type3_max_mean', 'annots_mean', 'annots_area_mean'], number),
    ...pick(verify, ['pages', 'page_objects', 'orphans_before', 'orphans_left'], count),
    ...sizes(stage),
  };
}

/**
 * Puts every key into the result, also those the source lacks: the shape then gets undefined and
 * decides whether null or 0 is sent. Wrap the result in present() where nulls should leave no key.
 */
function pick<T>(source: Fields, keys: readonly string[], shape: (value: unknown) => T): Record<string, T> {
  return Object.fromEntries(keys.map((key) => [key, shape(source[key])]));
}

function actionToSend(value: unknown) {
  const action = fields(value);
  const kind = code(action?.['kind']);
  // An action without a valid kind says nothing useful and is filtered out by the caller.
  if (!action || !kind) return null;
  // PDF names may stand with their leading slash, which term does not accept: "/Print" is sent as
  // "Print".
  const view = typeof action['view'] === 'string' ? term(action['view'].replace(/^\//, '')) : null;
  return {
    fix: code(action['fix']),
    kind,
    count: count(action['count']) ?? 0,
    ...(Array.isArray(action['pages']) && pageList('pages', action['pages'])),
    ...present(pick(action, ACTION_COUNTS, (entry) => count(entry) || null)),
    ...present({ view }),
  };
}

/**
 * Keeps a failure recognisable even when it has no valid code of its own.
 */
const failureCode = (failure: Fields) => code(failure['code']) ?? 'failed';

/**
 * Null means that no failure was recorded. The measured means are added only where they are
 * numbers.
 */
function annotationFailure(failure: Fields | null) {
  if (!failure) return null;
  const gate = fields(failure['gate']) ?? {};
  return { code: failureCode(failure), ...present(pick(gate, ['mean', 'area_mean'], number)) };
}

function type3Failure(failure: Fields | null) {
  if (!failure) return null;
  // These come unchecked from the record; each one passes a shape below before it is sent.
  const { why, where, bad } = failure;
  return {
    code: failureCode(failure),
    ...present({ why: code(why) }),
    ...(Array.isArray(where) && { where: where.map(code).filter(Boolean).slice(0, 6) }),
    ...present({ bad: count(bad) || null, ...pick(failure, ['max_over_pct', 'max_mean'], number) }),
  };
}

function layerFailure(failure: Fields | null) {
  if (!failure) return null;
  const { pages } = failure;
  // Sends how many pages are concerned, not which ones, and leaves the key out when there is no
  // list.
  return { code: failureCode(failure), ...(Array.isArray(pages) && { pages: pages.length }) };
}

export function timingToSend(value: unknown) {
  const timing = fields(value);
  if (!timing) return null;
  // Times must be UTC texts ending in Z, and durations whole numbers from 0 up; anything else is
  // sent as null under its key.
  return {
    ...pick(timing, ['downloaded_at', 'queued_at', 'started_at', 'finished_at'], utcTime),
    ...pick(timing, ['queue_wait_ms', 'process_ms'], count),
    stage_ms: pick(fields(timing['stage_ms']) ?? {}, ['inspect', 'structfix', 'fontfix', 'spot2cmyk'], count),
    queue_depth: count(timing['queue_depth']),
  };
}

/**
 * Makes a shape for pick-like use: with one digit, 12.34 becomes 12.3. toFixed gives a text, so it
 * is turned back into a number. Negative values count as unknown.
 */
const rounded = (digits: number) => (value: unknown) => {
  const given = number(value);
  return given === null || given < 0 ? null : Number(given.toFixed(digits));
};

export function outlineToSend(value: unknown) {
  const outline = fields(value);
  if (!outline) return null;
  // For maps where a missing kind means none, so kept is sent with all its kinds even if the
  // record has no such map.
  const orNothing = (entry: unknown) => count(entry) ?? 0;
  // Unlike kept, missing notes stay null, so "not noted" differs from "noted, with zeros".
  const notes = fields(outline['glyph_notes']);
  return {
    ...outcome(outline),
    ...pick(outline, ['pages_total', 'pages_outlined'], count),
    kept: pick(fields(outline['kept']) ?? {}, KEPT_KINDS, orNothing),
    ...pick(outline, ['gate_hires_checked', 'gate_hires_passed', 'gate_skipped_tr3'], count),
    ...pick(outline, ['glyph_checked', 'glyph_failed'], count),
    elapsed_s: rounded(1)(outline['elapsed_s']),
    peak_mb: rounded(0)(outline['peak_mb']),
    max_pages: count(outline['max_pages']),
    ...pick(outline, ['started_at', 'ended_at'], utcTime),
    engine_build: build(outline['engine_build']),
    kept_pages_total: count(outline['kept_pages_total']),
    glyph_notes: notes && pick(notes, GLYPH_NOTE_KINDS, orNothing),
    ...pick(outline, ['font_substituted', 'substitute_mismatch', 'tkoverlap_pages'], count),
    ...present({ files: count(outline['files']) || null }),
  };
}

/** How many pages of a print copy were fitted to which size. */
export function normToSend(value: unknown) {
  const norm = fields(value);
  // A status outside these three gives null, and buildInspectPayload then leaves the whole key
  // out.
  const status = ['applied', 'not_needed', 'failed'].find((known) => known === norm?.['status']);
  if (!norm || !status) return null;
  // A failed run has no sizes to tell, so it ends here with its code.
  if (status === 'failed') return { status, code: code(norm['code']) ?? 'failed' };
  const orNothing = (entry: unknown) => count(entry) ?? 0;
  // Size names serve as keys in the payload, so they are checked too: "A4" passes, while a name
  // with a space or small letters is left out with its count.
  const sizes = Object.entries(fields(norm['sizes']) ?? {}).filter(([key]) => /^[A-Z0-9]{1,12}$/.test(key));
  return {
    status,
    sizes: Object.fromEntries(sizes.map(([key, size]) => [key, orNothing(fields(size)?.['count'])])),
    changed: pick(fields(norm['changed']) ?? {}, ['trimmed', 'fitted', 'normalized'], orNothing),
    nonstandard_count: orNothing(fields(norm['nonstandard'])?.['count']),
  };
}

export function archiveToSend(value: unknown) {
  const archive = fields(value);
  if (!archive) return null;
  // Missing counts become 0 once there is an archive record; without one, the null above keeps the
  // key out of the payload.
  const counts = pick(archive, ['pdf', 'other', 'skipped', 'nested'], (entry) => count(entry) ?? 0);
  return { ...counts, code: code(archive['code']) };
}
