/*
 * Decides whether customer intake shows the manager page or the start card, and runs the steps of
 * that card. Entering reads the settings and then opens one of the two; a sign-in completed while
 * the screen is chosen does the same. Clicks on the steps go through `#runStep`, which reads the
 * settings again after a change and opens the manager page once all is done. The direct intake
 * mediator is told of each switch, as its strip shares the content area.
 */
import { hotFolderOf } from '../../../../../shared/hotFolder.ts';
import type { CustomerIntakeRecord } from '../../../../../shared/settingsRecords.ts';
import { t } from '../../../../i18nRenderer.ts';
import { closeManagerView, openManagerView } from '../../../../widgets/managerView.ts';
import { ScreenMediator } from '../../../ScreenMediator.ts';
import { logFeatureUsage } from '../../../usage.ts';
import { loadRecord, saveRecord } from '../../common/settingsWindow.ts';
import { askAboutFolder } from '../askAboutFolder.ts';
import { copyErrorText } from '../copyErrorText.ts';
import { StartCard, type StepErrors } from './StartCard.ts';
import { canReceive, type IntakeStartSetup, isAllDone, type Progress, startSteps } from './startSteps.ts';

const COPY_LATER_KEY = 'qk.intakeStart.printCopyLater';

/**
 * The way into customer intake. Where files can be received, the web service's manager page is laid over the content
 * area; until then, a card leads to it in three steps.
 */
export class CustomerIntakeMediator extends ScreenMediator {
  #card!: StartCard;
  /**
   * Signing in can also happen from other screens; without this flag it would open intake there.
   */
  #isChosen = false;
  /** Counts entering and leaving: settings that are read too late open nothing any more. */
  #entry = 0;
  /** There was no place for customers' files yet: then the folder for print copies is asked for too. */
  #isNewInstallation = false;
  /**
   * Kept in `localStorage`, so the choice to do it later still holds after a restart.
   */
  #isCopyPutOff = false;
  /** As the card shows it. */
  #setup: IntakeStartSetup | null = null;
  #errors: StepErrors = {};
  #isBusy = false;
  /**
   * Where the manager page was last placed, for the observer to compare with.
   */
  #managerCorner = { x: 0, y: 0 };

  override init(): void {
    this.#isCopyPutOff = localStorage.getItem(COPY_LATER_KEY) === '1';
    this.#card = new StartCard({
      intakeLoginBtn: () => this.screens.mainTopMenuMediator.logIn(),
      intakeStepSaveDefault: () => this.#runStep(() => this.#useSuggestedFolder()),
      intakeStepSavePick: () => this.#runStep(() => this.#chooseFolder('save', 'savePath')),
      intakeStepCopyPick: () => this.#runStep(() => this.#chooseCopyFolder()),
      intakeStepCopyLater: () => this.#runStep(() => this.#putCopyOff()),
    });
    window.qk.on('qk:auth:complete', ({ user }) => {
      if (user && this.#isChosen) void this.#route();
    });
    // The side bar can be folded away, and cards come and go above the content.
    new ResizeObserver(() => {
      // The observer reports changes of size, but the page is placed again only if its corner has
      // moved. A change of width alone with the same corner leaves it as it is.
      const { x, y } = contentCorner();
      const hasMoved = x !== this.#managerCorner.x || y !== this.#managerCorner.y;
      if (hasMoved && this.screens.directIntakeMediator.isManagerOpen) this.#placeManagerView();
    }).observe(contentArea());
  }

  startupEnter(): void {
    this.#isChosen = true;
    this.notification('MenuChangedToCustomerIntake');
    void this.#route();
  }

  enter(): void {
    logFeatureUsage('intake_enter');
    this.startupEnter();
  }

  leave(): void {
    this.#isChosen = false;
    // Makes a `#route` that is still waiting for settings give up, so that it can't lay the
    // manager page over another screen.
    this.#entry += 1;
    this.hideLoginPrompt();
    closeManagerView();
    this.screens.directIntakeMediator.leave();
  }

  openView(): void {
    this.hideLoginPrompt();
    // Has to come before the placing: it shows the strip, whose height is then kept free below the
    // page. A hidden strip would count as 0 and be covered.
    this.screens.directIntakeMediator.setManagerOpen(true);
    this.#placeManagerView();
  }

  /** Without a setup the card says that the settings can't be read. */
  showLoginPrompt(setup: IntakeStartSetup | null): void {
    closeManagerView();
    this.screens.directIntakeMediator.setManagerOpen(false);
    this.#card.show(true);
    this.#draw(setup);
  }

  hideLoginPrompt(): void {
    this.#card.show(false);
  }

  respondToIntakeSettingsSaved(): void {
    // A step that does nothing but report a change, which makes `#runStep` read the settings anew
    // and leave the card if all is done.
    if (this.#card.isShown) void this.#runStep(async () => true);
  }

  respondToLoggedOut(): void {
    this.#drawAgain();
  }

  respondToLanguageChanged(): void {
    this.#drawAgain();
  }

  async #route(): Promise<void> {
    this.#entry += 1;
    const entry = this.#entry;
    const setup = await this.#loadSetup();
    // The user has left or entered again during the reading; the newer call decides.
    if (entry !== this.#entry) return;
    // Unreadable settings don't keep a signed-in user out. Without sign-in the card is shown, with
    // `null` as its setup.
    if (!setup && this.#progress(null).isSignedIn) return this.openView();
    // Set before `#openWhenDone`, which reads it through `#progress`. It stays set when the save
    // folder is chosen, so the step for copies is still asked for afterwards.
    if (setup && !canReceive(setup)) this.#isNewInstallation = true;
    if (!this.#openWhenDone(setup)) this.showLoginPrompt(setup);
  }

  #openWhenDone(setup: IntakeStartSetup | null): boolean {
    if (!isAllDone(this.#progress(setup))) return false;
    // From now on this counts as set up, and a later entry doesn't ask for the copy folder on this
    // account.
    this.#isNewInstallation = false;
    this.openView();
    return true;
  }

  #progress(setup: IntakeStartSetup | null): Progress {
    return {
      isSignedIn: this.screens.mainTopMenuMediator.moxtrelConnected,
      setup,
      asksForCopy: this.#isNewInstallation && !this.#isCopyPutOff,
    };
  }

  async #loadSetup(): Promise<IntakeStartSetup | null> {
    try {
      // All three are needed: if one read fails, the whole setup is `null`.
      const [intake, hotfolder, suggested] = await Promise.all([
        loadRecord('customer_intake'),
        loadRecord('hotfolder'),
        window.qk.invoke('intake:suggestedFolder'),
      ]);
      // A record or path that isn't there becomes an empty string, and so does one made of blanks.
      return {
        savePath: (intake?.savePath ?? '').trim(),
        printCopyPath: (intake?.printCopyPath ?? '').trim(),
        hotfolder: hotFolderOf(hotfolder),
        suggested,
      };
    } catch (error) {
      console.warn('[customer-intake] 설정 읽기 실패:', error);
      return null;
    }
  }

  #placeManagerView(): void {
    // Noted at each placing, so the observer reacts to moves after this one.
    this.#managerCorner = contentCorner();
    openManagerView({ ...this.#managerCorner, bottom: this.screens.directIntakeMediator.stripInset() });
  }

  #draw(setup: IntakeStartSetup | null): void {
    // Remembered so that `#drawAgain` can follow a change of language, sign-in or busy state
    // without reading the settings.
    this.#setup = setup;
    this.#card.draw({
      steps: startSteps(this.#progress(setup)),
      errors: this.#errors,
      email: String(this.screens.mainTopMenuMediator.currentUser?.email ?? ''),
      isBusy: this.#isBusy,
    });
  }

  #drawAgain(): void {
    if (this.#card.isShown) this.#draw(this.#setup);
  }

  /** One step at a time. Each answers whether it has changed anything. */
  async #runStep(step: () => Promise<boolean>): Promise<void> {
    // A click during a running step is dropped, not queued.
    if (this.#isBusy) return;
    this.#isBusy = true;
    this.#drawAgain();
    // A step that throws counts as one without a change, so the card becomes usable again.
    const hasChanged = await step().catch((error: unknown) => {
      console.warn('[customer-intake] 시작하기 단계 실패:', error);
      return false;
    });
    // Reset before the check below, because the card may be gone by now and the next step must
    // still be able to start.
    this.#isBusy = false;
    if (!this.#card.isShown) return;
    const setup = hasChanged ? await this.#loadSetup() : this.#setup;
    // Asked a second time, as the user may have left while the settings were read.
    if (this.#card.isShown && !this.#openWhenDone(setup)) this.#draw(setup);
  }

  /**
   * Checks the suggested folder, creates it if it is missing, and saves the path only after an
   * `ok`. Any other result leaves the settings alone and puts the reason at the step.
   */
  async #useSuggestedFolder(): Promise<boolean> {
    delete this.#errors.save;
    const folder = this.#setup?.suggested;
    if (!folder) return false;
    let answer = await askAboutFolder('intake:printCopyPath:check', folder);
    if (answer.status === 'missing') answer = await askAboutFolder('intake:printCopyPath:create', folder);
    if (answer.status === 'ok') return this.#save('save', { savePath: folder });
    // For the status `error` the reason lies in its own field; otherwise the status itself is the
    // reason.
    const code = answer.status === 'error' ? answer.error : answer.status;
    this.#errors.save = () => t('intake.start.folderError', { why: copyErrorText(code) });
    return false;
  }

  /**
   * Closing the dialog without a choice changes nothing and leaves no error, not even the one from
   * an earlier try.
   */
  async #chooseFolder(step: 'save' | 'copy', field: 'savePath' | 'printCopyPath'): Promise<boolean> {
    delete this.#errors[step];
    const folder = await window.qk.invoke('fs:openDialog', t(`intake.start.${step}Name`));
    return folder ? this.#save(step, { [field]: folder }) : false;
  }

  /**
   * The retry is not awaited and its failure is ignored: the folder is saved either way.
   */
  async #chooseCopyFolder(): Promise<boolean> {
    const isSaved = await this.#chooseFolder('copy', 'printCopyPath');
    // Copies that wait for a folder need not wait for their next try.
    if (isSaved) window.qk.invoke('intake:printCopy:retryNow').catch(() => undefined);
    return isSaved;
  }

  async #putCopyOff(): Promise<boolean> {
    this.#isCopyPutOff = true;
    localStorage.setItem(COPY_LATER_KEY, '1');
    // Counts as a change although no setting was written: `#progress` no longer asks for the copy
    // folder, which may complete the steps.
    return true;
  }

  /** Others write into the record too: what they have changed meanwhile stays. */
  async #save(step: 'save' | 'copy', change: Partial<CustomerIntakeRecord>): Promise<boolean> {
    try {
      const stored = await loadRecord('customer_intake');
      const savedAt = new Date().toISOString();
      // The order matters: `change` overrides what was stored, and `savedAt` is new in any case.
      // With no stored record the spread adds nothing and `type` still marks the new one.
      await saveRecord('customer_intake', { ...stored, type: 'customer_intake', ...change, savedAt });
      return true;
    } catch (error) {
      console.warn('[customer-intake] 설정 저장 실패:', error);
      // A function, so the text follows the language at the time of drawing.
      this.#errors[step] = () => t('intake.start.saveFailed');
      return false;
    }
  }
}

/**
 * The element has to be in the page before `init` runs, since the observer is attached to it
 * there.
 */
function contentArea(): HTMLElement {
  return document.querySelector<HTMLElement>('.content-body')!;
}

/**
 * Measured from the corner of the window and rounded to whole pixels, so a shift from 240.1 to
 * 240.3 doesn't count as a move.
 */
function contentCorner(): { x: number; y: number } {
  const { left, top } = contentArea().getBoundingClientRect();
  return { x: Math.round(left), y: Math.round(top) };
}
