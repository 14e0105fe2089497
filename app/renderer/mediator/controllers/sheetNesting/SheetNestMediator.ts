import type { SheetJobRow } from '../../../../shared/jobs.ts';
import { copyId, type SheetCopy, type SheetNestingResult } from '../../../../shared/nest/sheetNesting.ts';
import { ScreenMediator } from '../../ScreenMediator.ts';
import { loadRecord } from '../common/settingsWindow.ts';
import { isSized } from './sheetListPage.ts';
import { packingOptionsOf } from './sheetSettings.ts';

/** Packs the waiting sheet PDFs, as rectangles, onto as many sheets as they need. */
export class SheetNestMediator extends ScreenMediator {
  #isRunning = false;
  #isOutdated = false;

  /** A start in the middle of a run means that something has changed meanwhile: then the run is followed by another. */
  async respondToStartSheetNesting(): Promise<void> {
    this.#isOutdated = true;
    if (this.#isRunning) return;
    this.#isRunning = true;
    while (this.#isOutdated) {
      this.#isOutdated = false;
      await this.startNesting().catch((error: unknown) =>
        console.error('[Sheet nesting] The sheets were not packed:', error),
      );
    }
    this.#isRunning = false;
  }

  async startNesting(): Promise<void> {
    const { sheetW, sheetH, padding, margin } = packingOptionsOf(await loadRecord('sheet_nesting_options'));
    const boxes = copiesOf(await window.qk.invoke('sheetdb:getQueuedJobs'));
    if (boxes.length === 0) return;
    const options = { padding, margin, sort: true, rotate: false };
    const layout = await window.qk.invoke('sheet:nestBoxes', { boxes, sheetW, sheetH, options });
    // The boxes come back as they were sent.
    this.notification('SheetNestingComplete', { ...layout, sheetW, sheetH } as SheetNestingResult);
  }
}

/** One box for each copy; a job whose page is not measured yet, or that has failed, has none. */
export function copiesOf(jobs: readonly SheetJobRow[]): SheetCopy[] {
  return jobs.filter(isSized).flatMap(({ job_id, file_name, folder_path, width_mm, height_mm, quantity }) => {
    const copies = quantity || 1;
    return Array.from({ length: copies }, (_, index) => ({
      id: copyId(job_id, index + 1, copies),
      file: 'original.pdf',
      folder: folder_path,
      originalName: file_name,
      w: width_mm,
      h: height_mm,
    }));
  });
}
