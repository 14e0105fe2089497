import type { HotFolderProduct } from '../../../../shared/channels/index.ts';
import { type TextKey, t } from '../../../i18nRenderer.ts';
import { element, elementIfThere } from '../../../widgets/element.ts';
import { isPdf, takeDroppedFiles } from '../../../widgets/fileDrop.ts';
import { firstNames } from '../../../widgets/firstNames.ts';
import { showFailure } from '../../../widgets/message.ts';
import { bindWorkspaceTabs } from '../../../widgets/workspaceTabs.ts';
import { type PartListEvents, PartListView } from './PartListView.ts';

export interface PartListPage {
  /** Begins the ids of the select-all box and of the buttons beside it. */
  readonly idPrefix: string;
  readonly list: HTMLElement;
  /** Whose hot folder takes new files in. */
  readonly product: HotFolderProduct;
  readonly rows: PartListEvents;
  /** What can be dropped on the list; without it PDFs. */
  readonly takes?: AcceptedFiles;
  deleteTicked(ids: string[]): void;
  /** So many files are on their way. They have arrived when the parts are in the list, and not before. */
  filesLeft(count: number): void;
  filesStuck(): void;
  tell(message: string, kind?: 'success' | 'error'): void;
}

export interface AcceptedFiles {
  readonly accepts: (name: string) => boolean;
  /** What the list says while files are above it, and when none of the dropped ones fits. */
  readonly invitation: TextKey;
  readonly refusal: TextKey;
}

const PDFS: AcceptedFiles = { accepts: isPdf, invitation: 'thumb.pdfDropOverlay', refusal: 'thumb.pdfOnlyDrop' };

/** Binds a page with a part list: the rows, the buttons above them, files that are dropped on them, and the tabs. */
export function bindPartList(page: PartListPage): PartListView {
  const { idPrefix, list, takes = PDFS } = page;
  const selectAll = element<HTMLInputElement>(`${idPrefix}SelectAll`);
  const view = new PartListView(list, page.rows);
  selectAll.addEventListener('change', () => view.tickAll(selectAll.checked));
  element(`${idPrefix}DeleteSelected`).addEventListener('click', () => page.deleteTicked(view.ticked));
  elementIfThere(`${idPrefix}ImportFiles`)?.addEventListener('click', () => {
    window.logFeatureUsage('load');
    void importFiles(page);
  });
  takeDroppedFiles(list, {
    message: () => t(takes.invitation),
    accepts: takes.accepts,
    onFiles: (paths) => {
      if (paths.length > 0) void takeIn(paths, page);
      else page.tell(t(takes.refusal), 'error');
    },
  });
  bindWorkspaceTabs();
  return view;
}

const NAMED_FILES = 3;

async function importFiles(page: PartListPage): Promise<void> {
  try {
    const paths = await window.qk.invoke('fs:openPdfDialog');
    if (paths.length > 0) await takeIn(paths, page);
  } catch (error) {
    showFailure(t('thumb.import'), error);
  }
}

async function takeIn(paths: string[], page: PartListPage): Promise<void> {
  page.filesLeft(paths.length);
  const outcome = await copyIntoHotFolder(paths, page.product);
  if ('copied' in outcome) {
    const { copied: count, missing } = outcome;
    if (missing.length === 0) return page.tell(t('thumb.filesAdded', { count }));
    const files = firstNames(missing, NAMED_FILES);
    return page.tell(t('thumb.notAllAdded', { count, missing: missing.length, files }), 'error');
  }
  page.filesStuck();
  page.tell(outcome.failure, 'error');
}

/** When no file arrives in the hot folder, it answers why, for the user. */
async function copyIntoHotFolder(
  paths: string[],
  productType: HotFolderProduct,
): Promise<{ readonly copied: number; readonly missing: readonly string[] } | { readonly failure: string }> {
  try {
    const answer = await window.qk.invoke('hotfolder:dropFiles', paths, { productType });
    const results = answer.success ? answer.results : [];
    const missing = results.filter(({ success }) => !success).map(({ file }) => file);
    const copied = results.length - missing.length;
    if (copied > 0) return { copied, missing };
    return { failure: (!answer.success && answer.error) || t('thumb.fileCopyFailed') };
  } catch (error) {
    console.error('[Part list] The files could not be copied:', error);
    return { failure: t('thumb.fileCopyError') };
  }
}
