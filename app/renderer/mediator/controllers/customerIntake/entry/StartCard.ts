/*
 * Draws the card with its three numbered steps. The constructor writes the markup once and then
 * binds the click handlers by id; after that, draw changes texts, flags and classes of the same
 * elements, so the handlers stay bound. What a step says and whether it is open comes from the
 * Step values handed to draw. The card remembers nothing of them: its visibility is the class
 * "show" on the element, and each draw has to bring the complete picture.
 */
import { t } from '../../../../i18nRenderer.ts';
import { element } from '../../../../widgets/element.ts';
import { html, type Markup } from '../../../../widgets/markup.ts';
import type { Step, StepName } from './startSteps.ts';

/**
 * Ids of the list items, used both to build the markup and to find the items again. The order of
 * the keys gives the numbers on the card: login 1, save 2, copy 3.
 */
const ITEMS: Readonly<Record<StepName, string>> = {
  login: 'intakeStepLogin',
  save: 'intakeStepSave',
  copy: 'intakeStepCopy',
};

/** Why a step did not work, in the language of the moment. */
export type StepErrors = Partial<Record<StepName, () => string>>;

export interface StartCardParts {
  readonly steps: Readonly<Record<StepName, Step>>;
  readonly errors: StepErrors;
  /** Of whoever is signed in; empty when it is not known. */
  readonly email: string;
  readonly isBusy: boolean;
}

/** The three steps to the first customer's file, in place of the manager page. */
export class StartCard {
  readonly #card = element('intakeLoginPrompt');

  /**
   * The markup has to be in place before the loop, because the keys of actions may be ids of
   * buttons that it creates.
   */
  constructor(actions: Readonly<Record<string, () => unknown>>) {
    this.#card.innerHTML = cardMarkup().text;
    for (const [id, act] of Object.entries(actions)) element(id).addEventListener('click', act);
  }

  get isShown(): boolean {
    return this.#card.classList.contains('show');
  }

  show(on: boolean): void {
    this.#card.classList.toggle('show', on);
  }

  draw({ steps, errors, email, isBusy }: StartCardParts): void {
    // Asked before anything is redrawn: hiding or disabling the pressed button can take the focus
    // away, and the card would then no longer contain it.
    const hadFocus = this.#card.contains(document.activeElement);
    for (const [index, name] of (Object.keys(ITEMS) as StepName[]).entries()) {
      drawStep(element(ITEMS[name]), index + 1, steps[name], errors[name]?.());
    }
    // Has to follow the loop, which has just written the plain text into the same paragraph. An
    // empty email leaves that text standing.
    if (email && steps.login.state === 'done') {
      element(ITEMS.login).querySelector('p')!.textContent = t('intake.start.loginDoneAs', { email });
    }
    // A save step in state "later", as with unreadable settings, also counts as waiting, so the
    // copy buttons stay disabled then.
    const waitsForSave = steps.save.state !== 'done';
    for (const id of ['intakeStepSaveDefault', 'intakeStepSavePick']) allow(id, !isBusy);
    for (const id of ['intakeStepCopyPick', 'intakeStepCopyLater']) {
      allow(id, !isBusy && !waitsForSave);
      element(id).title = waitsForSave ? t('intake.start.copyWaitSave') : '';
    }
    // The button that was pressed has gone with its step, or rests while it works.
    if (hadFocus && !isBusy) this.#card.querySelector<HTMLElement>('[data-state=current] .btn:enabled')?.focus();
  }
}

function drawStep(item: HTMLElement, number: number, { state, text, path = '' }: Step, error = ''): void {
  const part = (name: string) => item.querySelector<HTMLElement>(`.${name}`)!;
  item.dataset['state'] = state;
  part('no').textContent = state === 'done' ? '✓' : String(number);
  part('desc').textContent = t(text);
  part('path').hidden = path === '';
  part('path').querySelector('span')!.textContent = path;
  const isOpen = state === 'current' || state === 'todo';
  part('err-text').hidden = !isOpen || error === '';
  part('err-text').textContent = error;
  part('acts').hidden = !isOpen;
  part('acts')
    .querySelector('.btn')!
    .classList.toggle('primary', state === 'current');
}

function allow(id: string, on: boolean): void {
  element<HTMLButtonElement>(id).disabled = !on;
}

function cardMarkup(): Markup {
  return html`
    <div class="start-card">
      <h2 data-i18n="intake.start.title"></h2>
      <p data-i18n="intake.start.sub"></p>
      <ol>
        ${step(ITEMS.login, 'intake.start.loginName', { intakeLoginBtn: 'intake.loginButton' })}
        ${step(ITEMS.save, 'intake.start.saveName', {
          intakeStepSaveDefault: 'intake.start.useThisFolder',
          intakeStepSavePick: 'intake.start.pickOtherFolder',
        })}
        ${step(
          ITEMS.copy,
          'intake.start.copyName',
          { intakeStepCopyPick: 'intake.start.pickFolder', intakeStepCopyLater: 'intake.start.later' },
          html` <small data-i18n="intake.start.optional"></small>`,
        )}
      </ol>
      <p data-i18n="intake.start.withoutLogin"></p>
    </div>`;
}

/** Its buttons by id, each with the key of its text. */
function step(id: string, name: string, buttons: Readonly<Record<string, string>>, remark?: Markup): Markup {
  // drawStep finds these parts by class and expects each to exist. The description must stay the
  // first paragraph of the item, since draw looks for the first "p" to name the signed-in user.
  return html`
    <li class="step" id="${id}">
      <span class="no"></span>
      <div>
        <h3><span data-i18n="${name}"></span>${remark}</h3>
        <p class="desc"></p>
        <div class="path"><i class="ic ic-folder"></i><span class="lines"></span></div>
        <p class="err-text" role="alert"></p>
        <div class="acts">
          ${Object.entries(buttons).map(([button, text]) => html`<button type="button" class="btn" id="${button}" data-i18n="${text}"></button>`)}
        </div>
      </div>
    </li>`;
}
