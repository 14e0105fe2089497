/*
 * Draws the group of model radios and guards a change to a heavier model with a question. page
 * gives the markup, bind attaches the listeners once that markup is in the document, and accept
 * remembers the checked radio. The remembered radio is what #choose falls back to, so accept has
 * to run again whenever code, rather than the user, changes the choice.
 */
import { LIGHTEST_MODEL } from '../../../../../shared/sticker/backgroundModels.ts';
import { type TextKey, t } from '../../../../i18nRenderer.ts';
import { confirm } from '../../../../widgets/confirm.ts';
import { explained, form, radio, row, stack } from '../../../../widgets/form.ts';
import { html, type Markup } from '../../../../widgets/markup.ts';

/**
 * An entry with isComing is listed but disabled, so for now a click can pick only LIGHTEST_MODEL.
 */
const MODELS: readonly { value: string; name: string; text: TextKey; isComing?: true }[] = [
  { value: LIGHTEST_MODEL, name: LIGHTEST_MODEL, text: 'stickerSettings.modelFastest' },
  { value: 'u2net', name: 'u2net', text: 'stickerSettings.modelFast', isComing: true },
  { value: 'isnet-general-use', name: 'isnet', text: 'stickerSettings.modelBalanced', isComing: true },
  { value: 'birefnet-general-lite', name: 'birefnet-lite', text: 'stickerSettings.modelHigh', isComing: true },
  { value: 'birefnet-general', name: 'birefnet', text: 'stickerSettings.modelBest', isComing: true },
];

/** The models that take the background off; a heavy one is taken only after a question. */
export class ModelChoice {
  readonly #name: string;
  #accepted: HTMLInputElement | undefined;

  /** `name` is that of the group of radio buttons. */
  constructor(name: string) {
    this.#name = name;
  }

  page(): Markup {
    const choices = MODELS.map(({ value, name, text, isComing = false }) =>
      radio(this.#name, value, explained(name, t(text)), { disabled: isComing }),
    );
    const hint = html`<p class="hint">${t('stickerSettings.modelDownloadHint')}</p>`;
    return form(row(t('stickerSettings.rembgModel'), stack(...choices, hint)));
  }

  bind(): void {
    // Setting checked from code fires no change event, so putting a radio back in #choose does not
    // start #choose again.
    for (const radio of this.#radios()) radio.addEventListener('change', () => void this.#choose(radio));
  }

  /** What is chosen now comes back when the user shrinks from another one. */
  accept(): void {
    this.#accepted = this.#radios().find(({ checked }) => checked);
  }

  async #choose(radio: HTMLInputElement): Promise<void> {
    if (radio.value !== LIGHTEST_MODEL) {
      // The old choice returns before the question is asked, so a read of the form while it is
      // open, or after a no, finds the accepted model. Going from LIGHTEST_MODEL to
      // 'isnet-general-use' shows the former until yes, then the latter.
      if (this.#accepted) this.#accepted.checked = true;
      const isWanted = await confirm({
        id: 'modelWarning',
        facts: html`${t('stickerSettings.modelWarningTitle')}`,
        message: t('stickerSettings.modelWarningBody'),
        yes: t('thumb.deleteYes'),
        no: t('thumb.deleteNo'),
      });
      if (!isWanted) return;
      radio.checked = true;
    }
    this.accept();
  }

  #radios(): HTMLInputElement[] {
    // Looked up anew at each call, since page only returns markup and the elements exist later.
    return [...document.querySelectorAll<HTMLInputElement>(`input[name="${this.#name}"]`)];
  }
}
