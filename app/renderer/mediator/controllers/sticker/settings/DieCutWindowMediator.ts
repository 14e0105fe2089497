/*
 * Shows the die-cut settings and stores them together with the hot folder. Building goes through
 * the base class, which calls tabs for the markup and show(null) for the first fill; only then are
 * the folder button and the model radios bound. Loading fills the hot folder first and the other
 * fields after it. Saving checks the hot folder, lets the base class turn the fields into a
 * record, writes both records in one call and, only if that succeeds, notifies the parent and asks
 * for the queued stickers again.
 */
import { dieCutFields } from '../../../../../shared/settings/stickers.ts';
import type { DieCutOptionsRecord, HotFolderSetting } from '../../../../../shared/settingsRecords.ts';
import { t } from '../../../../i18nRenderer.ts';
import type { Dialog, DialogTab } from '../../../../widgets/Dialog.ts';
import { element } from '../../../../widgets/element.ts';
import { divider, form, row } from '../../../../widgets/form.ts';
import type { ScreenOptions } from '../../../ScreenMediator.ts';
import { letFolderBeChosen } from '../../common/folderButton.ts';
import { sizeField } from '../../common/SizeChoice.ts';
import { loadIfReadable, notify } from '../../common/settingsWindow.ts';
import { ModelChoice } from './ModelChoice.ts';
import { StickerWindowMediator } from './StickerWindowMediator.ts';

/** The settings of die-cut stickers. Both sticker products take their parts from the hot folder that is chosen here. */
export class DieCutWindowMediator extends StickerWindowMediator<typeof dieCutFields> {
  /**
   * When a record lacks one of these keys, its field is still set, to the usual value; fields not
   * named here keep what they show.
   */
  protected override readonly alwaysShown = [
    'autoDownloadPdf',
    'skipNestingConfirm',
    'registerMarkEnabled',
    'registerMarkType',
    'kissCutEnabled',
    'rembgModel',
  ] as const;
  /**
   * Field initialisers run after the base constructor returns, so pages exists here. build uses
   * this field, so it must not be called from that constructor.
   */
  readonly #models = new ModelChoice(this.pages.ids.rembgModel);

  constructor(options: ScreenOptions) {
    super(options, {
      prefix: 'stkr',
      texts: 'stickerSettings',
      record: 'sticker_nesting_options',
      customSizes: 'sticker_custom_sizes',
      profile: 'freecut',
      fields: dieCutFields,
    });
  }

  override async _save(): Promise<void> {
    const hotFolderPath = this.#hotFolder.value;
    // The trimmed text is only tested: a path of blanks is refused, while a usable one is stored
    // exactly as typed. This comes before the other fields are read, so a missing folder is told
    // ahead of a fault in the cut names.
    if (!hotFolderPath.trim()) {
      this.dialog.showTab('general');
      element(this.pages.id('BrowseHotFolder')).focus();
      notify(t('stickerSettings.hotfolderRequired'), 'error');
      return;
    }
    const options = this.recordToSave();
    // Null means that recordToSave has already told the user what is wrong.
    if (!options) return;
    // Both records carry the same time of saving.
    const { savedAt } = options;
    const hotFolder: HotFolderSetting = {
      type: 'hotfolder-sticker',
      hotFolderPath,
      enabled: true,
      autoStart: true,
      savedAt,
    };
    const records = { 'hotfolder-sticker': hotFolder, sticker_nesting_options: options };
    // Without a successful save nobody is notified, so no listener acts on a folder that was not
    // stored.
    if (!(await this.saveAll(records, 'stickerSettings'))) return;
    this.parent.notification('HotfolderSettingsSaved', { key: 'hotfolder-sticker' });
    this.tellApplication('HOTFOLDER.GET_STICKER_QUEUED_LIST', { receive: 'HOTFOLDER.RECEIVE_STICKER_QUEUED_LIST' });
  }

  protected override build(): Dialog {
    const dialog = super.build();
    // These lookups by id need the elements that super.build has made, hence the order.
    letFolderBeChosen(this.pages.id('BrowseHotFolder'), this.pages.id('HotFolder'));
    this.#models.bind();
    return dialog;
  }

  protected override show(record: DieCutOptionsRecord | null): void {
    super.show(record);
    // The base class has just set the radios from the record, so the checked one becomes the model
    // to return to when a question is declined.
    this.#models.accept();
  }

  protected override async loadFolder(): Promise<void> {
    const stored = await loadIfReadable('hotfolder-sticker');
    // With no record or an empty path the field keeps its present text.
    if (stored?.hotFolderPath) this.#hotFolder.value = stored.hotFolderPath;
  }

  protected override tabs(cutLines: DialogTab): DialogTab[] {
    // Runs while super.build is still putting the dialog together, so it may only return markup
    // and not look up elements. The id 'general' is the one _save opens when the hot folder is
    // missing.
    return [
      { id: 'general', label: t('stickerSettings.tabGeneral'), body: this.#generalPage() },
      cutLines,
      { id: 'rembg', label: t('stickerSettings.tabRembg'), body: this.#models.page() },
      this.pages.registerMarks(),
      this.pages.outputLayers(),
    ];
  }

  #generalPage() {
    return form(
      this.pages.folder('HotFolder', 'stickerSettings.hotfolderPath', 'stickerSettings.hotfolderPlaceholder'),
      this.pages.folder('OutputPath', 'stickerSettings.outputPath', 'stickerSettings.outputPlaceholder'),
      divider,
      row(t('stickerSettings.stickerBoardSize'), sizeField(this.sizeOptions), this.pages.id('SizePreset')),
      ...this.pages.at('sheet'),
      divider,
      this.profile.html(),
      divider,
      ...this.pages.at('general'),
    );
  }

  get #hotFolder(): HTMLInputElement {
    return element<HTMLInputElement>(this.pages.id('HotFolder'));
  }
}
