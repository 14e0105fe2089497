/*
 * Owns one window for each sticker screen and passes the calls on to them. init has to run before
 * a window is opened, as it prepares both.
 */
import { config } from '../../../../../shared/mediator/Config.ts';
import { ScreenMediator, type ScreenOptions } from '../../../ScreenMediator.ts';
import { DieCutWindowMediator } from './DieCutWindowMediator.ts';
import { StickerSheetWindowMediator } from './StickerSheetWindowMediator.ts';

/** The settings windows of the two sticker screens. */
export class StickerSettingsMediator extends ScreenMediator {
  readonly #dieCut: DieCutWindowMediator;
  readonly #sheet: StickerSheetWindowMediator;

  constructor(options: ScreenOptions) {
    super(options);
    this.#dieCut = new DieCutWindowMediator(options);
    this.#sheet = new StickerSheetWindowMediator(options);
  }

  override init(): void {
    this.#dieCut.init();
    this.#sheet.init();
  }

  /** The window of the sticker screen that is shown. */
  open(): void {
    // Any value other than 'sheet', also an unset one, leads to the die-cut window.
    if (config.currentStickerSubtab === 'sheet') this.#sheet.open();
    else this.openFreecut();
  }

  openFreecut(): void {
    this.#dieCut.open();
  }

  /**
   * Closes the die-cut window alone; the sheet window has closeSheet.
   */
  close(): void {
    this.#dieCut.close();
  }

  closeSheet(): void {
    this.#sheet.close();
  }

  /**
   * Both are made anew, whichever screen is shown.
   */
  _recreateModal(): void {
    this.#dieCut._recreateModal();
    this.#sheet._recreateModal();
  }
}
