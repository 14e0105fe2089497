import { localFileAddress } from '../../../../shared/address.ts';
import type { QueuedPartRow } from '../../../../shared/jobs.ts';
import { config } from '../../../../shared/mediator/Config.ts';
import type { Notifications } from '../../../../shared/mediator/events.ts';
import type { GroupedItems, NestItem } from '../../../../shared/nest/groupedItems.ts';
import { t } from '../../../i18nRenderer.ts';
import { joinPath } from '../../../paths.ts';
import { measurePdf } from '../../../pdf/firstPage.ts';
import { element, elementIfThere } from '../../../widgets/element.ts';
import { Spinner } from '../../../widgets/Spinner.ts';
import { showToast } from '../../../widgets/toast.ts';
import { ScreenMediator } from '../../ScreenMediator.ts';
import { type AcceptedFiles, bindPartList } from '../common/bindPartList.ts';
import { countParts, headerCount } from '../common/headerCount.ts';
import { groupsOf, type PartList, type PartQueueEntry, quantitiesOf } from '../common/PartList.ts';
import type { PartListView } from '../common/PartListView.ts';
import { nothingToShow } from '../common/partListMarkup.ts';
import { WaitingParts } from '../common/WaitingParts.ts';
import { addNestLayoutStyles } from '../keyring/partListPage.ts';
import { stickerListPage } from './stickerListPage.ts';
import { belongsTo, progressText, type StickerTab } from './stickerParts.ts';
import { type StickerAction, stickerRow } from './stickerRow.ts';

/** Dropped pictures of which nothing is heard for this long: the user is told to look at the list. */
const DROP_STALL_MS = 120_000;

/** A PDF that was made a moment ago may not be complete yet. */
const READ_ATTEMPTS = 5;
const READ_PAUSE_MS = 100;

const PICTURES: AcceptedFiles = {
  accepts: (name: string) => /\.(jpe?g|png|webp|tiff?|bmp)$/i.test(name),
  invitation: 'thumb.imageDropOverlay',
  refusal: 'thumb.unsupportedImageFormat',
};

/** The two sticker screens: the parts in the sticker hot folder, and how far dropped pictures are. */
export class StickerThumbMediator extends ScreenMediator implements PartList {
  readonly _showDropToast = showToast;

  readonly #parts = new WaitingParts('hotfolderSticker');
  /** The newest list, with the parts of both tabs. */
  #listed: readonly QueuedPartRow[] = [];
  /** The pictures that are still being made stickers. */
  #arriving: readonly QueuedPartRow[] = [];
  /** Page sizes by job, as the list shows them; each page is read once. */
  readonly #sizes = new Map<string, string>();
  readonly #measured = new Set<string>();
  #view: PartListView | undefined;
  readonly #progress = new Spinner({
    dot: 'orange',
    strip: 'stickerProgress',
    stallMs: DROP_STALL_MS,
    onStall: () => {
      showToast(t('thumb.dropTimeout'), 'error');
      this.#askForList();
    },
  });

  /** Draws the page anew; its list is empty until the parts arrive. */
  renderNestLayout(): void {
    const content = document.querySelector('.content-body');
    if (!content) return;
    addNestLayoutStyles();
    content.innerHTML = stickerListPage().text;
    this.#view = bindPartList({
      idPrefix: 'sticker',
      list: element('stickerThumbsList'),
      product: 'sticker',
      takes: PICTURES,
      rows: {
        quantityChanged: (uuid, quantity) => this.#parts.changeQuantity(uuid, quantity),
        opened: (uuid) => this.#choose(uuid),
        acted: (uuid, action) => this.#act(uuid, action as StickerAction),
        deleteAsked: (uuid) => void this.#deleteParts([uuid]),
        tabGoesRound: true,
      },
      deleteTicked: (uuids) => {
        if (uuids.length === 0) return;
        window.logFeatureUsage('delete', { item_count: uuids.length });
        void this.#deleteParts(uuids);
      },
      // Files that nobody takes in may lie there for long: the window says why.
      filesLeft: (count) =>
        this.screens.troubleMediator.has('hotfolder-sticker') || this.#progress.show('sticker.preparing', { count }),
      filesStuck: () => this.#progress.hide(),
      tell: showToast,
    });
  }

  // ---- What the nesting takes ----------------------------------------------------------------

  /** Of the parts that the current tab shows. */
  get itemDataMap(): ReadonlyMap<string, PartQueueEntry> {
    const shown = new Set(this.#shownParts().map(({ job_id }) => job_id));
    return new Map([...this.#parts.entries].filter(([uuid]) => shown.has(uuid)));
  }

  getGroupedItems(): GroupedItems {
    return groupsOf(this.itemDataMap);
  }

  getAllItems(): Pick<NestItem, 'uuid' | 'quantity'>[] {
    return quantitiesOf(this.itemDataMap);
  }

  // ---- The list ------------------------------------------------------------------------------

  get preparing(): number {
    return this.#arriving.filter((picture) => belongsTo(currentTab(), picture)).length;
  }

  respondToReceiveStickerQueuedList({ queuedFolders, arriving }: Notifications['ReceiveStickerQueuedList']): void {
    const count = elementIfThere('stickerThumbsCount');
    if (!this.#view || !count) return; // Another screen is shown.
    this.#listed = this.#parts.update(queuedFolders ?? [], ({ qty }) => (qty > 0 ? qty : 1));
    this.#arriving = arriving ?? [];
    const [parts, tab, { preparing }] = [this.#shownParts(), currentTab(), this];
    const rows = parts.map((part) => {
      const entry = this.#parts.entries.get(part.job_id)!;
      return stickerRow({ part, entry, size: this.#sizes.get(part.job_id), tab });
    });
    const nothing = preparing > 0 ? nothingToShow(t('thumb.picturesArriving', { count: preparing })) : nothingToShow();
    this.#view.draw(rows.length > 0 ? rows : [nothing]);
    count.innerHTML = headerCount({ ...countParts(parts), preparing }).text;
    for (const part of parts) void this.#measure(part);
  }

  respondToNestingRecordSaved(record: Notifications['NestingRecordSaved']): void {
    this.#parts.nested(record);
    this.#askForList();
  }

  respondToCompleteSvgToFlatten(): void {
    this.#askForList();
  }

  respondToLanguageChanged(): void {
    this.#askForList();
  }

  #askForList(): void {
    if (!elementIfThere('stickerThumbsList')) return;
    this.tellApplication('HOTFOLDER.GET_STICKER_QUEUED_LIST', { receive: 'HOTFOLDER.RECEIVE_STICKER_QUEUED_LIST' });
  }

  #shownParts(): QueuedPartRow[] {
    return this.#listed.filter((part) => belongsTo(currentTab(), part));
  }

  async #measure({ job_id, folder_path }: QueuedPartRow): Promise<void> {
    if (this.#measured.has(job_id)) return;
    this.#measured.add(job_id);
    const size = await pageSize(joinPath(folder_path, 'original.pdf'));
    if (!size) this.#measured.delete(job_id); // The next list tries again.
    this.#sizes.set(job_id, size ?? '-');
    const line = document.querySelector(`#stickerThumbsList [data-uuid="${CSS.escape(job_id)}"] .size`);
    if (line) line.textContent = size ?? '-';
  }

  async #deleteParts(uuids: readonly string[]): Promise<void> {
    if (!(await this.#parts.delete(uuids))) return;
    this.notification('PartsDeleted', { uuids });
    const selectAll = elementIfThere<HTMLInputElement>('stickerSelectAll');
    if (selectAll) selectAll.checked = false;
    this.#askForList();
  }

  // ---- A single part -------------------------------------------------------------------------

  #choose(uuid: string): void {
    const part = this.#partOf(uuid);
    if (currentTab() !== 'sheet' || !part || part.verify_status === 'fail') return;
    const { folder_path: folderPath, file_name: fileName, order, origin } = part;
    this.notification('StickerNestSingle', {
      uuid,
      folderPath,
      fileName,
      nestUnit: order?.nest_unit ?? null,
      origin: origin || 'local',
    });
  }

  #act(uuid: string, action: StickerAction): void {
    const part = this.#partOf(uuid);
    if (!part) return;
    const { folder_path: folder, file_name: originalName } = part;
    const pdfPath = joinPath(folder, 'original.pdf');
    const showPicture = (imagePath: string, label: string) =>
      this.notification('StickerImagePreview', { imagePath, originalName, label });
    if (action === 'original') {
      // A job keeps its file under a lower-case ending.
      const extension = /\.([^.]+)$/.exec(originalName)?.[1]?.toLowerCase() ?? 'png';
      showPicture(joinPath(folder, `original.${extension}`), t('thumb.originalImage'));
    }
    if (action === 'nobg')
      showPicture(joinPath(folder, 'derived', 'rembg', 'original_rembg.png'), t('thumb.rembgImage'));
    if (action === 'pdf') this.notification('THUMBNAIL.CLICKED', { pdfPath, originalName });
    if (action === 'illustrator')
      this.tellApplication('StickerIllustratorPreview', { aiPath: pdfPath, originalName, jobId: uuid });
  }

  #partOf(uuid: string): QueuedPartRow | undefined {
    return this.#listed.find(({ job_id }) => job_id === uuid);
  }

  // ---- Pictures on their way -----------------------------------------------------------------

  respondToStickerProcessingProgress(step: Notifications['StickerProcessingProgress']): void {
    this.#progress.progress();
    if (step.status === 'complete') this.#progress.hide();
    else this.#progress.goOn(...progressText(step));
  }

  /** Between the copy and the first background that goes, parts that come in are the only sign of life. */
  respondToGetQueued(): void {
    this.#progress.progress();
  }

  respondToCompletePdfToPng(): void {
    this.#progress.progress();
  }

  respondToTroubleChanged({ spot, trouble }: Notifications['TroubleChanged']): void {
    if (spot === 'hotfolder-sticker' && trouble) this.#progress.hide();
  }
}

const currentTab = (): StickerTab => config.currentStickerSubtab ?? 'diecut';

/** In whole millimetres; null when the PDF cannot be read. */
async function pageSize(path: string): Promise<string | null> {
  for (let attempt = 1; attempt <= READ_ATTEMPTS; attempt += 1) {
    try {
      const { widthMm, heightMm } = await measurePdf({ url: localFileAddress(path) });
      return `${Math.round(widthMm)}×${Math.round(heightMm)}mm`;
    } catch {
      await new Promise((resolve) => setTimeout(resolve, READ_PAUSE_MS));
    }
  }
  return null;
}
