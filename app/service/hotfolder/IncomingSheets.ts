import type { WatcherJobEvent } from '../../shared/jobs.ts';
import type { ServiceMediator } from '../base/ServiceMediator.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import { workFolderPath } from '../settings/workFolders.ts';
import type { BurstEnd } from './Burst.ts';
import type { WatcherDuties } from './HotFolderWatcher.ts';
import { arrivalOf, jobFiles, readTicket } from './jobFolders.ts';
import { missingThumbnails } from './missingThumbnails.ts';
import type { ThumbnailQueue } from './ThumbnailQueue.ts';

/** Registers sheet parts as they come in. They are rectangles, so nothing but their thumbnail has to be made. */
export class IncomingSheets implements WatcherDuties {
  constructor(
    private readonly bus: ServiceMediator,
    private readonly thumbnails: ThumbnailQueue,
  ) {}

  onJob(event: WatcherJobEvent): void {
    const { job_id, original_name = '', queued_dir = '', ticket = '' } = event.payload;
    const quantity = quantityIn(original_name);
    // The screen measures the page.
    const sheet = { job_id, original_name, queued_dir, ticket, width_mm: 0, height_mm: 0, quantity };
    this.bus.notification('SHEET_DB.INSERT_SHEET_JOB', { payload: sheet });
    this.thumbnails.addArrival(event);
  }

  onBurstEnd(reason: BurstEnd): void {
    if (reason === 'inbox-empty') {
      this.bus.notification('HOTFOLDER.GET_SHEET_QUEUED_LIST', { receive: 'HOTFOLDER.RECEIVE_SHEET_QUEUED_LIST' });
    }
  }

  /**
   * Registers and draws what an earlier run of the application left half done. The user deletes a sheet by its row
   * and the folder stays, so a missing row alone says nothing; but a sheet without a row and without a thumbnail
   * was never registered.
   */
  async finishEarlier(): Promise<void> {
    const workPath = workFolderPath('hotfolderSheet');
    for (const thumbnail of await missingThumbnails(workPath, (jobId) => this.thumbnails.isPending(jobId))) {
      const { jobId } = thumbnail;
      const ticket = await readTicket(jobFiles(workPath, jobId).ticket);
      if (!ticket) continue;
      if (serviceRegistry.get('sheetdb')?.hasJob(jobId)) this.thumbnails.add(thumbnail);
      else this.onJob(arrivalOf(workPath, jobId, ticket));
    }
  }
}

/** 'menu_3장_A4.pdf' asks for three copies. */
function quantityIn(fileName: string): number {
  return Number(/_(\d+)장_/.exec(fileName)?.[1] ?? 1);
}
