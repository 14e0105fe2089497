import { Dialog } from './Dialog.ts';
import { html, type Markup } from './markup.ts';

export interface Question {
  /** One question under an id at a time: a new one takes the place of the one still open. */
  readonly id: string;
  readonly message: string;
  readonly yes: string;
  readonly no: string;
  /** Ids of the two buttons. */
  readonly yesId?: string;
  readonly noId?: string;
  /** Yes destroys something. */
  readonly danger?: boolean;
  /** What the question is about, in a line above it. */
  readonly facts?: Markup;
  /** A choice that goes with yes, below the question. */
  readonly choice?: Markup;
}

/** Asks in a small window. Escape and a click beside the window mean no. */
export async function confirm(question: Question): Promise<boolean> {
  return (await ask(question)) !== null;
}

/** Answers null for no, and for yes the window as the user left it: it is gone from the page, but its choice can be read. */
export function ask({ id, message, yes, no, yesId, noId, danger, facts, choice }: Question) {
  return new Promise<HTMLElement | null>((resolve) => {
    const dialog = new Dialog({
      id,
      title: message,
      body: html`<div class="ask">${facts && html`<p>${facts}</p>`}<strong class="question">${message}</strong>${choice}</div>`,
      buttons: html`
        <button type="button" class="btn" data-close id="${noId ?? `${id}No`}">${no}</button>
        <button type="button" class="btn ${danger ? 'danger' : 'primary'}" data-yes id="${yesId ?? `${id}Yes`}">${yes}</button>`,
      small: true,
      plain: true,
      layer: '--z-dialog',
      closesOutside: true,
      onClose: () => {
        dialog.remove();
        resolve(null);
      },
    });
    const button = dialog.element.querySelector<HTMLElement>('[data-yes]')!;
    button.addEventListener('click', () => {
      resolve(dialog.element); // The first answer counts, whatever closing says afterwards.
      dialog.close();
    });
    dialog.open();
    if (!danger && !choice) button.focus();
  });
}
