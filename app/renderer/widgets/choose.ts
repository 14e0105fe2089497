import { Dialog } from './Dialog.ts';
import { html, type Markup } from './markup.ts';

export interface Choosing<Answer extends string> {
  /** One question under an id at a time: a new one takes the place of the one still open. */
  readonly id: string;
  readonly title: string;
  readonly body: Markup;
  /** The buttons by what they answer; the last one is the primary one and has the focus. */
  readonly answers: Readonly<Record<Answer, string>>;
  readonly cancel: string;
  /** The last answer goes over a warning. */
  readonly warns?: boolean;
}

/** Asks what to do. Answers null for Cancel, Escape and a click beside the window. */
export function choose<Answer extends string>(question: Choosing<Answer>): Promise<Answer | null> {
  const { id, title, body, answers, cancel, warns } = question;
  return new Promise((resolve) => {
    const labels = Object.entries<string>(answers);
    const kindOf = (index: number) => index === labels.length - 1 && (warns ? 'warn' : 'primary');
    const dialog = new Dialog({
      id,
      title,
      body: html`<div class="ask">${body}</div>`,
      buttons: html`
        <button type="button" class="btn" data-close>${cancel}</button>
        ${labels.map(
          ([answer, label], index) =>
            html`<button type="button" class="btn ${kindOf(index)}" data-answer="${answer}">${label}</button>`,
        )}`,
      small: true,
      layer: '--z-dialog',
      closesOutside: true,
      onClose: () => {
        dialog.remove();
        resolve(null);
      },
    });
    const buttons = [...dialog.element.querySelectorAll<HTMLElement>('[data-answer]')];
    for (const button of buttons) {
      button.addEventListener('click', () => {
        resolve(button.dataset['answer'] as Answer); // The first answer counts, whatever closing says afterwards.
        dialog.close();
      });
    }
    dialog.open();
    buttons.at(-1)?.focus();
  });
}
