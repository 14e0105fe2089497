/*
 * Builds the bar over the stage as markup from the state it is given: navigation, choice of sides,
 * zoom, information on the sheet and the switch for labels. It attaches no handlers; the buttons
 * for sheets and sides carry their target in data attributes. A stopped job gets no choice of
 * sides, and its explanation replaces the size of the paper.
 */
import type { ImposeLayout } from '../../../../../../shared/impose/imposeCommand.ts';
import { t } from '../../../../../i18nRenderer.ts';
import { toggle } from '../../../../../widgets/form.ts';
import { html, type Markup } from '../../../../../widgets/markup.ts';
import { sheetCreepText } from '../../imposeText/creep.ts';
import { mm } from '../../imposeText/numbers.ts';
import { sheetPagesText } from '../../imposeText/pages.ts';
import { paperName } from '../../imposeText/sizes.ts';

/**
 * The keys are the values of `data-sides`, the values the last part of the text keys. Their order
 * is that of the buttons.
 */
const SIDES = { both: 'viewBoth', front: 'viewFront', back: 'viewBack' } as const;
export type Sides = keyof typeof SIDES;

export interface StageState {
  layout: ImposeLayout;
  sheet: number;
  sides: Sides;
  showLabels: boolean;
  isStopped: boolean;
}

/** Its buttons carry `data-sheet` or `data-sides`. */
export function stageToolbar({ layout, sheet, sides, showLabels, isStopped }: StageState): Markup {
  // Without the choice of sides, which carries `push` itself, the zoom group takes over that
  // class. The span for the zoom is left empty here.
  return html`
    <div class="imp-toolbar">
      ${sheetNavigation(layout, sheet)}
      ${!isStopped && sidesSwitch(sides)}
      <span class="imp-zoom ${isStopped && 'push'}" title="${t('impose.preview.zoomHelp')}">
        <span id="imposeZoom"></span>
        <button type="button" class="imp-btn sm" id="imposeFit">${t('impose.preview.fit')}</button>
      </span>
      ${isStopped ? stoppedInfo() : html`<span>${sheetInfo(layout)}</span>`}
      <span class="push">${toggle('imposeLabels', t('impose.preview.showLabels'), { checked: showLabels })}</span>
    </div>`;
}

/** What is said of a job that stopped, also where there is no sheet to be seen. */
export function stoppedInfo(): Markup {
  return html`<span>${t('impose.preview.stoppedInfo')}</span><span>${t('impose.preview.stoppedNote')}</span>`;
}

function sheetNavigation(layout: ImposeLayout, sheet: number): Markup {
  const count = layout.stats.sheets;
  // An empty text is returned as it is, so that no empty span is made.
  const detail = (text: string) => text && html`<span class="opt">${text}</span>`;
  // At either end the target lies outside the job, such as 0 before sheet 1, so that button is
  // disabled. Comparing with `>=` also disables the next button when there are no sheets.
  return html`
    <span class="imp-nav">
      <button type="button" class="icon-btn sm sign ic-left" id="imposePrevious" data-sheet="${sheet - 1}" ${sheet <= 1 && 'disabled'}>‹</button>
      <span><b>${t('impose.preview.sheetOf', { n: sheet })}</b> / ${count}</span>
      <button type="button" class="icon-btn sm sign ic-right" id="imposeNext" data-sheet="${sheet + 1}" ${sheet >= count && 'disabled'}>›</button>
    </span>
    ${detail(sheetPagesText(layout, sheet))}
    ${detail(sheetCreepText(layout, sheet))}`;
}

function sidesSwitch(current: Sides): Markup {
  const button = ([sides, key]: [string, (typeof SIDES)[Sides]]) =>
    html`<button type="button" class="${sides === current && 'on'}" id="${`imposeSides-${sides}`}" data-sides="${sides}">${t(`impose.preview.${key}`)}</button>`;
  return html`<span class="imp-seg push">${Object.entries(SIDES).map(button)}</span>`;
}

/** "Indigo A3 430 × 305 mm · Duplex"; a paper without a name is known by its size. */
function sheetInfo({ sheet: { w, h }, duplex }: ImposeLayout): string {
  const side = t(`impose.side.${duplex ? 'duplex' : 'simplex'}`);
  // Trimming removes the space that an empty name leaves at the start.
  return t('impose.preview.sheetInfo', { name: paperName(w, h), w: mm(w), h: mm(h), duplex: side }).trim();
}
