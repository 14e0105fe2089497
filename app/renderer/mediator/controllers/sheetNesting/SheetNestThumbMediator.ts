/*
 * Drives the sheet nesting screen: it lists the queued PDFs, has unmeasured pages measured, asks
 * for packing and shows the resulting sheets. Each received list refills the job map, from which
 * rows, counts and packing requests follow. Changes to quantities, sizes or jobs meet in one
 * delayed packing, whose result arrives later as a notification. While a sheet is being produced
 * no packing starts; it is made up for afterwards. Much of the work is asynchronous, so jobs and
 * rows are looked up again after waiting.
 */
import { localFileAddress } from '../../../../shared/address.ts';
import { messageOf } from '../../../../shared/errors.ts';
import type { SheetJobRow } from '../../../../shared/jobs.ts';
import type { Notifications } from '../../../../shared/mediator/events.ts';
import type { SheetNestingResult } from '../../../../shared/nest/sheetNesting.ts';
import { t } from '../../../i18nRenderer.ts';
import { joinPath } from '../../../paths.ts';
import { measurePdf } from '../../../pdf/firstPage.ts';
import { faultOf } from '../../../pdf/pdfFault.ts';
import { element, elementIfThere } from '../../../widgets/element.ts';
import { build } from '../../../widgets/markup.ts';
import { sortEntries } from '../../../widgets/rowOrder.ts';
import { Spinner } from '../../../widgets/Spinner.ts';
import { showToast } from '../../../widgets/toast.ts';
import { ScreenMediator, type ScreenOptions } from '../../ScreenMediator.ts';
import { bindPartList } from '../common/bindPartList.ts';
import { confirmDeletion } from '../common/confirmDeletion.ts';
import { headerCount } from '../common/headerCount.ts';
import type { PartListView } from '../common/PartListView.ts';
import { nothingToShow } from '../common/partListMarkup.ts';
import { produceSheet, SheetNotProduced } from './completeSheet.ts';
import { SheetResultView } from './SheetResultView.ts';
import { askToComplete, showSavedPdf, tell } from './sheetDialogs.ts';
import { isSized, sheetListPage, sheetRow, sizeLine } from './sheetListPage.ts';
import { showPicture } from './sheetPictures.ts';

/** A burst of changes leads to one packing, this long after the last of them. */
const PACKING_DELAY_MS = 500;
/**
 * Two minutes, after which the drop spinner reports a timeout and the list is asked for anew.
 */
const DROP_STALL_MS = 120_000;

/** The sheet nesting screen: the PDFs in the sheet hot folder, and the sheets that were packed of them. */
export class SheetNestThumbMediator extends ScreenMediator {
  /**
   * The jobs by id. The order of the entries is the order of the rows.
   */
  readonly itemDataMap = new Map<string, SheetJobRow>();

  readonly #drop = new Spinner({
    dot: 'orange',
    strip: 'sheetDropProgress',
    stallMs: DROP_STALL_MS,
    onStall: () => {
      showToast(t('thumb.dropTimeout'), 'error');
      this.#askForList();
    },
  });
  readonly #sheets = new SheetResultView({
    jobOf: (jobId) => this.itemDataMap.get(jobId),
    doneAsked: (sheet, result) => void this.#askToComplete(sheet, result),
  });
  /**
   * Undefined until the page is drawn for the first time; that is why its uses are optional calls.
   */
  #list: PartListView | undefined;
  /** A list that was on its way before a quantity was saved must not bring the old one back. */
  readonly #unsavedQuantities = new Map<string, number>();
  /** The jobs whose page is being measured. */
  readonly #measured = new Set<string>();
  #packingTimer: ReturnType<typeof setTimeout> | undefined;
  /** Counts the lists received: what an earlier one still waits for has no say any more. */
  #latestList = 0;

  constructor(options: ScreenOptions) {
    super(options);
    // Registered once for the life of the mediator, so a size can arrive while another screen is
    // shown; #takeSize copes with a missing job or row.
    window.qk.onSheetDimsUpdated((size) => this.#takeSize(size as MeasuredJob));
    window.qk.onSheetExtractDimsRequest(({ job_id, pdf_path }) => this.#measure(job_id, pdf_path));
  }

  /** Draws the page into the part list's place; its list is empty until the jobs arrive. */
  renderNestLayout(): void {
    const content = elementIfThere('nestSubtabContent');
    if (!content) return;
    // Comes before the markup is replaced, so the view lets go of the old result first.
    this.#sheets.clear();
    content.innerHTML = sheetListPage().text;
    this.#bindPage();
    this.#askForList();
  }

  // ---- The list ------------------------------------------------------------------------------

  async respondToReceiveSheetQueuedList({ queuedJobs }: Notifications['ReceiveSheetQueuedList']): Promise<void> {
    if (!this.#list || !elementIfThere('sheetThumbsList')) return; // Another screen is shown.
    this.#latestList += 1;
    const received = this.#latestList;
    this.itemDataMap.clear();
    for (const job of queuedJobs) {
      // If the user has set 5 and a list read earlier still says 3, the job keeps 5 until that
      // save has ended.
      job.quantity = this.#unsavedQuantities.get(job.job_id) ?? job.quantity;
      this.itemDataMap.set(job.job_id, job);
    }
    // The rows have to exist before the pictures are requested below, since pictureOf looks into
    // them.
    this.#drawList();
    // Jobs that already have a reason for failing are neither measured nor given a picture here.
    const sound = queuedJobs.filter(({ fail_reason }) => fail_reason === undefined);
    // Not awaited: measuring goes on beside the pictures, and each size that arrives leads to a
    // packing of its own accord.
    for (const job of sound)
      if (!isSized(job) && job.folder_path) void this.#measure(job.job_id, joinPath(job.folder_path, 'original.pdf'));
    if (sound.length > 0) {
      this.#showCount(this.#drop.isShown);
      await Promise.all(sound.map((job) => showPicture(pictureOf(job.job_id), job)));
      // A newer list has come in during the wait; that one hides the spinner and starts the
      // packing.
      if (received !== this.#latestList) return;
    }
    this.#showCount();
    this.#drop.hide();
    this.#pack();
  }

  #askForList(): void {
    this.tellApplication('HOTFOLDER.GET_SHEET_QUEUED_LIST', { receive: 'HOTFOLDER.RECEIVE_SHEET_QUEUED_LIST' });
  }

  #drawList(): void {
    const jobs = [...this.itemDataMap.values()];
    this.#list?.draw(jobs.length > 0 ? jobs.map(sheetRow) : [nothingToShow()]);
  }

  #showCount(isProcessing = false): void {
    const count = elementIfThere('sheetThumbsCount');
    if (count) count.innerHTML = headerCount({ waiting: this.itemDataMap.size, processing: Number(isProcessing) }).text;
  }

  /**
   * Applies the quantity at once and saves it in the background. The packing is delayed, so
   * several quick steps lead to one run.
   */
  #changeQuantity(jobId: string, quantity: number): void {
    const job = this.itemDataMap.get(jobId);
    if (!job) return;
    job.quantity = quantity;
    this.#unsavedQuantities.set(jobId, quantity);
    void window.qk
      .invoke('sheetdb:updateQuantity', jobId, quantity)
      .catch((error: unknown) => console.error('[Sheet nesting] The quantity was not saved:', error))
      .then(() => {
        // Only the save of the latest value clears the entry: after 5 and then 7, the end of the
        // first save must leave the 7 alone. This runs after a failed save too, so the next list
        // shows what is stored.
        if (this.#unsavedQuantities.get(jobId) === quantity) this.#unsavedQuantities.delete(jobId);
      });
    this.#packSoon();
  }

  async #measure(jobId: string, pdfPath: string): Promise<void> {
    // The same page can be requested by a list and by the main process; a second request during a
    // measurement is dropped.
    if (this.#measured.has(jobId)) return;
    this.#measured.add(jobId);
    const fault = await this.#readSize(jobId, pdfPath);
    // Looked up after the wait, because a new list replaces the job objects and the user may have
    // deleted the job.
    const job = this.itemDataMap.get(jobId);
    if (fault && job) {
      // A reason that is already there is kept.
      job.fail_reason ??= fault;
      this.#drawList();
    }
    this.#measured.delete(jobId);
  }

  /** Answers why the page can't be placed yet. The next list tries again. */
  async #readSize(jobId: string, pdfPath: string): Promise<string | undefined> {
    try {
      const { widthMm, heightMm, pageCount } = await measurePdf({ url: localFileAddress(pdfPath) });
      // The size is stored first and shown only if that worked, so the page doesn't show a size
      // that the database has refused.
      const answer = await window.qk.invoke('sheetdb:updateDims', jobId, widthMm, heightMm, pageCount);
      if (!answer.ok) return answer.error;
      this.#takeSize({ job_id: jobId, width_mm: widthMm, height_mm: heightMm, page_count: pageCount });
      return undefined;
    } catch (error) {
      console.error(`[Sheet nesting] The page size of ${jobId} is not known:`, error);
      return faultOf(error);
    }
  }

  /**
   * Takes sizes from this window's own measuring as well as those reported by the main process.
   */
  #takeSize({ job_id, width_mm, height_mm, page_count }: MeasuredJob): void {
    const job = this.itemDataMap.get(job_id);
    if (!job) return;
    // A page count of 0 or none keeps the one already known.
    Object.assign(job, { width_mm, height_mm, page_count: page_count || job.page_count });
    // Exchanges just the size line and leaves the rest of the row, including its picture,
    // untouched.
    rowOf(job_id)
      ?.querySelector('.size, .hint')
      ?.replaceWith(build(sizeLine(job)));
    this.#packSoon();
  }

  async #deleteJobs(jobIds: readonly string[]): Promise<void> {
    if (jobIds.length === 0 || !(await confirmDeletion(jobIds.length))) return;
    // One call for each job: if one can't be deleted, the others still go. Their packing requests
    // fall together in one timer.
    for (const jobId of jobIds) await this.#deleteJob(jobId);
    const selectAll = elementIfThere<HTMLInputElement>('sheetSelectAll');
    if (selectAll) selectAll.checked = false;
  }

  async #deleteJob(jobId: string): Promise<void> {
    try {
      const answer = await window.qk.invoke('sheetdb:deleteJobs', [jobId]);
      // Sends a refused deletion down the same path as a failed call, so the row stays in the
      // list.
      if (!answer.ok) throw new Error(answer.error);
      this.#removeJobs([jobId]);
      this.#packSoon();
    } catch (error) {
      console.error(`[Sheet nesting] ${jobId} was not deleted:`, error);
    }
  }

  #removeJobs(jobIds: readonly string[]): void {
    for (const jobId of jobIds) this.itemDataMap.delete(jobId);
    this.#list?.remove(jobIds);
    // Removing the last row would leave a blank list; the hint for an empty one takes its place.
    if (this.itemDataMap.size === 0) this.#list?.draw([nothingToShow()]);
    this.#showCount();
  }

  // ---- Packing and producing -----------------------------------------------------------------

  #packSoon(): void {
    // Restarting the timer makes the delay count from the last change: requests at 0 and 300 ms
    // lead to one packing at 800 ms.
    clearTimeout(this.#packingTimer);
    this.#packingTimer = setTimeout(() => this.#pack(), PACKING_DELAY_MS);
  }

  #pack(): void {
    if (this.#sheets.isProducing) return; // Whoever waits for a sheet goes on seeing it.
    // SheetNestMediator returns without a result when no job has a size. The old sheets would then
    // stay on show, so they are cleared here instead.
    if ([...this.itemDataMap.values()].some(isSized)) this.notification('StartSheetNesting');
    else this.#sheets.clear();
  }

  respondToSheetNestingComplete(result: SheetNestingResult): void {
    this.#sheets.show(result);
  }

  /** Sheets are packed for the sizes of the settings. */
  respondToHotfolderSettingsSaved(saved: Notifications['HotfolderSettingsSaved']): void {
    if (saved?.key === 'hotfolder-sheet') this.#packSoon();
  }

  /** Files that nobody takes in may lie there for long. */
  respondToTroubleChanged({ spot, trouble }: Notifications['TroubleChanged']): void {
    // Trouble with the hot folder ends the wait for dropped files.
    if (spot === 'hotfolder-sheet' && trouble) this.#drop.hide();
  }

  respondToLanguageChanged(): void {
    if (!elementIfThere('sheetThumbsList')) return;
    // Showing the same result again redraws its texts in the new language; the rows follow with
    // the list requested below.
    if (this.#sheets.result) this.#sheets.show(this.#sheets.result);
    this.#askForList();
  }

  async #askToComplete(sheet: number, result: SheetNestingResult): Promise<void> {
    const answer = await askToComplete(sheet, result);
    if (!answer) return;
    try {
      // The page stays marked as producing until the work ends, which makes #pack return early
      // meanwhile.
      await this.#sheets.whileProducing(sheet, () => this.#complete(sheet, result, answer.openInIllustrator));
    } catch (error) {
      const reason = messageOf(error);
      // SheetNotProduced brings a message fit to be shown as it is; other errors are wrapped in a
      // general sentence.
      tell(error instanceof SheetNotProduced ? reason : t('sheetNest.completeError', { error: reason }));
      this.#askForList(); // Some of its parts may have left it.
    }
    // Reached after success and failure alike, to make up for packings that were skipped during
    // production.
    if (this.itemDataMap.size > 0) this.#packSoon();
    else this.#sheets.clear();
  }

  async #complete(sheet: number, result: SheetNestingResult, openInIllustrator: boolean): Promise<void> {
    const pdfPath = await produceSheet(sheet, result);
    // A sheet number is valid only within its own result. If another result is on show by now, the
    // same number would remove a different sheet.
    if (this.#sheets.result === result) this.#sheets.removeSheet(sheet);
    // The white ink option is taken from the result, so it matches the settings the sheet was
    // packed with, even if they have changed since.
    if (openInIllustrator)
      this.tellApplication('ILLUSTRATOR.OPEN_SHEET_FILE', { filePath: pdfPath, whiteUnderOption: result.whiteUnder });
    else showSavedPdf(pdfPath);
  }

  // ---- The page ------------------------------------------------------------------------------

  #bindPage(): void {
    this.#list = bindPartList({
      idPrefix: 'sheet',
      list: element('sheetThumbsList'),
      product: 'sheet',
      rows: {
        quantityChanged: (jobId, quantity) => this.#changeQuantity(jobId, quantity),
        deleteAsked: (jobId) => void this.#deleteJobs([jobId]),
        // Brings the map into the order of the moved rows, since the next #drawList draws from the
        // map.
        moved: (jobIds) => sortEntries(this.itemDataMap, jobIds),
      },
      deleteTicked: (jobIds) => {
        window.logFeatureUsage('delete');
        void this.#deleteJobs(jobIds);
      },
      // With trouble already reported for the folder, the spinner is not started at all.
      filesLeft: () => this.screens.troubleMediator.has('hotfolder-sheet') || this.#drop.show('thumb.pdfPreparing'),
      filesStuck: () => this.#drop.hide(),
      tell: showToast,
    });
  }
}

/**
 * The names match those of SheetJobRow, so a size can be copied straight into a job.
 */
interface MeasuredJob {
  readonly job_id: string;
  readonly width_mm: number;
  readonly height_mm: number;
  readonly page_count?: number;
}

/**
 * The id is escaped because it stands inside a quoted selector, where a quote or backslash would
 * break the query.
 */
const rowOf = (jobId: string) =>
  document.querySelector<HTMLElement>(`#sheetThumbsList [data-uuid="${CSS.escape(jobId)}"]`);
/**
 * Only for a job whose row is drawn; without the row this throws.
 */
const pictureOf = (jobId: string) => rowOf(jobId)!.querySelector<HTMLElement>('.thumb-pic')!;
