/*
 * Turns the warnings of a job into cards and offers what can be done about them. `warningCards`
 * sorts them by level and draws each through `warningItem`, where `whatHelps` may add a better
 * preset or the choice for annotations. `sizeCard` is a separate entry for the question of page
 * sizes and takes its content from `sizeChoiceView`. Both only read the job; the buttons carry the
 * action and its value as data for the caller's click handling.
 */
import {
  presetFittingOriginal,
  suggestPerfectPreset,
  suggestPresetForSize,
} from '../../../../../../shared/impose/bookSizes.ts';
import type { Extent, ImposeWarning } from '../../../../../../shared/impose/imposeCommand.ts';
import type { ImposeJob } from '../../../../../../shared/impose/imposeJobs.ts';
import type { ImposePreset } from '../../../../../../shared/impose/preset.ts';
import { needsChoice, warningLevel } from '../../../../../../shared/impose/warnings.ts';
import { t } from '../../../../../i18nRenderer.ts';
import { html, type Markup } from '../../../../../widgets/markup.ts';
import { pagesText } from '../../imposeText/pages.ts';
import { sizeChoiceView } from '../../imposeText/sizeChoice.ts';
import { warningText } from '../../imposeText/warnings.ts';
import { optionButton } from './optionButton.ts';

type Presets = readonly ImposePreset[];

/** One card for what has to be looked at and what was chosen, another for what is only to be known. */
export function warningCards(job: ImposeJob, warnings: readonly ImposeWarning[], presets: Presets): Markup[] {
  // The order of the levels must match the names on the left, as the lists are taken apart by
  // position. A warning of another level would land in none of them.
  const [review, choice, info] = (['review', 'choice', 'info'] as const).map((level) =>
    warnings.filter((warning) => warningLevel(warning) === level),
  ) as [ImposeWarning[], ImposeWarning[], ImposeWarning[]];
  const items = (these: ImposeWarning[]) => these.map((warning) => warningItem(job, warning, presets));
  // Past the status 'review' the card counts as settled, even if nobody has acknowledged it.
  const isAcked = job.acked || job.status !== 'review';
  const count = review.length;
  const heading = t(isAcked ? 'impose.side.reviewAcked' : 'impose.side.review', { count });
  // Asks about the warnings in the job's result, not those handed in, so an open question that the
  // caller left out of this list still holds back the button.
  const canAck = job.status === 'review' && !needsChoice(job.result?.warnings);
  const cards = [];
  if (review.length || choice.length) {
    // The first heading counts the reviews alone; with choices only, it is left out and the card
    // begins with theirs.
    cards.push(html`
      <section class="imp-review ${isAcked && 'acked'}">
        ${count > 0 && html`<h4>${heading}</h4>`}
        ${items(review)}
        ${choice.length > 0 && html`<h4 class="mine">${t('impose.side.choices')}</h4>`}
        ${items(choice)}
        ${canAck && html`<button type="button" class="btn ghostwarn" data-does="ack">${t('impose.side.ackBtn')}</button>`}
      </section>`);
  }
  if (info.length) {
    cards.push(html`
      <section class="imp-notes"><h4>${t('impose.side.notes', { count: info.length })}</h4>${items(info)}</section>`);
  }
  return cards;
}

function warningItem(job: ImposeJob, warning: ImposeWarning, presets: Presets): Markup {
  const { head, detail } = warningText(warning, job.result?.stats.pages);
  return html`<p><b>${head}</b>${detail}</p>${whatHelps(job, warning, presets)}`;
}

function whatHelps(job: ImposeJob, warning: ImposeWarning, presets: Presets): Markup | Markup[] | null {
  // Has to come before the test for a running job: these options stay visible meanwhile and are
  // merely disabled, whereas suggestions of a preset vanish.
  if (warning.code === 'annots_merged') return annotationOptions(job, warning);
  if (job.status === 'running') return null;
  if (warning.code === 'saddle_too_many') {
    const preset = suggestPerfectPreset(presets, job.result?.detect.base ?? null, job.presetId);
    return preset && presetSuggestion(preset, 'impose.warn.saddleSuggest');
  }
  if (warning.code === 'preset_size_mismatch') {
    // This warning brings the measured size in its loosely typed `values`, hence the cast. If no
    // preset fits, nothing is offered.
    const preset = suggestPresetForSize(presets, warning.values as unknown as Extent, job.presetId);
    return preset && presetSuggestion(preset, 'impose.warn.presetSuggest');
  }
  return null;
}

/**
 * The button's text key is made from the given one: 'impose.warn.saddleSuggest' leads to
 * 'impose.warn.saddleSuggestBtn'. A further suggestion needs both texts.
 */
function presetSuggestion({ id, name }: ImposePreset, text: 'impose.warn.saddleSuggest' | 'impose.warn.presetSuggest') {
  return html`
    <p>${t(text, { name })}</p>
    <button type="button" class="btn sm" data-does="preset" data-value="${id}">${t(`${text}Btn`)}</button>`;
}

function annotationOptions(job: ImposeJob, { options = [], values }: ImposeWarning): Markup[] {
  // Merging is the default, so a missing or unknown choice shows as 'merge'.
  const current = values?.['choice'] === 'drop' ? 'drop' : 'merge';
  const labels = { merge: t('impose.choice.annotsMerge'), drop: t('impose.choice.annotsDrop') };
  // Ids without a label here are passed over, which also narrows the type for the lookup in
  // `labels`.
  const offered = options.filter((id): id is keyof typeof labels => id in labels);
  return offered.map((id) =>
    optionButton({
      does: 'annots',
      value: id,
      label: labels[id],
      mark: id === 'merge' && t('impose.choice.default'),
      selected: id === current,
      disabled: isUnderWay(job),
    }),
  );
}

/** Asks what becomes of pages of unknown size, and keeps the question open for another answer. */
export function sizeCard(job: ImposeJob, warning: ImposeWarning, presets: Presets): Markup {
  const { w, h } = warning.values as unknown as Extent;
  const view = sizeChoiceView(warning, presetFittingOriginal(presets, w, h, job.presetId));
  // Once answered, the card moves from review to the user's choices and is styled as acknowledged,
  // but its options remain.
  const heading = view.choice ? t('impose.side.choices') : t('impose.side.review', { count: 1 });
  return html`
    <section class="imp-review imp-size ${view.choice && 'acked'}">
      <h4>${heading}</h4>
      ${view.needsChoice && html`<p>${t('impose.fit.reasonTop')}</p>`}
      <p><b>${view.head}</b>${pagesText(warning.pages, job.result?.stats.pages)}</p>
      ${view.lines.map((line) => html`<p>${line}</p>`)}
      ${view.options.map(({ id, recommended, disabled, ...option }) =>
        optionButton({
          ...option,
          does: 'size',
          value: id,
          mark: recommended && t('impose.choice.recommended'),
          disabled: disabled || isUnderWay(job),
        }),
      )}
      ${view.needsChoice && html`<p>${t('impose.fit.needChoice')}</p>`}
    </section>`;
}

/**
 * A queued job counts as well, so its options are locked before it begins to run.
 */
const isUnderWay = ({ status }: ImposeJob) => status === 'queued' || status === 'running';
