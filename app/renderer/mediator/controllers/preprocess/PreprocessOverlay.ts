import { element } from '../../../widgets/element.ts';
import { html } from '../../../widgets/markup.ts';
import { coverPage } from '../../../widgets/pageCover.ts';

/** After this time without an answer the user may close the overlay. */
const SILENCE_MS = 120_000;

/** Covers the window while Illustrator prepares files: their states would change under the user's hands. */
export class PreprocessOverlay {
  #silence: ReturnType<typeof setTimeout> | undefined;

  bind(): void {
    this.#wayOut.querySelector('button')!.addEventListener('click', () => this.hide());
  }

  get isShown(): boolean {
    return this.#element.classList.contains('active');
  }

  show(): void {
    this.#element.classList.add('active');
    coverPage(this, true);
    this.heard();
  }

  hide(): void {
    clearTimeout(this.#silence);
    this.#element.classList.remove('active');
    coverPage(this, false);
  }

  /** Illustrator has answered: the time after which it counts as silent begins again. */
  heard(): void {
    clearTimeout(this.#silence);
    this.#wayOut.hidden = true;
    if (!this.isShown) return;
    this.#silence = setTimeout(() => {
      this.#wayOut.hidden = false;
      this.#wayOut.querySelector('button')!.focus();
    }, SILENCE_MS);
  }

  say(text: string): void {
    const line = this.#element.querySelector('p')!;
    delete line.dataset['i18n']; // From here on the run says what stands there.
    line.innerHTML = html`<span class="mark">●</span> ${text}`.text;
  }

  detail(text: string): void {
    this.#element.querySelector('small')!.textContent = text;
  }

  get #element(): HTMLElement {
    return element('preprocessSpinnerOverlay');
  }

  get #wayOut(): HTMLElement {
    return this.#element.querySelector('.silent')!;
  }
}
