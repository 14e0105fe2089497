/*
 * Keeps a list of dropped files, sends the unfinished ones to Illustrator as one request, and
 * turns the notifications that come back into an overlay, toasts and badges. A file is identified
 * by its path throughout: the list, its rows and the last request are all matched by it. Some
 * notifications carry that path, others only a number within the last request, which is translated
 * into a place in the present list. The list outlives the page, so drawing the page again starts
 * from the entries and not from the old rows.
 */
import type { Notifications } from '../../../../shared/mediator/events.ts';
import { t } from '../../../i18nRenderer.ts';
import { element, elementIfThere } from '../../../widgets/element.ts';
import { takeDroppedFiles } from '../../../widgets/fileDrop.ts';
import { build, type html } from '../../../widgets/markup.ts';
import { showLastingToast, showToast } from '../../../widgets/toast.ts';
import { ScreenMediator } from '../../ScreenMediator.ts';
import { logFeatureUsage } from '../../usage.ts';
import { PreprocessOverlay } from './PreprocessOverlay.ts';
import { badge, fileRow, noFiles, type PreprocessFileEntry, preprocessPage } from './preprocessPage.ts';

const EXTENSIONS = ['ai', 'eps', 'pdf'];

/** Collects files for Illustrator, has them prepared there in one run, and shows how far it is. */
export class PreprocessThumbMediator extends ScreenMediator {
  /** In the order in which they were dropped; it lasts as long as the window. */
  readonly fileList: PreprocessFileEntry[] = [];
  /** The paths of the last request. Illustrator tells its files by their numbers there, whatever the list has become. */
  _pendingIndexMap: readonly string[] = [];
  readonly #overlay = new PreprocessOverlay();

  override init(): void {
    this.#overlay.bind();
  }

  renderNestLayout(): void {
    const content = document.querySelector('.content-body');
    if (!content) return;
    // Replaces the whole content, and with it the elements that had listeners; the button and the
    // drop area have to be bound again after this line.
    content.innerHTML = preprocessPage().text;
    element('preprocessStart').addEventListener('click', () => void this.#start());
    takeDroppedFiles(element('preprocessFiles'), {
      message: () => t('preprocess.dropOverlay'),
      // Only the part after the last dot counts, in any case: "Poster.v2.AI" gives "ai" and is
      // accepted.
      accepts: (name) => EXTENSIONS.includes(name.toLowerCase().split('.').at(-1)!),
      onFiles: (paths) => this.#add(paths),
    });
    // Fills the new page from fileList, so files collected before a change of screen appear again.
    this.#drawList();
  }

  showPreprocessSpinner(fileName: string, fileIndex: number, fileTotal: number): void {
    this.#overlay.show();
    this.#overlay.detail(detailOf(fileName, fileIndex, fileTotal));
  }

  /**
   * Shows two levels of progress: the groups done within the current file, and below them the
   * place of that file in the list.
   */
  updatePreprocessSpinnerProgress(
    fileName: string,
    fileIndex: number,
    fileTotal: number,
    groupCount: number,
    groupTotal: number,
  ): void {
    this.#overlay.say(t('preprocess.pdfConvert', { done: groupCount, total: groupTotal }));
    this.#overlay.detail(detailOf(fileName, fileIndex, fileTotal));
  }

  hidePreprocessSpinner(): void {
    this.#overlay.hide();
  }

  // ---- What Illustrator tells ----------------------------------------------------------------

  respondToIllustratorPreprocessFileStatus({
    filePath = '',
    alreadyOpen = false,
  }: Notifications['IllustratorPreprocessFileStatus']): void {
    this.#overlay.heard();
    if (alreadyOpen) showLastingToast(t('preprocess.alreadyOpen', { fileName: nameOf(filePath) }));
    this.#putBadge(
      filePath,
      alreadyOpen ? badge('preprocess.badgeOpen', 'stop') : badge('preprocess.badgeReady', 'blue'),
    );
  }

  respondToIllustratorPreprocessStart({
    fileName = '',
    fileIndex = 0,
  }: Notifications['IllustratorPreprocessStart']): void {
    // Both numbers refer to the list and not to the request. With A completed and B and C
    // requested, number 1 is C, which stands at position 2 and is shown as "(3/3)".
    this.showPreprocessSpinner(fileName, this.#positionOf(fileIndex), this.fileList.length);
  }

  respondToIllustratorPreprocessGroupProgress({
    fileIndex = 0,
    groupCount = 0,
    groupTotal = 0,
  }: Notifications['IllustratorPreprocessGroupProgress']): void {
    this.#overlay.heard();
    const position = this.#positionOf(fileIndex);
    // A deleted file has position -1, which finds no entry; progress then goes on without a name
    // or a count.
    const file = this.fileList[position];
    this.updatePreprocessSpinnerProgress(file?.fileName ?? '', position, this.fileList.length, groupCount, groupTotal);
    // The check for a total above 0 matters because both numbers default to 0, and 0 >= 0 would
    // mark a file as completed without any group.
    if (file && groupTotal > 0 && groupCount >= groupTotal) {
      // Changes the entry itself, so the next start leaves the file out and later redraws still
      // show it as done.
      Object.assign(file, { completed: true, groupTotal });
      // Only this row is exchanged; the badges in the other rows stay.
      this.#rowOf(file.filePath)?.replaceWith(this.#row(file));
    }
  }

  respondToIllustratorPreprocessEmptyLayer({ filePath = '' }: Notifications['IllustratorPreprocessEmptyLayer']): void {
    this.hidePreprocessSpinner();
    showLastingToast(t('preprocess.layerNotFound', { fileName: nameOf(filePath) }));
    // The end of the run has a toast too, which takes the place of this one.
    this.#putBadge(filePath, badge('preprocess.badgeNoLayer', 'warn'));
  }

  respondToIllustratorPreprocessComplete({ totalFiles = 0 }: Notifications['IllustratorPreprocessComplete']): void {
    this.hidePreprocessSpinner();
    showToast(t('preprocess.complete', { count: totalFiles }));
  }

  respondToIllustratorStatusChanged(status: Notifications['IllustratorStatusChanged']): void {
    // A lost connection matters here only while the overlay waits for a run; otherwise it would
    // stay up with nobody left to end it.
    if (status.connected || !this.#overlay.isShown) return;
    this.hidePreprocessSpinner();
    showLastingToast(t('preprocess.linkLost'));
  }

  respondToLanguageChanged(): void {
    // The text of the empty list carries no data-i18n key, so it has to be drawn again in the new
    // language.
    if (this.fileList.length === 0) this.#drawList();
  }

  // ---- The list ------------------------------------------------------------------------------

  #add(paths: readonly string[]): void {
    const known = new Set(this.fileList.map(({ filePath }) => filePath));
    // Removes repeats within the drop as well as files already listed: with a in the list,
    // dropping a, b and b adds b once.
    const added = [...new Set(paths)].filter((path) => !known.has(path));
    if (added.length === 0) {
      // Paths that were all known get the "already added" text; an empty drop gets the one about
      // the format.
      showToast(t(paths.length > 0 ? 'preprocess.alreadyAdded' : 'preprocess.unsupportedFormat'), 'error');
      return;
    }
    this.fileList.push(...added.map((filePath) => ({ filePath, fileName: nameOf(filePath) })));
    showToast(t('preprocess.filesAdded', { count: added.length }));
    this.#drawList();
  }

  async #start(): Promise<void> {
    logFeatureUsage('preprocess_start');
    const files = this.fileList.filter(({ completed }) => !completed);
    if (files.length === 0) return void showToast(t('preprocess.allCompleted'), 'error');
    const filePaths = files.map(({ filePath }) => filePath);
    // Has to be set before the request goes out, because the numbers in the answers count within
    // exactly this array. Completed files are not in it, so its numbers can differ from the
    // positions in fileList.
    this._pendingIndexMap = filePaths;
    this.tellApplication('ILLUSTRATOR.PREPROCESS', {
      filePaths,
      files: files.map(({ filePath, fileName }) => ({ filePath, fileName })),
    });
    showToast(t('preprocess.started', { count: files.length }));
    // The connection is asked for after the request was handed over; without one, the user gets a
    // lasting hint, and the request is not taken back.
    const { connected } = await window.qk.invoke('illustrator:getStatus');
    if (!connected) showLastingToast(t('preprocess.notConnected'));
  }

  #drawList(): void {
    const list = elementIfThere('preprocessList');
    if (!list) return; // Another screen is shown.
    const count = this.fileList.length;
    element('preprocessCount').textContent = count > 0 ? t('preprocess.fileCount', { count }) : '';
    element<HTMLButtonElement>('preprocessStart').disabled = count === 0;
    // Rows are rebuilt from the entries, one for each and in the same order, which #rowOf relies
    // on.
    list.replaceChildren(...(count > 0 ? this.fileList.map((file) => this.#row(file)) : [build(noFiles())]));
  }

  #row(file: PreprocessFileEntry): HTMLElement {
    const row = build(fileRow(file));
    // fileRow has exactly one button, the one that deletes.
    row.querySelector('button')!.addEventListener('click', () => {
      // The position is looked up at the click, since earlier deletions may have moved the entry.
      this.fileList.splice(this.fileList.indexOf(file), 1);
      this.#drawList();
    });
    return row;
  }

  /**
   * Puts a status badge in front of the delete button and takes away the previous one. The "done"
   * tag is spared, as it belongs to the completed state of the entry. Without a row for the path
   * nothing happens.
   */
  #putBadge(filePath: string, markup: ReturnType<typeof html>): void {
    const row = this.#rowOf(filePath);
    row?.querySelector('.tag:not(.done)')?.remove();
    row?.querySelector('button')?.before(build(markup));
  }

  #rowOf(filePath: string): Element | undefined {
    // The position in fileList is also that of the row. An unknown path gives -1, for which there
    // is no child, so the answer is undefined.
    const position = this.fileList.findIndex((file) => file.filePath === filePath);
    return elementIfThere('preprocessList')?.children[position];
  }

  /** Of a file by its number in the last request; -1 when the user has deleted it since. */
  #positionOf(fileIndex: number): number {
    const path = this._pendingIndexMap[fileIndex];
    // With b and c requested and a, b, c in the list, number 1 means c and gives 2. A number
    // outside the last request is taken as a position in the list as it is.
    return path === undefined ? fileIndex : this.fileList.findIndex(({ filePath }) => filePath === path);
  }
}

/**
 * Positions count from 0 and are shown from 1: position 0 of 3 reads "(1/3)". A negative position
 * leaves the bare name.
 */
function detailOf(fileName: string, fileIndex: number, fileTotal: number): string {
  return fileIndex < 0 ? fileName : `${fileName} (${fileIndex + 1}/${fileTotal})`;
}

/**
 * Splits at both kinds of slash, so Windows and POSIX paths work alike; an empty path gives an
 * empty name.
 */
function nameOf(path: string): string {
  return path.split(/[\\/]/).at(-1)!;
}
