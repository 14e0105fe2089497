/*
 * Shows the parts that wait in the hot folder and keeps the wanted quantity of each. `#askForList`
 * only sends a request; the answer arrives in `respondToReceiveQueuedList`, which loads the
 * quantity rule and lets `#drawList` bring the entries up to date and draw them. Quantities,
 * order, opening and deleting all work on the entries of `#parts`, which `itemDataMap` shows to
 * other screens. Messages about the preparation of new files move `#drop` along, and most of them
 * also lead to a new request at a limited pace. `#view` exists only while this screen's own list
 * is on the page.
 */
import { translateFailReason } from '../../../../shared/failReasons.ts';
import type { QueuedList, QueuedPartRow } from '../../../../shared/jobs.ts';
import { config } from '../../../../shared/mediator/Config.ts';
import type { Notifications } from '../../../../shared/mediator/events.ts';
import type { GroupedItems, NestItem } from '../../../../shared/nest/groupedItems.ts';
import { t } from '../../../i18nRenderer.ts';
import { joinPath } from '../../../paths.ts';
import { element, elementIfThere } from '../../../widgets/element.ts';
import { paced } from '../../../widgets/paced.ts';
import { sortEntries } from '../../../widgets/rowOrder.ts';
import { showToast } from '../../../widgets/toast.ts';
import { ScreenMediator } from '../../ScreenMediator.ts';
import { bindPartList } from '../common/bindPartList.ts';
import { countParts, headerCount } from '../common/headerCount.ts';
import { groupsOf, type PartList, quantitiesOf } from '../common/PartList.ts';
import type { PartListView } from '../common/PartListView.ts';
import { nothingToShow } from '../common/partListMarkup.ts';
import { loadRecord } from '../common/settingsWindow.ts';
import { WaitingParts } from '../common/WaitingParts.ts';
import { DropProgress } from './DropProgress.ts';
import { firstQuantityOf, type QuantityRule, quantityRuleOf } from './fileNameQuantity.ts';
import { addNestLayoutStyles, partListPage } from './partListPage.ts';
import { partRow } from './partRow.ts';

/** The list follows the parts that are being prepared. A long one takes the application longer, so it does so less often. */
const LIST_PAUSE_MS = 1000;
/**
 * Up to 50 parts the pause stays at 1000 ms; with 200 parts it is 200 × 20 = 4000 ms.
 */
const LIST_PAUSE_MS_FOR_EACH_PART = 20;

/** The free-form nesting screen: the parts in the keyring hot folder, and how many copies of each are wanted. */
export class ThumbnailMediator extends ScreenMediator implements PartList {
  readonly #parts = new WaitingParts('hotfolder');
  /**
   * The very map that `#parts` works on: `#drawList` looks up here what `update` has just entered.
   * Fields are set from top to bottom, so `#parts` must stand above.
   */
  readonly itemDataMap = this.#parts.entries;

  /**
   * Runs when the wait for dropped files has lasted too long. The list is asked for as well, so
   * that it shows what did arrive.
   */
  readonly #drop = new DropProgress(() => {
    this._showDropToast(t('thumb.dropTimeout'), 'error');
    this.#askForList();
  });
  readonly #followParts = paced(
    () => {
      // Checked when the paced call runs, since the user may have gone to another screen in the
      // meantime.
      if (elementIfThere('nestThumbsList')) this.#askForList();
    },
    () => Math.max(LIST_PAUSE_MS, this.itemDataMap.size * LIST_PAUSE_MS_FOR_EACH_PART),
  );
  /**
   * Undefined while the page belongs to another sub-tab; `#drawList` then does nothing.
   */
  #view: PartListView | undefined;
  /** Counts the lists received: only the newest one is drawn. */
  #latestList = 0;

  override init(): void {
    this.renderNestLayout();
    this.#askForList();
  }

  /** Draws the page anew; its list is empty until the parts arrive. */
  renderNestLayout(): void {
    const content = document.querySelector('.content-body');
    if (!content) return;
    addNestLayoutStyles();
    content.innerHTML = partListPage().text;
    // The old rows went with the old page. Only `#bindPage` sets a new view, so for 'sheet' and
    // 'jig' it stays undefined and lists that arrive are not drawn here.
    this.#view = undefined;
    if (config.currentNestSubtab === 'sheet') this.screens.sheetNestThumbMediator.renderNestLayout();
    else if (config.currentNestSubtab === 'jig') this.screens.jigPlacementThumbMediator.renderNestLayout();
    else this.#bindPage();
  }

  getGroupedItems(): GroupedItems {
    return groupsOf(this.itemDataMap);
  }

  getAllItems(): Pick<NestItem, 'uuid' | 'quantity'>[] {
    return quantitiesOf(this.itemDataMap);
  }

  /**
   * Unless a time is given, an error stays for 5000 ms and a success for 2500 ms.
   */
  _showDropToast(message: string, kind: 'success' | 'error' = 'success', ms = kind === 'error' ? 5000 : 2500): void {
    showToast(message, kind, ms);
  }

  // ---- The list ------------------------------------------------------------------------------

  async respondToReceiveQueuedList(list: QueuedList): Promise<void> {
    if (!elementIfThere('nestThumbsList')) return; // Another screen is shown.
    this.#latestList += 1;
    const received = this.#latestList;
    // Told before the wait below, so that it hears of a list even when a newer one overtakes it.
    this.#drop.listReceived(list);
    // Read for each list, so changed settings count from the next one on. Another list may arrive
    // during this wait: if the second comes while the first is held up here, `#latestList` is 2,
    // `received` is still 1, and the first one is dropped.
    const rule = await loadQuantityRule();
    if (received !== this.#latestList) return;
    // Either group may be absent. The new array is sorted, newest part first, and the groups in
    // the message keep their order.
    const parts = [...(list.arriving ?? []), ...(list.queuedFolders ?? [])];
    this.#drawList(
      parts.sort((a, b) => b._createdAt - a._createdAt),
      rule,
    );
  }

  respondToCompleteSvgToFlatten(): void {
    this.#askForList();
  }

  respondToNestingRecordSaved(record: Notifications['NestingRecordSaved']): void {
    this.#parts.nested(record);
    this.#askForList();
  }

  /**
   * Rows are built only from a list that was received, so new texts need a new list.
   */
  respondToLanguageChanged(): void {
    this.#askForList();
  }

  #askForList(): void {
    // The answer does not come back to the caller but as a message of its own.
    this.tellApplication('HOTFOLDER.GET_QUEUED_LIST', { receive: 'HOTFOLDER.RECEIVE_QUEUED_LIST' });
  }

  #drawList(listed: readonly QueuedPartRow[], rule: QuantityRule): void {
    const count = elementIfThere('nestThumbsCount');
    if (!this.#view || !count) return;
    // Has to come before the rows are built: each part it returns must have its entry in
    // `itemDataMap`, which the next line takes for granted.
    const parts = this.#parts.update(listed, (part) => firstQuantityOf(part, rule));
    const rows = parts.map((part) => partRow(part, this.itemDataMap.get(part.job_id)!));
    this.#view.draw(rows.length > 0 ? rows : [nothingToShow()]);
    count.innerHTML = headerCount(countParts(parts)).text;
  }

  #openPart(uuid: string): void {
    const entry = this.itemDataMap.get(uuid);
    if (!entry) return;
    const pdfPath = joinPath(entry.folderPath, 'original.pdf');
    this.notification('THUMBNAIL.CLICKED', { pdfPath, originalName: entry.fileName });
  }

  async #deleteParts(uuids: readonly string[]): Promise<void> {
    // When nothing was deleted, nobody is told and the list stays as it is.
    if (!(await this.#parts.delete(uuids))) return;
    this.notification('PartsDeleted', { uuids });
    const selectAll = elementIfThere<HTMLInputElement>('keyringSelectAll');
    // The ticked rows may be gone now, and a box that stayed ticked would speak for rows that are
    // not.
    if (selectAll) selectAll.checked = false;
    this.#askForList();
  }

  // ---- The page ------------------------------------------------------------------------------

  #bindPage(): void {
    this.#view = bindPartList({
      idPrefix: 'keyring',
      list: element('nestThumbsList'),
      product: 'keyring',
      rows: {
        quantityChanged: (uuid, quantity) => this.#parts.changeQuantity(uuid, quantity),
        opened: (uuid) => this.#openPart(uuid),
        deleteAsked: (uuid) => void this.#deleteParts([uuid]),
        moved: (uuids) => sortEntries(this.itemDataMap, uuids),
      },
      deleteTicked: (uuids) => {
        // Without a ticked row nothing is logged and nothing is deleted.
        if (uuids.length === 0) return;
        window.logFeatureUsage('delete', { item_count: uuids.length });
        void this.#deleteParts(uuids);
      },
      // Files that nobody takes in may lie there for long: the window says why, and stays free.
      filesLeft: () => this.screens.troubleMediator.has('hotfolder') || this.#drop.start(),
      filesStuck: () => this.#drop.stop(),
      tell: (message, kind) => this._showDropToast(message, kind),
    });
  }

  // ---- New files -----------------------------------------------------------------------------

  respondToTroubleChanged({ spot, trouble }: Notifications['TroubleChanged']): void {
    // Only trouble that appears at the hot folder ends the wait; the news that it has passed does
    // not.
    if (spot === 'hotfolder' && trouble) this.#drop.stop();
  }

  respondToGetQueued(): void {
    this.#partMovedOn();
  }

  respondToCompletePdfToSvg(): void {
    // Counts as progress but asks for no list, unlike the other steps.
    this.#drop.step();
  }

  respondToCompletePdfToPng(): void {
    this.#partMovedOn();
  }

  respondToUpdateJobVerifyStatus(): void {
    this.#partMovedOn();
  }

  /**
   * Each message counts as progress at once, while the requests are paced: a long series of parts
   * does not cause one for every message.
   */
  #partMovedOn(): void {
    this.#drop.step();
    this.#followParts();
  }

  respondToPdfToSvgError({ error }: Notifications['PdfToSvgError']): void {
    this.#drop.stop();
    this._showDropToast(translateFailReason(error), 'error');
  }
}

async function loadQuantityRule(): Promise<QuantityRule> {
  try {
    return quantityRuleOf(await loadRecord('nesting_options'));
  } catch (error) {
    console.warn('[Part list] The quantity rule could not be read:', error);
    // A rule that cannot be read costs only the rule; the list is still drawn.
    return quantityRuleOf(null);
  }
}
