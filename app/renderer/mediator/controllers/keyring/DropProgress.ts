import type { QueuedList } from '../../../../shared/jobs.ts';
import { Spinner } from '../../../widgets/Spinner.ts';

/** Without any sign of progress for this long, the user is told to look at the list. */
const DROP_STALL_MS = 120_000;

/** Tells below the list, from the drop of files on, until every part has its outline and its thumbnail. */
export class DropProgress {
  readonly #spinner: Spinner;
  #haveOutlines = false;
  #haveThumbnails = false;

  constructor(onStall: () => void) {
    this.#spinner = new Spinner({ dot: 'orange', strip: 'nestDropProgress', stallMs: DROP_STALL_MS, onStall });
  }

  start(): void {
    this.#haveOutlines = false;
    this.#haveThumbnails = false;
    this.#spinner.show('thumb.pdfPreparing');
  }

  /** A part has come one step further. */
  step(): void {
    this.#spinner.progress();
  }

  /**
   * Outlines and thumbnails may be reported complete by one list or by two. Such a report can also mean the files that
   * came before these: then a part in the list still waits.
   */
  listReceived({ arriving = [], queuedFolders, svgConvertComplete, thumbsComplete }: QueuedList): void {
    if (!this.#spinner.isShown) return;
    this.step();
    this.#haveOutlines ||= svgConvertComplete === true;
    this.#haveThumbnails ||= thumbsComplete === true;
    const parts = [...arriving, ...(queuedFolders ?? [])];
    const isAnyWaiting = parts.some(({ ready, verify_status }) => !ready && verify_status !== 'fail');
    if (this.#haveOutlines && this.#haveThumbnails && !isAnyWaiting) this.stop();
  }

  stop(): void {
    this.#spinner.hide();
  }
}
