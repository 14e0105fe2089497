/*
 * Runs the settings window of customer intake, from reading the stored record to checking and
 * saving the form. Each change in the form refreshes what depends on it. Saving reads the form
 * once, checks it field by field, and stores it only if the window is still open and no other save
 * has replaced this one. Most checks wait for an answer from outside the window, so the form being
 * saved is kept as a token and compared after waiting. After a successful save the waiting export
 * work is nudged and the parent is told.
 */
import type { OutlinePathStatus } from '../../../../../shared/channels/index.ts';
import type { CustomerIntakeRecord } from '../../../../../shared/settingsRecords.ts';
import { t } from '../../../../i18nRenderer.ts';
import { Dialog } from '../../../../widgets/Dialog.ts';
import { element } from '../../../../widgets/element.ts';
import { fillFields, readFields } from '../../../../widgets/formValues.ts';
import { html } from '../../../../widgets/markup.ts';
import { letFolderBeChosen } from '../../common/folderButton.ts';
import { OutputProfileWidget } from '../../common/OutputProfileWidget.ts';
import { SettingsWindowMediator } from '../../common/SettingsWindowMediator.ts';
import { loadRecord, notify } from '../../common/settingsWindow.ts';
import { askAboutFolder } from '../askAboutFolder.ts';
import { showDependentFields } from './dependentFields.ts';
import { type ExportFolder, findFault } from './exportFolders.ts';
import {
  FIELD_IDS,
  foldersOf,
  formOf,
  holdsOriginals,
  type IntakeForm,
  isValidRetentionDays,
  recordOf,
} from './intakeForm.ts';
import { intakePages, wayOfFiles } from './intakePages.ts';

/**
 * Links each export folder to the form field that holds its path, which is also where a fault is
 * shown.
 */
const FOLDER_FIELDS = { printCopy: 'printCopyPath', impose: 'imposePath', outline: 'outlinePath' } as const;

/** The settings of customer intake: what happens to a customer's file from its arrival to the print folder. */
export class IntakeSettingsMediator extends SettingsWindowMediator {
  /**
   * Set by build(), so nothing may use it before the window is built; init() needs it right after
   * super.init().
   */
  #profile!: OutputProfileWidget;
  /** The record as it was read last. */
  #loaded: CustomerIntakeRecord | null = null;
  /** Whether the engine makes outlined copies: asked at each opening, and nothing is locked before it answers. */
  #outlineSupport = Promise.resolve(true);
  /**
   * The last answer as a plain value, because the dependent fields are refreshed at every input
   * and can't wait for the promise.
   */
  #lacksOutlines = false;
  /** On its way to be saved. Closing the window calls it off, even when it is opened again at once. */
  #saved: IntakeForm | null = null;

  override init(): void {
    super.init();
    void this.#profile.refresh(false);
  }

  protected override whenOpened(): void {
    // Drops a save left over from an earlier opening: its form no longer matches, so it stops
    // before storing. The hold it may have left is released next.
    this.#saved = null;
    this.hold(false);
    void this.#profile.onOpen();
    // A failed request counts as not supported. As the catch sits on the stored promise, neither
    // the refresh below nor a later save has to handle a rejection.
    this.#outlineSupport = window.qk.invoke('intake:outline:supported').catch(() => false);
    void this.#outlineSupport.then((isSupported) => {
      this.#lacksOutlines = !isSupported;
      this.#showDependentFields();
    });
  }

  override async _loadSettings(): Promise<void> {
    try {
      const record = await loadRecord('customer_intake');
      this.#loaded = record;
      this.#show(record);
    } catch (error) {
      // When reading fails, the fields and #loaded stay as they were.
      console.warn('[Intake settings] The saved settings could not be read:', error);
    }
  }

  /** Stores what the window shows, unless something is wrong with it: then the first fault is told at its field. */
  async _save(): Promise<void> {
    const form = readFields(FIELD_IDS);
    // The form object itself is the token of this save; #isStillWanted() compares by identity, not
    // by content.
    this.#saved = form;
    this.hold(true);
    try {
      // The checks may take a while, so whether the save is still wanted is asked once more right
      // before storing. The finally releases the hold on every way out, also after a refusal or an
      // error.
      if ((await this.#canBeSaved(form)) && this.#isStillWanted(form)) await this.#store(form);
    } finally {
      this.hold(false);
    }
  }

  #isStillWanted(form: IntakeForm): boolean {
    return this.dialog.isOpen && this.#saved === form;
  }

  protected override build(): Dialog {
    // The order matters here: the widget goes into the body of the dialog, so it comes first,
    // while bind() and the lookups by id need the dialog's elements and come after it.
    this.#profile = new OutputProfileWidget({
      product: 'intake',
      idPrefix: 'stgIntakeIcc',
      hint: t('intakeSettings.iccHint'),
      summary: t('intakeSettings.iccSummary'),
      detailsLabel: t('intakeSettings.details'),
      statusMissing: 'intakeSettings.iccStatusMissing',
      statusChanged: 'settings.iccStatusChanged',
    });
    const dialog = new Dialog({
      id: 'intakeSettingsModal',
      title: t('intakeSettings.title'),
      lead: wayOfFiles(),
      body: intakePages(this.#profile),
      buttons: html`
        <button type="button" class="btn" data-close>${t('intakeSettings.cancel')}</button>
        <button type="button" class="btn primary" id="stgIntakeSave">${t('intakeSettings.save')}</button>`,
    });
    this.#profile.bind();
    letFolderBeChosen('stgBrowseIntakeSavePath', FIELD_IDS.savePath);
    letFolderBeChosen('stgBrowseIntakePrintCopyPath', FIELD_IDS.printCopyPath);
    letFolderBeChosen('stgBrowseIntakeImposePath', FIELD_IDS.imposePath);
    letFolderBeChosen('stgBrowseIntakeOutlinePath', FIELD_IDS.outlinePath);
    element('stgClearIntakePrintCopyPath').addEventListener('click', () => {
      fillFields(FIELD_IDS, { printCopyPath: '' });
      // Setting a value from code fires no input event in the DOM, so the refresh is called by
      // hand.
      this.#showDependentFields();
    });
    element('stgIntakeSave').addEventListener('click', () => void this._save());
    // Both events bubble up to the dialog, so one pair of listeners covers all fields, whether
    // typed into or switched.
    for (const type of ['input', 'change']) dialog.element.addEventListener(type, () => this.#showDependentFields());
    // Fills the window from an empty record, so that it is in a consistent state before the stored
    // one has been read.
    this.#show(null);
    return dialog;
  }

  #show(record: CustomerIntakeRecord | null): void {
    const { savePath, ...others } = formOf(record);
    // A record without a save path leaves that field as it stands, while all others are
    // overwritten.
    fillFields(FIELD_IDS, savePath ? { savePath, ...others } : others);
    this.#showDependentFields();
  }

  #showDependentFields(): void {
    showDependentFields(readFields(FIELD_IDS), this.#lacksOutlines);
  }

  /**
   * Goes through the checks in a fixed order and ends at the first fault. The folders for export
   * are optional: the print copy is checked only if a path is given, imposing and outlines only if
   * they are switched on.
   */
  async #canBeSaved(form: IntakeForm): Promise<boolean> {
    // The outline folder is taken out because it is sent as dir, with the other folders beside it,
    // in a request of its own further down.
    const { outlinePath: dir, ...folders } = foldersOf(form);
    if (!folders.savePath) return this.#refuse('savePath', t('intakeSettings.pathRequired'));
    if (!(await this.#canReceive(form, folders.savePath))) return false;
    if (holdsOriginals(form) && !isValidRetentionDays(form.discardRetentionDays))
      return this.#refuse('discardRetentionDays', t('intakeSettings.retentionDaysInvalid'));
    if (folders.printCopyPath && !(await this.#canBeUsed(form, 'printCopy'))) return false;
    if (form.imposeSend) {
      if (!folders.imposePath) return this.#refuse('imposePath', t('intakeSettings.imposePathRequired'));
      if (!(await this.#canBeUsed(form, 'impose'))) return false;
    }
    if (!form.outlineCopy) return true;
    // Support matters only when outlines are newly switched on. If the record had them on already,
    // the other settings can still be saved with an engine that lacks them.
    if (this.#loaded?.outlineCopy !== true && !(await this.#outlineSupport))
      return this.#refuse('outlineCopy', t('intakeSettings.outlineUnsupported'));
    if (!form.outlineSeparate) return true;
    if (!dir) return this.#refuse('outlinePath', t('intakeSettings.outlinePathRequired'));
    // A failed request is turned into an error status, so that it takes the same way through
    // #canBeUsed() as a folder with a fault.
    const found = await window.qk
      .invoke('intake:outlinePath:check', { dir, ...folders })
      .catch(() => ({ status: 'error', error: 'unknown' }) as const);
    return this.#canBeUsed(form, 'outline', found);
  }

  /** What is received makes its folder by itself, so that may be missing, or out of reach for now. */
  async #canReceive(form: IntakeForm, path: string): Promise<boolean> {
    const found = await askAboutFolder('intake:printCopyPath:check', path);
    const isFile = found.status === 'not_dir' || (found.status === 'error' && found.error === 'not_dir');
    // Only a path that is a file or not absolute is refused; any other answer, such as a missing
    // folder, passes.
    if (!isFile && found.status !== 'not_absolute') return true;
    // Ends without a message, since the window was closed or another save has begun while the
    // answer was awaited.
    if (!this.#isStillWanted(form)) return false;
    return this.#refuse('savePath', t(`intakeSettings.savePath${isFile ? 'NotDir' : 'NotAbsolute'}`));
  }

  /**
   * The outline folder comes with its answer in checked; for the others it is asked for here. The
   * same request serves any folder, whatever its name says.
   */
  async #canBeUsed(form: IntakeForm, folder: ExportFolder, checked?: OutlinePathStatus): Promise<boolean> {
    const field = FOLDER_FIELDS[folder];
    const path = foldersOf(form)[field];
    const found = checked ?? (await askAboutFolder('intake:printCopyPath:check', path));
    if (found.status === 'ok') return true;
    if (!this.#isStillWanted(form)) return false;
    this.#reveal(field);
    // An answer other than 'ok' is not yet a refusal: if findFault() returns nothing, the folder
    // is accepted after all.
    const fault = await findFault(folder, path, found);
    return fault ? this.#refuse(field, fault.message) : true;
  }

  async #store(form: IntakeForm): Promise<void> {
    // Others write into the record too, perhaps while the window was open.
    const stored = await loadRecord('customer_intake').catch(() => this.#loaded);
    // The form is laid over the record as it was just read, or over the one from opening if that
    // fails, so that what others wrote meanwhile is taken into account.
    const record = recordOf(form, stored, this.#profile.valuesForSave(stored));
    // If saving fails, nothing is retried and the parent is not told.
    if (!(await this.saveAll({ customer_intake: record }, 'intakeSettings'))) return;
    if (record.printCopyPath) askInPassing('intake:printCopy:retryNow');
    if (record.imposeSend) askInPassing('intake:imposeSend:retryNow');
    // Asked without a condition, unlike the two above, so it also runs when outlines have just
    // been switched off.
    askInPassing('intake:outline:apply');
    this.parent.notification('IntakeSettingsSaved');
  }

  /**
   * Returns the literal false, so a check can tell the fault and end in one statement. The tab is
   * brought up before the focus is set, because an element that is not rendered can't take it.
   */
  #refuse(field: keyof IntakeForm, message?: string): false {
    if (message) notify(message, 'error');
    this.hold(false);
    this.#reveal(field);
    element(FIELD_IDS[field]).focus();
    return false;
  }

  #reveal(field: keyof IntakeForm): void {
    // A field outside any page has no tab, and then nothing is switched.
    const tab = element(FIELD_IDS[field]).closest<HTMLElement>('[data-page]')?.dataset['page'];
    if (tab && tab !== this.dialog.tab) this.dialog.showTab(tab);
  }
}

/** For work that would be done later in any case. */
function askInPassing(
  request: 'intake:printCopy:retryNow' | 'intake:imposeSend:retryNow' | 'intake:outline:apply',
): void {
  // Not awaited: the settings are already stored, and a failure here only leaves a warning in the
  // console.
  window.qk.invoke(request).catch((error: unknown) => console.warn(`[Intake settings] ${request}:`, error));
}
