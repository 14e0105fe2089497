/*
 * Carries what both sticker windows share: building the dialog, filling it from a stored record
 * and reading it back into one. build makes the widgets, binds them and shows the defaults;
 * _loadSettings later reads the record, keeps it in #loaded and shows it. On saving, a subclass
 * calls recordToSave, which lays the fields over #loaded, so values without a field survive.
 * Subclasses supply the tabs, the fields that are always set and the writing itself.
 */
import { type FormOf, formContent, storedContent, valuesOf } from '../../../../../shared/settings/fields.ts';
import type { SettingsRecords } from '../../../../../shared/settingsRecords.ts';
import { overPrintOfMode } from '../../../../../shared/sticker/stickerCutNames.ts';
import { t } from '../../../../i18nRenderer.ts';
import { Dialog, type DialogTab } from '../../../../widgets/Dialog.ts';
import { element } from '../../../../widgets/element.ts';
import { fillFields, readFieldsThere } from '../../../../widgets/formValues.ts';
import { html } from '../../../../widgets/markup.ts';
import type { ScreenOptions } from '../../../ScreenMediator.ts';
import { letFolderBeChosen } from '../../common/folderButton.ts';
import { OutputProfileWidget } from '../../common/OutputProfileWidget.ts';
import { SettingsWindowMediator } from '../../common/SettingsWindowMediator.ts';
import { SizeChoice, type SizeChoiceOptions } from '../../common/SizeChoice.ts';
import { loadRecord, notify } from '../../common/settingsWindow.ts';
import { CutNameFields } from './CutNameFields.ts';
import { checkedCutNames, layersToSave, otherLayersOf, type StickerFields, valuesToSave } from './stickerForm.ts';
import { StickerPages, type StickerProduct } from './stickerPages.ts';

type StickerRecord = SettingsRecords['sticker_nesting_options' | 'sticker_sheet_nesting_options'];

/** The settings window of a sticker product: sheet, cut lines, register marks, and the layers of the output. */
export abstract class StickerWindowMediator<Table extends StickerFields> extends SettingsWindowMediator {
  protected readonly pages: StickerPages<Table>;
  protected readonly sizeOptions: SizeChoiceOptions;
  /**
   * Assigned in build, not in the constructor, so nothing may use it before the dialog is built.
   */
  protected profile!: OutputProfileWidget;
  readonly #product: StickerProduct<Table>;
  readonly #cutNames: CutNameFields;
  #sizes!: SizeChoice;
  /** The record as it was read last: what no field shows is carried on. */
  #loaded: StickerRecord | null = null;

  constructor(options: ScreenOptions, product: StickerProduct<Table>) {
    super(options);
    this.#product = product;
    // Made in the constructor because initialisers and tabs of the subclasses already need the
    // ids.
    this.pages = new StickerPages(product);
    this.sizeOptions = { prefix: product.prefix, texts: product.texts, record: product.customSizes };
    this.#cutNames = new CutNameFields(product.prefix);
  }

  /** The tabs, in their order. */
  protected abstract tabs(cutLines: DialogTab): DialogTab[];

  /** The fields that follow the record even where it says nothing. */
  protected abstract readonly alwaysShown: readonly (keyof Table)[];

  /** Stores what the window shows; what is wrong with it is told and nothing stored. */
  abstract _save(): Promise<void>;

  override init(): void {
    // build assigns profile, so the window has to be built by the time this returns; the next line
    // would otherwise fail on undefined.
    super.init();
    void this.profile.refresh(false);
  }

  protected override whenOpened(): void {
    void this.profile.onOpen();
  }

  override async _loadSettings(): Promise<void> {
    try {
      await this.loadFolder();
      const record: StickerRecord | null = await loadRecord(this.#product.record);
      // The user's own sizes must be in the list before show selects one, or a stored custom size
      // would not be there to select.
      await this.#sizes.addStoredSizes();
      // Set only once all reading has succeeded: after a failure the previous record stays and the
      // fields are not refilled from a new one.
      this.#loaded = record;
      this.show(record);
    } catch (error) {
      console.warn('[Sticker settings] The saved settings could not be read:', error);
    }
  }

  /** Fills in the hot folder, where the window has one. */
  protected async loadFolder(): Promise<void> {}

  protected override build(): Dialog {
    const { texts, profile, fields } = this.#product;
    const saveId = this.pages.id('Save');
    // Comes before the dialog, because the tabs of the subclasses call profile.html() while the
    // body is made.
    this.profile = new OutputProfileWidget({
      product: profile,
      idPrefix: this.pages.id('Icc'),
      hint: t('settings.iccHintSticker'),
      statusMissing: 'settings.iccStatusMissingSticker',
      statusChanged: 'settings.iccStatusChanged',
    });
    const dialog = new Dialog({
      id: this.pages.id('SettingsModal'),
      title: t(`${texts}.title`),
      body: this.tabs(this.pages.cutLines(this.#cutNames)),
      buttons: html`
        <button type="button" class="btn" data-close>${t(`${texts}.cancel`)}</button>
        <button type="button" class="btn primary" id="${saveId}">${t(`${texts}.save`)}</button>`,
    });
    // From here on the elements exist, so widgets can be bound and ids looked up.
    this.profile.bind();
    this.#cutNames.bind();
    this.#sizes = new SizeChoice(this.sizeOptions);
    letFolderBeChosen(this.pages.id('BrowseOutputPath'), this.pages.id('OutputPath'));
    element(saveId).addEventListener('click', () => void this._save());
    // Change events bubble, so one listener on the dialog serves every field in it, including
    // those of the subclass pages.
    dialog.element.addEventListener('change', ({ target }) => {
      if ((target as HTMLElement).id === this.pages.id('RegisterMarkTypeCircle')) this.#proposeDiameter();
      this.#showDependentFields();
    });
    // Gives each field of the table its starting value. show(null) alone would not do, as it sets
    // only the keys in alwaysShown and leaves the rest untouched.
    fillFields<FormOf<Table>>(this.pages.ids, formContent(fields, null));
    this.show(null);
    return dialog;
  }

  protected show(record: StickerRecord | null): void {
    const { fields } = this.#product;
    // An empty stored path does not wipe what the field already holds.
    if (record?.outputPath) this.#field('OutputPath').value = record.outputPath;
    // A key missing from the record leaves its field alone unless alwaysShown names it, so a
    // partial record does not blank the form.
    fillFields(this.pages.ids, storedContent(fields, record, this.alwaysShown));
    const { width, height } = valuesOf<StickerFields>(fields, record);
    this.#sizes.select(width, height);
    this.#cutNames.show(record);
    const { marks, image } = otherLayersOf(record);
    this.#field('MarkLayer').value = marks;
    this.#field('ImageLayer').value = image;
    // Filling from code fires no change event, so the groups have to be shown or hidden
    // explicitly.
    this.#showDependentFields();
  }

  /** Null when the cut lines' names cannot be used: then the user has been told why. */
  protected recordToSave() {
    const { fields, record } = this.#product;
    // The order of the spreads matters: the record gives the base and the fields that are present
    // overrule it. Turned round, the stored values would win over what the user typed.
    const form = { ...formContent(fields, this.#loaded), ...readFieldsThere(this.pages.ids) } as FormOf<Table>;
    const values = valuesToSave(fields, form);
    const typed = this.#cutNames.read();
    const layers = { marks: this.#field('MarkLayer').value, image: this.#field('ImageLayer').value };
    // The loaded record is passed for its kiss cut name, which is kept when the kiss cut is off
    // and the typed name is faulty.
    const names = checkedCutNames(typed, layers, values.kissCutEnabled, this.#loaded);
    if ('key' in names) {
      // Only a fault has a key, so this tells it from a pair of names. Its tab is opened before
      // the focus is set, since a field on a hidden tab cannot take it.
      this.dialog.showTab('cutline');
      this.#cutNames.focus(names.field);
      notify(t(names.key), 'error');
      return null;
    }
    // Later keys overrule earlier ones, so the checked names and the rebuilt layers stand over
    // anything of the same key in the spreads.
    return {
      type: record,
      outputPath: this.#field('OutputPath').value,
      ...values,
      ...this.profile.valuesForSave(this.#loaded),
      dieCutSpotName: names.die,
      kissCutSpotName: names.kiss,
      overPrint: overPrintOfMode(typed.mode),
      layers: layersToSave(layers, names),
      savedAt: new Date().toISOString(),
    };
  }

  /** A sheet that had no round marks, or the smallest, starts with ones that cameras find. */
  #proposeDiameter(): void {
    const diameter = this.#field('RegisterMark');
    // An empty field counts as 0, since Number('') is 0. So '', '0' and '5' become 10, while 4 or
    // 6 is taken as the user's own choice and stays.
    if ([0, 5].includes(Number(diameter.value)) || !Number.isFinite(Number(diameter.value))) diameter.value = '10';
  }

  #showDependentFields(): void {
    const isOn = (name: string) => this.#field(name).checked;
    // Hides without clearing, so the values in a hidden group are still read when saving.
    const showIf = (on: boolean, ...names: string[]) => {
      for (const name of names) this.#field(name).hidden = !on;
    };
    const marks = isOn('RegisterMarkEnabled');
    showIf(isOn('KissCutEnabled'), 'KissCutGroup', 'KissNameGroup');
    showIf(marks, 'MarkTypes');
    // Each mark group needs both switches: with marks on and the circle chosen, CircleMarks shows
    // and LineMarks hides; with marks off, both hide whatever the type.
    showIf(marks && isOn('RegisterMarkTypeL'), 'LineMarks');
    showIf(marks && isOn('RegisterMarkTypeCircle'), 'CircleMarks');
  }

  #field(name: string): HTMLInputElement {
    return element<HTMLInputElement>(this.pages.id(name));
  }
}
