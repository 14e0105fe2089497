import { SerialQueue } from '../../../../shared/serial.ts';
import type { SettingsKey, SettingsRecords } from '../../../../shared/settingsRecords.ts';
import { type KeyPart, t } from '../../../i18nRenderer.ts';
import type { Dialog } from '../../../widgets/Dialog.ts';
import { ScreenMediator } from '../../ScreenMediator.ts';
import { notify, saveRecord, whyNotSaved } from './settingsWindow.ts';

/** Without the saved values after so long, the user is told that they are on their way. */
const READING_MS = 1000;

/** Base of a screen's settings window. */
export abstract class SettingsWindowMediator extends ScreenMediator {
  protected dialog!: Dialog;
  /** Records are read and saved one after another: an answer that comes late would replace newer values. */
  readonly #records = new SerialQueue();
  /** The menu on which the window was asked for, until its values are there. */
  #askedOn: string | null = null;

  /** Builds the window, hidden, in the current language. */
  protected abstract build(): Dialog;

  /** Reads the saved records into the form. What can't be read leaves it as it is. */
  abstract _loadSettings(): Promise<void>;

  protected whenOpened(): void {}

  override init(): void {
    this.dialog = this.build();
    void this.#load();
  }

  /** Opens the window as soon as the saved values are there: they would replace what is changed before. */
  open(): void {
    if (this.dialog.isOpen) return;
    const isOnItsWay = this.#askedOn !== null;
    this.#askedOn = this.screens.leftMenuMediator.activeMenu();
    if (!isOnItsWay) void this.#openWithValues();
  }

  close(): void {
    this.dialog.close();
  }

  async #openWithValues(): Promise<void> {
    const late = setTimeout(() => notify(t('settings.reading')), READING_MS);
    const { dialog } = this;
    await this.#load();
    if (dialog !== this.dialog) await this.#load(); // Built anew in another language.
    clearTimeout(late);
    const isWanted = this.#askedOn === this.screens.leftMenuMediator.activeMenu();
    this.#askedOn = null;
    if (isWanted) this.#show();
  }

  #load(): Promise<void> {
    return this.#records.run(() => this._loadSettings());
  }

  #show(): void {
    this.dialog.open();
    this.whenOpened();
  }

  /** A folder on the network may take seconds to answer: what is changed while the form is saved would be lost. */
  protected hold(on: boolean): void {
    const { element } = this.dialog;
    const button = element.querySelector<HTMLButtonElement>('footer .primary')!;
    button.disabled = on;
    element.querySelector<HTMLElement>('.window-body')!.inert = on;
    if (!on && document.activeElement === document.body) button.focus(); // It had the focus until it was disabled.
  }

  /** One after the other; fails with the first that is refused. */
  protected async save(records: Partial<SettingsRecords>): Promise<void> {
    this.hold(true);
    try {
      await this.#records.run(async () => {
        for (const [key, record] of Object.entries(records)) await saveRecord(key as SettingsKey, record);
      });
    } finally {
      this.hold(false);
    }
  }

  /** Saves the records and closes the window; otherwise it stays as it is. Tells the user either way. */
  protected async saveAll(
    records: Partial<SettingsRecords>,
    texts: KeyPart<'', '.saveFailed'> & KeyPart<'', '.saved'>,
  ): Promise<boolean> {
    try {
      await this.save(records);
    } catch (error) {
      notify(whyNotSaved(error, t(`${texts}.saveFailed`)), 'error');
      return false;
    }
    this.close();
    notify(t(`${texts}.saved`));
    return true;
  }

  _recreateModal(): void {
    const { isOpen: wasOpen, tab } = this.dialog;
    this.dialog.remove();
    this.init();
    this.dialog.showTab(tab);
    if (wasOpen) this.open();
  }
}
