import { Dialog } from './Dialog.ts';
import { html } from './markup.ts';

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
}

/** Asks in a small window. Escape and a click beside the window mean no. */
export function confirm({ id, message, yes, no, yesId, noId, danger }: Question): Promise<boolean> {
  return new Promise((resolve) => {
    const dialog = new Dialog({
      id,
      title: message,
      body: html`<strong class="question">${message}</strong>`,
      buttons: html`
        <button type="button" class="btn" data-close id="${noId ?? `${id}No`}">${no}</button>
        <button type="button" class="btn ${danger ? 'danger' : 'primary'}" data-yes id="${yesId ?? `${id}Yes`}">${yes}</button>`,
      small: true,
      plain: true,
      layer: '--z-dialog',
      closesOutside: true,
      onClose: () => {
        dialog.remove();
        resolve(false);
      },
    });
    dialog.element.querySelector('[data-yes]')!.addEventListener('click', () => {
      resolve(true); // The first answer counts, whatever closing says afterwards.
      dialog.close();
    });
    dialog.open();
  });
}
