import type { SheetJobRow } from '../../../../shared/jobs.ts';
import { marksWithWhite } from '../../../../shared/nest/registerMarks.ts';
import type { SheetCopy, SheetNestingResult } from '../../../../shared/nest/sheetNesting.ts';
import { ScreenMediator } from '../../ScreenMediator.ts';
import { loadRecord } from '../common/settingsWindow.ts';
import { isSized } from './sheetListPage.ts';
import { packingOptionsOf, registerMarkOf, whiteUnderOf } from './sheetSettings.ts';

/** What the page shows at a time. Copies without a place on these sheets follow when some of them are produced. */
const ONE_LOOK = { mostSheets: 100, mostCopies: 20_000 };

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
    const settings = (await loadRecord('sheet_nesting_options')) ?? {};
    const { sheetW, sheetH, padding, margin } = packingOptionsOf(settings);
    const [registerMark, whiteUnder] = [registerMarkOf(settings), whiteUnderOf(settings)];
    const boxes = boxesOf(await window.qk.invoke('sheetdb:getQueuedJobs'));
    if (boxes.length === 0) return;
    const marks = marksWithWhite(registerMark, whiteUnder, sheetW, sheetH);
    const options = { padding, margin, sort: true, rotate: false, marks, ...ONE_LOOK };
    const layout = await window.qk.invoke('sheet:nestBoxes', { boxes, sheetW, sheetH, options });
    // The boxes come back as they were sent.
    this.notification('SheetNestingComplete', {
      ...layout,
      sheetW,
      sheetH,
      registerMark,
      whiteUnder,
    } as SheetNestingResult);
  }
}

/** A job whose page is not measured yet, or that has failed, has no box. */
export function boxesOf(jobs: readonly SheetJobRow[]): SheetCopy[] {
  return jobs.filter(isSized).map(({ job_id, file_name, folder_path, width_mm, height_mm, quantity }) => ({
    id: job_id,
    file: 'original.pdf',
    folder: folder_path,
    originalName: file_name,
    w: width_mm,
    h: height_mm,
    copies: quantity || 1,
  }));
}
