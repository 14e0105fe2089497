import { config } from '../../../../shared/mediator/Config.ts';
import type { Notifications } from '../../../../shared/mediator/events.ts';
import type { NestingConfirmation, NestingResult } from '../../../../shared/nest/nestingResult.ts';
import { t } from '../../../i18nRenderer.ts';
import { joinPath } from '../../../paths.ts';
import { elementIfThere } from '../../../widgets/element.ts';
import { showMessage } from '../../../widgets/message.ts';
import { Spinner } from '../../../widgets/Spinner.ts';
import { showToast } from '../../../widgets/toast.ts';
import { ScreenMediator } from '../../ScreenMediator.ts';
import type { PartList } from '../common/PartList.ts';
import { CompletionWindow } from './CompletionWindow.ts';
import { resultWarnings } from './completionFigures.ts';
import { showDownloadProgress } from './DownloadToast.ts';
import { diagnoseNoParts, NO_PARTS_TEXTS } from './noParts.ts';
import { loadSkipConfirm, saveSkipConfirm } from './skipConfirm.ts';

/** Time for the application to stop drawing into a folder that is about to go. */
const LAST_DRAWING_MS = 500;

/** Warnings of a sheet that is accepted without a question: there are names to read, and no other place to find them. */
const WARNINGS_MS = 10_000;

/**
 * A nesting as the user sees it: Start, the seconds it takes, the finished sheet, and the answer to it. The window
 * has two of these controllers; the first one that finds the Start button does all of it.
 */
export class ProductNestMediator extends ScreenMediator {
  readonly #spinner = new Spinner({ dot: 'red' });
  /** Only there in the controller that has the Start button. */
  #completion: CompletionWindow | undefined;
  /** The jobs whose results were shown: a page that is loaded just as a job ends may hear of it twice. */
  readonly #heardJobs = new Set<string>();
  /** The next sheet may get the folder of the one that is going. */
  #discarded = Promise.resolve();

  override init(): void {
    const start = elementIfThere('startNesting');
    if (!start || start.dataset['bound']) return;
    start.dataset['bound'] = 'true';
    start.addEventListener('click', () => void this.#start());
    this.#completion = new CompletionWindow({
      confirmed: (result, asksNoMore) => {
        if (asksNoMore) void saveSkipConfirm(result, true);
        this.#confirm(result);
      },
      cancelled: (result) => {
        this.#discarded = this.#discard(result);
      },
    });
    this.tellApplication('TellNestingAgain');
  }

  showSettingsButton(): void {
    elementIfThere('settingsBtn')?.classList.remove('hidden');
  }

  respondToNestingProgress(): void {
    // A page that was loaded again in the middle of a run knows nothing of it yet.
    if (this.#completion && !this.#spinner.isShown) this.#spinner.show('nest.progressRunning');
  }

  async respondToNestingComplete(result: NestingResult): Promise<void> {
    if (!this.#completion || this.#heardJobs.has(result.jobId)) return;
    this.#heardJobs.add(result.jobId);
    // Without its cut ink a sheet is worth a look, whoever wants to see none.
    if (!result.lacksCutInk && (await loadSkipConfirm(result))) {
      this.#confirm(result);
      const warnings = resultWarnings(result);
      if (warnings.length > 0) showToast(warnings.join(' '), 'error', WARNINGS_MS);
    } else {
      this.#spinner.say(t('nest.loadingResult'), 'green');
      this.#completion.open(result);
    }
    this.#spinner.hide();
  }

  respondToNestingError({ jobId, userMessage }: Notifications['NestingError']): void {
    if (!this.#completion) return;
    // A sheet that could not be delivered says nothing of the job that was started after it.
    if (!this.#heardJobs.has(jobId)) this.#spinner.hide();
    if (!userMessage) return;
    showMessage({
      id: 'nestErrorPopup',
      title: t('nesting.errorTitle'),
      text: userMessage,
      button: t('settings.confirm'),
      layer: '--z-error',
    });
  }

  respondToR2DownloadProgress(progress: Notifications['R2DownloadProgress']): void {
    showDownloadProgress(progress);
  }

  respondToLanguageChanged(): void {
    this.#completion?.retranslate();
  }

  async #start(): Promise<void> {
    const detail = { mode: 'free' };
    window.logFeatureUsage('nest_click', { detail });
    const list = this.#activeList();
    const groupedItems = list.getGroupedItems();
    if (Object.keys(groupedItems).length === 0) {
      tellWhyNothingStarts(list);
      return;
    }
    window.logFeatureUsage('nest_start', { detail });
    this.#spinner.show('nest.progressRunning');
    const productType = config.menuType || 'keyring';
    await this.#discarded;
    this.tellApplication('NEST.START_NESTING', {
      itemQuantity: list.getAllItems(),
      groupedItems,
      target: 'packing',
      productType,
    });
  }

  #activeList(): PartList {
    return this.screens.leftMenuMediator.activeScreen()?.partList?.(this.screens) ?? this.screens.thumbnailMediator;
  }

  /** The application delivers the sheet into the output folder; the lists follow from its events. */
  #confirm(result: NestingResult): void {
    const confirmation = confirmationOf(result);
    if (result.productType === 'sticker') {
      window.logFeatureUsage('sticker_nesting_illu');
      this.tellApplication('NEST.NESTING_STICKER_COMPLETE_CONFIRMED', confirmation);
    } else {
      window.logFeatureUsage('free_nesting_illu');
      this.tellApplication('NEST.NESTING_COMPLETE_CONFIRMED', confirmation);
      this.screens.nestingInfoMediator.showNestingStatus();
    }
  }

  async #discard({ processId, hotfolder }: NestingResult): Promise<void> {
    if (!processId) return;
    this.tellApplication('NEST.KILL_THUMB_PROCESS', {});
    await new Promise((resolve) => setTimeout(resolve, LAST_DRAWING_MS));
    try {
      const workFolder = hotfolder || joinPath(await window.qk.invoke('fs:getUserDataPath'), 'hotfolder');
      await window.qk.invoke('fs:rmDir', joinPath(workFolder, 'processing', 'nesting', processId));
    } catch (error) {
      console.error('[Nesting] The discarded sheet was not removed:', error);
    }
  }
}

function tellWhyNothingStarts(list: PartList): void {
  const { reason, total, failed, zeroQty, processing } = diagnoseNoParts(list.itemDataMap.values());
  const isWaiting = reason === 'empty' && list.preparing;
  list._showDropToast(t(isWaiting ? 'nesting.notPrepared' : NO_PARTS_TEXTS[reason], { failed }), 'error');
  window.logFeatureUsage('nest_blocked', {
    item_count: total,
    detail: { reason, mode: 'free', total, failed, zeroQty, processing },
  });
}

function confirmationOf(result: NestingResult): NestingConfirmation {
  const { jobId, hotfolder, processId, totalGroups, totalParts, durationMs, binWidth, binHeight } = result;
  const { productType, pdfResult, nestedPdfPath, requestedQuantities, qkOutput } = result;
  return {
    jobId,
    hotfolder,
    processId,
    totalGroups,
    totalParts,
    durationMs,
    binWidth,
    binHeight,
    productType,
    pdfResult,
    nestedPdfPath,
    requestedQuantities,
    outputHint: qkOutput?.outputHint ?? null,
  };
}
