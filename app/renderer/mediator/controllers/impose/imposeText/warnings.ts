/*
 * Turns the engine's warnings into a heading and a detail. Size warnings that carry the preset's
 * measures take their text from the size choice; others go through a table of writers keyed by
 * code, and unknown codes get a general text. The values are of loose type, so the number and list
 * helpers turn unusable input into empty texts, zeros or empty lists. For a list of warnings,
 * repeated texts are merged and details are added only where headings coincide.
 */
import type { ImposeWarning } from '../../../../../shared/impose/imposeCommand.ts';
import { METHODS } from '../../../../../shared/impose/preset.ts';
import { type KeyPart, t, textOfCode } from '../../../../i18nRenderer.ts';
import { annotsWhat } from './annotations.ts';
import { autoKindName, autoSizeName, exportReasonText, whenText } from './jobs.ts';
import { countIn, mm, mm2 } from './numbers.ts';
import { pagesText } from './pages.ts';
import { isSizeWarning, sizeChoiceView } from './sizeChoice.ts';
import { sizeShort } from './sizes.ts';

export interface Wording {
  head: string;
  /** Empty where the head says it all. */
  detail: string;
}

type Values = Readonly<Record<string, unknown>>;

/** `total` is the number of pages of the book. */
export function warningText(warning: ImposeWarning, total?: number): Wording {
  const { code, values = {} } = warning;
  const pages = pagesText(warning.pages, total);
  // This must come before the table, which has entries for the same codes: those serve warnings
  // without the preset's measures.
  if (isSizeWarning(warning)) return sizeWarningText(warning, pages);
  const { head, detail = '' } = WARNINGS[code]?.(values, pages, warning) ?? {
    head: t('impose.warn.unknown', { code }),
    detail: pages,
  };
  return { head, detail };
}

/** One line for each. Where several begin alike, their details tell them apart. */
export function warningLines(warnings: readonly ImposeWarning[], total?: number): string[] {
  const said = warnings.map((warning) => warningText(warning, total));
  // The key is heading plus detail, so warnings worded alike appear once, at the place of the
  // first.
  const texts = [...new Map(said.map((text) => [text.head + text.detail, text])).values()];
  return texts.map(({ head, detail }) => {
    // A detail is shown only to tell equal headings apart: two with heading X and details "p. 1"
    // and "p. 4" become "X — p. 1" and "X — p. 4", while a single X stays "X".
    const isAlone = texts.filter((other) => other.head === head).length === 1;
    return isAlone || !detail ? head : `${head} — ${detail}`;
  });
}

function sizeWarningText(warning: ImposeWarning, pages: string): Wording {
  // No other preset is passed, so the options carry no note about one. Only the label of the
  // selected option is used here.
  const { head, lines, options } = sizeChoiceView(warning);
  const chosen = options.find(({ selected }) => selected);
  return {
    head: chosen ? `${head} — ${t('impose.fit.chosen', { choice: chosen.label })}` : head,
    detail: joined(pages, ...lines),
  };
}

/**
 * Empty parts leave no stray separator.
 */
const joined = (...parts: string[]) => parts.filter(Boolean).join(' · ');
type WarningText = KeyPart<'impose.warn.'>;
const say = (key: WarningText, values?: Values) => t(`impose.warn.${key}`, values);
/**
 * Zero and what is no number give '', which `joined` drops.
 */
const sayCount = (key: WarningText, count: unknown) => (countIn(count) > 0 ? say(key, { count: countIn(count) }) : '');
/** The auto link sends such a file only once somebody has looked at it. */
const heldBy = ({ auto }: Values) => (auto ? say('autoHold') : '');

/**
 * `pages` is the finished page text, empty if the warning names no pages. A writer may leave out
 * `detail`; `warningText` then sets ''.
 */
type Writer = (values: Values, pages: string, warning: ImposeWarning) => { head: string; detail?: string };

const WARNINGS: Readonly<Record<string, Writer>> = {
  outer_bleed_cut: ({ from, to, direction, method }, pages) => {
    // Only a method listed in METHODS may form a key; any other leaves the spine text out, and the
    // `trim` below takes off a space left at the end.
    const known = METHODS.find((one) => one === method);
    const spine = known ? say(`spine.${known}`) : '';
    // Every direction but 'tb' is worded as left and right.
    const isAcross = direction !== 'tb';
    return {
      head: say('outer_bleed_cut', { from: mm(from), to: mm(to) }),
      detail: say(isAcross ? 'outer_bleed_cutLr' : 'outer_bleed_cutTb', { pages, to: mm(to), spine }).trim(),
    };
  },
  inner_bleed_cut: ({ from, to }, pages) => ({
    head: say('inner_bleed_cut', { from: mm(from), to: mm(to) }),
    detail: say('inner_bleed_cutDetail', { pages }),
  }),
  marks_no_room: ({ space }) => ({
    head: say('marks_no_room', { space: mm(space) }),
    detail: say('marks_no_roomDetail'),
  }),
  file_name_no_room: ({ space }) => ({
    head: say('file_name_no_room', { space: mm(space) }),
    detail: say('file_name_no_roomDetail'),
  }),
  detect_fallback: (_, pages) => ({ head: say('detect_fallback'), detail: pages }),
  size_mismatch: (_, pages) => ({ head: say('size_mismatch'), detail: pages }),
  // The number of pages comes from the values here, not from the page text. For files of the auto
  // link the detail also says that they are held.
  saddle_too_many: (values) => ({
    head: say('saddle_too_many', { count: countIn(values['pages']) }),
    detail: [say('saddle_too_manyDetail', { max: countIn(values['max']) }), heldBy(values)].filter(Boolean).join(' — '),
  }),
  preset_size_mismatch: (values) => {
    // The cast only satisfies the types; nothing is checked at this point.
    const { w, h, preset_w, preset_h } = values as Record<string, number>;
    const sizes = { file: sizeShort(w!, h!), preset: sizeShort(preset_w!, preset_h!) };
    return { head: say('preset_size_mismatch', sizes), detail: heldBy(values) };
  },
  // Two decimals, because small shifts would vanish with one: 0.04 would read as 0.
  creep_bleed: ({ shift, bleed }, pages) => ({
    head: say('creep_bleed', { shift: mm2(shift), bleed: mm2(bleed) }),
    detail: pages,
  }),
  creep_not_applied: () => ({ head: say('creep_not_applied'), detail: say('creep_not_appliedDetail') }),
  // Up to three parts: the pages, then a count for each of the two causes that occurred.
  annotations_dropped: ({ no_appearance, failed }, pages) => ({
    head: say('annotations_dropped'),
    detail: joined(
      pages,
      sayCount('annotations_droppedNoAp', no_appearance),
      sayCount('annotations_droppedFailed', failed),
    ),
  }),
  // Any choice but 'drop' is worded as merged.
  annots_merged: (values, pages) => ({
    head: say(values['choice'] === 'drop' ? 'annots_dropped' : 'annots_merged', { what: annotsWhat(values) }),
    detail: joined(pages, sayCount('annotsWhite', values['white'])),
  }),
  annotations_noprint: ({ count }, pages) => ({
    head: say('annotations_noprint', { count: countIn(count) }),
    detail: pages,
  }),
  bleed_limited: ({ from, to }, pages) => ({
    head: say('bleed_limited', { from: mm(from), to: mm(to) }),
    detail: say('bleed_limitedDetail', { pages, to: mm(to) }),
  }),
  layers_differ: (_, pages) => ({ head: say('layers_differ'), detail: pages }),
  layers_print_state: () => ({ head: say('layers_print_state'), detail: say('layers_print_stateDetail') }),
  // Names only the first page of the warning's own list. A choice without a text is shown by its
  // code.
  choice_applied: ({ choice }, _, { pages: [page] = [] }) => ({
    head: say('choice_applied', { page, choice: textOfCode(`impose.choiceDone.${choice}`, String(choice)) }),
  }),
  sheet_rotated: ({ w, h }) => ({ head: say('sheet_rotated', { w: mm(w), h: mm(h) }) }),

  auto_no_preset: (values) => {
    // The size is '' when it has neither a name nor two positive sides; the heading then uses the
    // wording for an unknown size.
    const [kind, size] = [autoKindName(values['kind']), autoSizeName(values)];
    const head = size ? say('auto_no_preset', { kind, size }) : say('auto_no_presetUnknown', { kind });
    return { head, detail: say('auto_no_presetDetail') };
  },
  auto_preset_many: (values) => {
    const what = { kind: autoKindName(values['kind']), size: autoSizeName(values), count: countIn(values['count']) };
    // Anything but a list counts as no names.
    const names = listIn(values['names']).join(' · ');
    return { head: say('auto_preset_many', what), detail: say('auto_preset_manyDetail', { names }) };
  },
  auto_scan: () => ({ head: say('auto_scan'), detail: say('auto_scanDetail') }),
  auto_mixed: ({ sizes }) => ({ head: say('auto_mixed', { count: countIn(sizes) }), detail: say('autoHold') }),
  // `pages` is a count from the values here, unlike the page text that other writers receive as
  // their second argument.
  auto_cover: ({ why, pages }) => {
    const reasons: Record<string, string> = {
      pages: say('auto_coverPages', { count: countIn(pages) }),
      spread: say('auto_coverSpread'),
      name: say('auto_coverName'),
    };
    // Reasons without a text are skipped and the order of `why` is kept: 'spread' and 'name' give
    // both texts joined by " · ", then " — " and the general detail. With none found, only the
    // general detail remains.
    const found = listIn(why).flatMap((reason) => reasons[String(reason)] ?? []);
    return {
      head: say('auto_cover'),
      detail: [...(found.length ? [found.join(' · ')] : []), say('auto_coverDetail')].join(' — '),
    };
  },
  // `at` becomes local time, or '' if it is no readable date text.
  auto_duplicate: ({ name, at }) => ({
    head: say('auto_duplicate'),
    detail: say('auto_duplicateDetail', { name, at: whenText(at) }),
  }),
  auto_replaced: () => ({ head: say('auto_replaced'), detail: say('auto_replacedDetail') }),
  auto_export_failed: ({ reason }) => ({ head: say('auto_export_failed', { reason: exportReasonText(reason) }) }),
};

const listIn = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
