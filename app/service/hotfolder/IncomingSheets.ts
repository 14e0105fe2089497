import type { WatcherJobEvent } from '../../shared/jobs.ts';
import { copiesIn } from '../../shared/nest/mostCopies.ts';
import type { ServiceMediator } from '../base/ServiceMediator.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import { workFolderPath } from '../settings/workFolders.ts';
import type { BurstEnd } from './Burst.ts';
import type { WatcherDuties } from './HotFolderWatcher.ts';
import { mendMarks } from './mendMarks.ts';
import { missingThumbnails } from './missingThumbnails.ts';
import type { ThumbnailQueue } from './ThumbnailQueue.ts';
import { unregisteredParts } from './unregisteredParts.ts';

/** While files come in, the window gets no more than one list in this time. */
const LIST_PAUSE_MS = 1000;

/** Registers sheet parts as they come in. They are rectangles, so nothing but their thumbnail has to be made. */
export class IncomingSheets implements WatcherDuties {
  #nextList: NodeJS.Timeout | undefined;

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
    // A file that is still being copied holds up the end of the burst; the others are listed meanwhile.
    this.#nextList ??= setTimeout(() => this.#sendList(), LIST_PAUSE_MS).unref();
  }

  onBurstEnd(reason: BurstEnd): void {
    if (reason === 'inbox-empty') this.#sendList();
    void this.thumbnails.idle().then(() => this.#sendList()); // Drawing them shows which fonts are missing.
  }

  #sendList(): void {
    clearTimeout(this.#nextList);
    this.#nextList = undefined;
    this.bus.notification('HOTFOLDER.GET_SHEET_QUEUED_LIST', { receive: 'HOTFOLDER.RECEIVE_SHEET_QUEUED_LIST' });
  }

  /** Goes on where an earlier run of the application was ended in the middle of its work. */
  async finishEarlier(): Promise<void> {
    const workPath = workFolderPath('hotfolderSheet');
    const database = serviceRegistry.get('sheetdb');
    if (!database) return;
    for (const event of await unregisteredParts(workPath, (jobId) => database.knows(jobId))) this.onJob(event);
    await mendMarks(workPath, this.bus);
    const missing = await missingThumbnails(workPath, (jobId) => this.thumbnails.isPending(jobId));
    for (const thumbnail of missing) this.thumbnails.add(thumbnail);
  }
}

/** 'menu_3장_A4.pdf' asks for three copies. */
function quantityIn(fileName: string): number {
  return copiesIn(/_(\d+)장_/.exec(fileName)?.[1] ?? '');
}
