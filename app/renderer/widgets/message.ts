import { messageOf } from '../../shared/errors.ts';
import { t } from '../i18nRenderer.ts';
import { Dialog } from './Dialog.ts';
import { makeWayForFiles } from './fileDrop.ts';
import { html } from './markup.ts';

export interface Message {
  /** One message under an id at a time: a new one takes the place of the one still open. */
  readonly id: string;
  readonly title: string;
  readonly text: string;
  readonly button: string;
  /** One of the `--z-…` layers. */
  readonly layer?: string;
}

/** Says something in a small window that goes by its button, Escape, or a click beside it. */
export function showMessage({ id, title, text, button, layer = '--z-dialog' }: Message): void {
  const dialog: Dialog = new Dialog({
    id,
    title,
    body: html`<p class="lines">${text}</p>`,
    buttons: html`<button type="button" class="btn primary" data-close>${button}</button>`,
    small: true,
    layer,
    closesOutside: true,
    onClose: () => dialog.remove(),
  });
  makeWayForFiles(dialog.element, () => dialog.close());
  dialog.open();
}

/** Says why nothing came of what the user has asked for under that name, above whatever window is open. */
export function showFailure(title: string, error: unknown): void {
  showMessage({ id: 'failureMessage', title, text: messageOf(error), button: t('settings.confirm') });
}
