import { t } from '../../../i18nRenderer.ts';
import type { Controllers } from '../../Controllers.ts';
import type { Guide } from '../../Screen.ts';
import { screenOf } from '../../screens.ts';

/** The card above a screen that has no folder to work with yet. */
export class HotfolderGuide {
  readonly #getMediators: () => Controllers;
  #menu: string | null = null;
  /** Counts every call that decides about the card: a settings read that answers later has no say any more. */
  #latest = 0;

  constructor({ getMediators }: { getMediators: () => Controllers }) {
    this.#getMediators = getMediators;
  }

  /** The menu whose card is shown. */
  get menu(): string | null {
    return this.#menu;
  }

  init(): void {
    document.getElementById('hotfolderGuideOpen')?.addEventListener('click', () => {
      if (this.#menu) screenOf(this.#menu)?.guide?.open(this.#getMediators());
    });
  }

  async refresh(menu: string): Promise<void> {
    this.#latest += 1;
    const call = this.#latest;
    const guide = screenOf(menu)?.guide;
    const isEmpty = guide !== undefined && (await isFieldEmpty(guide));
    if (call === this.#latest) this.#show(isEmpty ? menu : null);
  }

  hide(): void {
    this.#latest += 1;
    this.#show(null);
  }

  retranslate(): void {
    this.#show(this.#menu);
  }

  #show(menu: string | null): void {
    const card = document.getElementById('hotfolderGuide');
    const title = document.getElementById('hotfolderGuideTitle');
    const sub = document.getElementById('hotfolderGuideSub');
    if (!card || !title || !sub) return;
    this.#menu = menu;
    card.hidden = menu === null;
    const guide = menu && screenOf(menu)?.guide;
    if (!guide) return;
    const key = guide.title ?? 'hotfolderGuide.title';
    title.dataset['i18n'] = key;
    title.textContent = t(key);
    sub.textContent = t(guide.sub);
  }
}

/** A setting that cannot be read counts as made: the card must not send the user to something that is in order. */
async function isFieldEmpty({ settings, field = 'hotFolderPath' }: Guide): Promise<boolean> {
  try {
    const record = (await window.qk.invoke('settings:load', settings)) as Record<string, unknown> | null;
    return String(record?.[field] ?? '').trim() === '';
  } catch (error) {
    console.warn(`[Guide] The settings "${settings}" could not be read:`, error);
    return false;
  }
}
