/*
 * Draws the card for a stopped job: each stop with its explanation and options, then the buttons
 * to hold the job or to impose it again. The answers live with the caller, who passes them in as
 * `choices`; the card marks them as selected and works out whether the second button may be used.
 * Clicks are told apart by their `data-does` values.
 */
import type { ImposeLayout, ImposeStop } from '../../../../../../shared/impose/imposeCommand.ts';
import { t } from '../../../../../i18nRenderer.ts';
import { html, type Markup } from '../../../../../widgets/markup.ts';
import { mm } from '../../imposeText/numbers.ts';
import { sizeName } from '../../imposeText/sizes.ts';
import { stopText } from '../../imposeText/stops.ts';
import { optionButton } from './optionButton.ts';

/** By page number. */
export type PageChoices = Readonly<Record<string, string>>;

/** Why a job was not imposed, and what can be done. Pages are answered one by one and go out together. */
export function stopCard(stops: readonly ImposeStop[], layout: ImposeLayout | null, choices: PageChoices): Markup {
  // Stops that belong to no page are still listed below, but need no answer for the button.
  const ofPages = stops.filter(({ page }) => page);
  // An answer counts only if it is among the options of that stop, so a leftover from an earlier
  // run does not pass. `every` is true for an empty list, which is why the button also asks for
  // `ofPages.length`.
  const areAllChosen = ofPages.every(({ page, options }) => options.some((id) => id === choices[String(page)]));
  const base = baseLabel(layout);
  return html`
    <section class="imp-stopcard">
      <h4>${t('impose.stop.title')}</h4>
      ${ofPages.length > 0 && html`<p>${t('impose.stop.intro', { count: ofPages.length })}</p>`}
      ${stops.map((stop) => stopItem(stop, base, choices))}
      <button type="button" class="btn" data-does="hold">${t('impose.stop.hold')}</button>
      <button type="button" class="btn primary" data-does="imposeChosen" ${!(ofPages.length && areAllChosen) && 'disabled'}
        title="${areAllChosen ? '' : t('impose.stop.needChoice')}">${t('impose.stop.rerun')}</button>
    </section>`;
}

function stopItem(stop: ImposeStop, base: string, choices: PageChoices): Markup {
  const { head, detail, hint, options } = stopText(stop, base);
  // Turning the sheet concerns the whole job, so that option gets an action of its own instead of
  // being kept as a page's answer.
  return html`
    <p><b>${head}</b>${detail}</p>
    ${hint && html`<p>${hint}</p>`}
    ${options.map(({ id, label, recommended }) =>
      optionButton({
        does: id === 'rotate_sheet' ? 'rotateSheet' : 'page',
        value: id,
        page: stop.page,
        label,
        mark: recommended && t('impose.choice.recommended'),
        selected: stop.page !== null && choices[String(stop.page)] === id,
      }),
    )}`;
}

/** "A5 148 × 210" */
function baseLabel(layout: ImposeLayout | null): string {
  const base = layout?.detect?.base;
  return base ? [sizeName(base.size), `${mm(base.w)} × ${mm(base.h)}`].filter(Boolean).join(' ') : '';
}
