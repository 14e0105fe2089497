import type { Dialog } from '../../../widgets/Dialog.ts';
import { ScreenMediator } from '../../ScreenMediator.ts';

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

  _recreateModal(): void {
    const wasOpen = this.dialog.isOpen;
    this.dialog.remove();
    this.init();
    if (wasOpen) this.open();
  }
}
