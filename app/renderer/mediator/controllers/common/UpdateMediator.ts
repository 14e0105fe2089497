import type { Notifications } from '../../../../shared/mediator/events.ts';
import { type TextKey, t } from '../../../i18nRenderer.ts';
import { build, html } from '../../../widgets/markup.ts';
import { ScreenMediator } from '../../ScreenMediator.ts';

interface Chip {
  /** In the language of the moment. */
  readonly message: () => string;
  readonly button: TextKey;
  readonly channel: 'update:download' | 'update:install';
  readonly disabled?: boolean;
}

/** The chip in the header that tells of a new version; the application finds and downloads it by itself. */
export class UpdateMediator extends ScreenMediator {
  /** Held from its first filling until the user closes it. */
  #chip: HTMLElement | null = null;
  #message = () => '';

  respondToUpdateAvailable(update: Notifications['UpdateAvailable'] | undefined): void {
    if (!update) return;
    const { version, currentVersion } = update;
    this.#fill({
      message: () => t('update.newVersion', { version, currentVersion }),
      button: 'update.downloading',
      channel: 'update:download',
      disabled: true,
    });
  }

  respondToUpdateProgress(progress: Notifications['UpdateProgress'] | undefined): void {
    if (!progress || !this.#chip) return;
    const bar =
      this.#chip.querySelector('.bar') ?? this.#chip.appendChild(build(html`<span class="bar"><i></i></span>`));
    bar.querySelector('i')!.style.width = `${Math.round(progress.percent || 0)}%`;
  }

  respondToUpdateDownloaded(update: Notifications['UpdateDownloaded'] | undefined): void {
    if (!update) return;
    this.#fill({
      message: () => t('update.downloaded', { version: update.version }),
      button: 'update.restart',
      channel: 'update:install',
    });
  }

  respondToUpdateError(failure: Notifications['UpdateError'] | undefined): void {
    console.warn('[Update]', failure?.error);
    const button = this.#chip?.querySelector<HTMLButtonElement>('#updateActionBtn');
    if (!button?.disabled) return;
    caption(button, 'update.download');
    button.disabled = false;
  }

  respondToLanguageChanged(): void {
    this.#writeMessage();
  }

  #fill({ message, button, channel, disabled = false }: Chip): void {
    const chip = this.#chip ?? document.getElementById('updateChip') ?? pinnedChip();
    this.#chip = chip;
    const action = build<HTMLButtonElement>(
      html`<button type="button" class="btn sm ${!disabled && 'primary'}" id="updateActionBtn"></button>`,
    );
    caption(action, button);
    const close = build(
      html`<button type="button" class="icon-btn sm sign ic-close" id="updateCloseBtn" title="${t('common.close')}" aria-label="${t('common.close')}">×</button>`,
    );
    action.disabled = disabled;
    action.addEventListener('click', () => {
      window.qk.invoke(channel).catch((error: unknown) => console.warn('[Update]', error));
      if (channel !== 'update:download') return;
      caption(action, 'update.downloading');
      action.disabled = true;
    });
    close.addEventListener('click', () => {
      chip.hidden = true;
      chip.replaceChildren();
      this.#chip = null;
    });
    chip.replaceChildren(build(html`<span class="cut"></span>`), action, close);
    chip.hidden = false;
    this.#message = message;
    this.#writeMessage();
  }

  #writeMessage(): void {
    const line = this.#chip?.querySelector('.cut');
    if (!this.#chip || !line) return;
    line.textContent = this.#message();
    this.#chip.title = this.#message();
  }
}

/** With its key, so that the page translates it. */
function caption(button: HTMLElement, key: TextKey): void {
  button.dataset['i18n'] = key;
  button.textContent = t(key);
}

/** For a page without a header. */
function pinnedChip(): HTMLElement {
  const chip = build(html`<span class="update-chip pinned" id="updateChip"></span>`);
  document.body.append(chip);
  return chip;
}
