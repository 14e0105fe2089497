import type { SettingsKey } from '../../../../shared/settingsRecords.ts';
import { t } from '../../../i18nRenderer.ts';
import type { Controllers } from '../../AppMediator.ts';

interface GuideRow {
  readonly settings: SettingsKey;
  readonly field?: string;
  readonly title?: string;
  readonly sub: string;
  readonly open: (screens: Controllers) => unknown;
}

/** The setting without which a screen cannot start its work, and the window where it is made. */
const GUIDE_MENUS: Readonly<Record<string, GuideRow>> = {
  'keyring-irregular': {
    settings: 'hotfolder',
    sub: 'hotfolderGuide.subFreeform',
    open: ({ settingsMediator }) => settingsMediator?.open(),
  },
  'keyring-sheet': {
    settings: 'hotfolder-sheet',
    sub: 'hotfolderGuide.subSheet',
    open: ({ sheetNestSettingsMediator }) => sheetNestSettingsMediator?.open(),
  },
  'sticker-diecut': {
    settings: 'hotfolder-sticker',
    sub: 'hotfolderGuide.subDieCut',
    open: ({ stickerSettingsMediator }) => stickerSettingsMediator?.openFreecut(),
  },
  // The sticker sheet takes its parts from the die-cut hot folder.
  'sticker-sheet': {
    settings: 'hotfolder-sticker',
    sub: 'hotfolderGuide.subStickerSheet',
    open: ({ stickerSettingsMediator }) => stickerSettingsMediator?.openFreecut(),
  },
  preprocess: {
    settings: 'preprocess_options',
    field: 'outputPath',
    title: 'hotfolderGuide.titlePreprocess',
    sub: 'hotfolderGuide.subPreprocess',
    open: ({ preprocessSettingsMediator }) => preprocessSettingsMediator?.open(),
  },
};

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
      if (this.#menu) GUIDE_MENUS[this.#menu]?.open(this.#getMediators());
    });
  }

  async refresh(menu: string): Promise<void> {
    this.#latest += 1;
    const call = this.#latest;
    const row = GUIDE_MENUS[menu];
    const isEmpty = row !== undefined && (await isFieldEmpty(row));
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
    const row = menu && GUIDE_MENUS[menu];
    if (!row) return;
    title.dataset['i18n'] = row.title ?? 'hotfolderGuide.title';
    title.textContent = t(title.dataset['i18n']);
    sub.textContent = t(row.sub);
  }
}

/** A setting that cannot be read counts as made: the card must not send the user to something that is in order. */
async function isFieldEmpty({ settings, field = 'hotFolderPath' }: GuideRow): Promise<boolean> {
  try {
    const record = (await window.qk.invoke('settings:load', settings)) as Record<string, unknown> | null;
    return String(record?.[field] ?? '').trim() === '';
  } catch (error) {
    console.warn(`[Guide] The settings "${settings}" could not be read:`, error);
    return false;
  }
}
