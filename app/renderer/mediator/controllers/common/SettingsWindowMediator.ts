import type { SettingsKey, SettingsRecords } from '../../../../shared/settingsRecords.ts';
import { type KeyPart, t } from '../../../i18nRenderer.ts';
import type { Dialog } from '../../../widgets/Dialog.ts';
import { ScreenMediator } from '../../ScreenMediator.ts';
import { notify, saveRecord, whyNotSaved } from './settingsWindow.ts';

/** Base of a screen's settings window. It is there at once, with the last values; the saved ones follow. */
export abstract class SettingsWindowMediator extends ScreenMediator {
  protected dialog!: Dialog;

  /** Builds the window, hidden, in the current language. */
  protected abstract build(): Dialog;

  /** Reads the saved records into the form. */
  abstract _loadSettings(): Promise<void>;

  override init(): void {
    this.dialog = this.build();
    void this._loadSettings();
  }

  open(): void {
    void this._loadSettings();
    this.dialog.open();
  }

  close(): void {
    this.dialog.close();
  }

  /** Saves one record after the other and closes the window; otherwise it stays as it is. Tells the user either way. */
  protected async saveAll(
    records: Partial<SettingsRecords>,
    texts: KeyPart<'', '.saveFailed'> & KeyPart<'', '.saved'>,
  ): Promise<boolean> {
    try {
      for (const [key, record] of Object.entries(records)) await saveRecord(key as SettingsKey, record);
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
