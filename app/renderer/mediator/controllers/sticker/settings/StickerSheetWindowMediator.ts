/*
 * Shows and stores the settings of sticker sheets, leaving loading, filling and reading to the
 * base class. What it adds is its own general page with four margins, and listeners that copy a
 * margin to the opposite side while the user types. The margin inputs are written by hand but take
 * their ids from the shared id table, which is how the base class fills and reads them like the
 * other fields.
 */
import { stickerSheetFields } from '../../../../../shared/settings/stickers.ts';
import { t } from '../../../../i18nRenderer.ts';
import type { Dialog, DialogTab } from '../../../../widgets/Dialog.ts';
import { element } from '../../../../widgets/element.ts';
import { divider, form, row, stack } from '../../../../widgets/form.ts';
import { html, type Markup } from '../../../../widgets/markup.ts';
import type { ScreenOptions } from '../../../ScreenMediator.ts';
import { sizeField } from '../../common/SizeChoice.ts';
import { StickerWindowMediator } from './StickerWindowMediator.ts';

/**
 * Each name completes both a key of the id table and a text key, as 'Left' gives marginLeft in
 * either.
 */
const SIDES = ['Left', 'Right', 'Top', 'Bottom'] as const;

/** The settings of sticker sheets, on which one sticker repeats. */
export class StickerSheetWindowMediator extends StickerWindowMediator<typeof stickerSheetFields> {
  /**
   * Here cutlineOffset is among the keys that are set even when the record lacks them, unlike in
   * the die-cut window.
   */
  protected override readonly alwaysShown = [
    'autoDownloadPdf',
    'cutlineOffset',
    'registerMarkEnabled',
    'registerMarkType',
    'kissCutEnabled',
  ] as const;

  constructor(options: ScreenOptions) {
    super(options, {
      prefix: 'stkrSheet',
      texts: 'stickerSheetSettings',
      record: 'sticker_sheet_nesting_options',
      customSizes: 'sticker_sheet_custom_sizes',
      profile: 'stickerSheet',
      fields: stickerSheetFields,
    });
  }

  override async _save(): Promise<void> {
    const options = this.recordToSave();
    // With null the user has already been told the reason, and nothing is written.
    if (options) await this.saveAll({ sticker_sheet_nesting_options: options }, 'stickerSheetSettings');
  }

  protected override build(): Dialog {
    const dialog = super.build();
    // Usable only after super.build, when the inputs exist.
    const margin = (side: (typeof SIDES)[number]) => element<HTMLInputElement>(this.pages.ids[`margin${side}`]);
    // The copying goes one way, from left to right and from top to bottom. Typing 3 on the left
    // makes the right 3 too; typing 5 on the right afterwards leaves the left at 3, so uneven
    // margins are entered in that order.
    for (const [side, opposite] of [['Left', 'Right'] as const, ['Top', 'Bottom'] as const]) {
      margin(side).addEventListener('input', () => {
        // A value set from code fires no input event, so filling in a stored record does not
        // overwrite its right and bottom margins.
        margin(opposite).value = margin(side).value;
      });
    }
    return dialog;
  }

  protected override tabs(cutLines: DialogTab): DialogTab[] {
    return [
      { id: 'general', label: t('stickerSettings.tabGeneral'), body: this.#generalPage() },
      cutLines,
      this.pages.registerMarks(),
      this.pages.outputLayers(),
    ];
  }

  #generalPage(): Markup {
    return form(
      this.pages.folder('OutputPath', 'stickerSheetSettings.outputPath', 'stickerSheetSettings.outputPlaceholder'),
      divider,
      row(t('stickerSheetSettings.outputSize'), sizeField(this.sizeOptions), this.pages.id('SizePreset')),
      row(t('stickerSheetSettings.marginLabel'), this.#margins()),
      ...this.pages.at('gap'),
      row('', html`<p class="hint">${t('stickerSheetSettings.gapHint')}</p>`),
      divider,
      this.profile.html(),
      divider,
      ...this.pages.at('general'),
    );
  }

  #margins(): Markup {
    // The step of 0.5 and the minimum of 0 guide the browser's input only; reading the value does
    // not enforce them.
    const fields = SIDES.map(
      (side) => html`<label class="line"><span>${t(`stickerSheetSettings.margin${side}`)}</span>
        <input class="field" type="number" min="0" step="0.5" id="${this.pages.ids[`margin${side}`]}"></label>`,
    );
    const hint = t('stickerSheetSettings.marginHint');
    return stack(html`<div class="margins">${fields}</div>`, html`<p class="hint">${hint}</p>`);
  }
}
