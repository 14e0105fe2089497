import { fileExists } from '../../node/files.ts';
import type { QueuedPartRow } from '../../shared/jobs.ts';
import { config } from '../../shared/mediator/Config.ts';
import type { Payload, Responds } from '../../shared/mediator/events.ts';
import { Service } from '../base/Service.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import { queuedJobIds } from '../hotfolder/jobFolders.ts';
import { makeWorkFolder, type WorkFolder, workFolderPath } from '../settings/workFolders.ts';
import { removeLeftoverRuns } from './leftoverRuns.ts';
import { type ListRequest, type ListRows, MergedRefresh } from './MergedRefresh.ts';
import { keyringParts, stickerParts } from './queuedParts.ts';

/** Requests for a list that follow one another within this time get one answer. */
const QUEUED_LIST_COALESCE_MS = 200;

type AnswerKey = 'HOTFOLDER.RECEIVE_QUEUED_LIST' | 'HOTFOLDER.RECEIVE_STICKER_QUEUED_LIST';

/** Clears at start what earlier runs left behind, and answers the screens with the parts that wait. */
export class StartInitService
  extends Service
  implements Responds<'DatabaseOpened' | 'GetQueuedList' | 'GetStickerQueuedList' | 'GetSheetQueuedList'>
{
  readonly #refreshes = new Map<AnswerKey, MergedRefresh>();

  /** This service starts last: a window that asked for its lists before the databases were open gets them now. */
  override async start(): Promise<void> {
    this.mediator.notification('HOTFOLDER.GET_QUEUED_LIST', { receive: 'HOTFOLDER.RECEIVE_QUEUED_LIST' });
    this.mediator.notification('HOTFOLDER.GET_STICKER_QUEUED_LIST', {
      receive: 'HOTFOLDER.RECEIVE_STICKER_QUEUED_LIST',
    });
    this.mediator.notification('HOTFOLDER.GET_SHEET_QUEUED_LIST', { receive: 'HOTFOLDER.RECEIVE_SHEET_QUEUED_LIST' });
  }

  respondToDatabaseOpened(): Promise<void> {
    return this.start();
  }

  /** Runs beside the start of the watchers: every step stands alone and none can fail. */
  async init(): Promise<void> {
    const hotFolder = await this.mediator.request('HOTFOLDER.GET_HOTFOLDER').catch(() => null);
    config.hotfolder = hotFolder?.hotFolderPath ?? '';
    config.queuedFolders = await this.getQueuedList();

    await this.#orWarn('The keyring folder was not cleared', removeLeftoverRuns('hotfolder'));
    await this.#orWarn('The sticker folder was not cleared', removeLeftoverRuns('hotfolderSticker'));
    await this.#orWarn('The sticker-sheet folder was not made', makeWorkFolder('hotfolderStickerSheet'));
  }

  respondToGetQueuedList(data: Payload<'GetQueuedList'>): void {
    const scan = () => this.#keyringParts();
    this.#refresh(data?.receive || 'HOTFOLDER.RECEIVE_QUEUED_LIST', { scan, flags: data });
  }

  respondToGetStickerQueuedList(data: Payload<'GetStickerQueuedList'>): void {
    const scan = () => this.#stickerParts();
    this.#refresh(data?.receive || 'HOTFOLDER.RECEIVE_STICKER_QUEUED_LIST', { scan, flags: data });
  }

  respondToGetSheetQueuedList({ receive }: Payload<'GetSheetQueuedList'>): void {
    this.mediator.notification(receive, { queuedJobs: this.#queuedSheets() });
  }

  /** The keyring list; empty as long as no hot folder is set. It fails when that setting cannot be read. */
  async getQueuedThumb(): Promise<QueuedPartRow[]> {
    return (await this.#keyringParts()).queuedFolders;
  }

  /** The sticker list; empty as long as no hot folder is set. */
  async getStickerQueuedThumb(): Promise<QueuedPartRow[]> {
    return (await this.#stickerParts()).queuedFolders;
  }

  /** The names of the keyring job folders, in natural order. */
  getQueuedList(): Promise<string[]> {
    return jobFolders('hotfolder');
  }

  getStickerQueuedList(): Promise<string[]> {
    return jobFolders('hotfolderSticker');
  }

  /** The parts of which every file is there. */
  async buildNestingData(
    rows: readonly QueuedPartRow[],
  ): Promise<Pick<QueuedPartRow, 'job_id' | 'file_name' | 'folder_path' | 'paths'>[]> {
    const complete = await Promise.all(
      rows.map(async ({ paths }) => (await Promise.all(Object.values(paths).map(fileExists))).every(Boolean)),
    );
    return rows
      .filter((_row, index) => complete[index])
      .map(({ job_id, file_name, folder_path, paths }) => ({ job_id, file_name, folder_path, paths }));
  }

  async #keyringParts(): Promise<ListRows> {
    const hotFolder = await this.mediator.request('HOTFOLDER.GET_HOTFOLDER');
    return hotFolder?.hotFolderPath ? keyringParts(this.mediator) : { queuedFolders: [] };
  }

  async #stickerParts(): Promise<ListRows> {
    const hotFolder = await this.mediator.request('SETTINGS.GET_STICKER_HOT_FOLDER').catch(() => null);
    return hotFolder?.hotFolderPath ? stickerParts(this.mediator) : { queuedFolders: [] };
  }

  #refresh(answer: AnswerKey, request: ListRequest): void {
    let refresh = this.#refreshes.get(answer);
    if (!refresh) {
      refresh = new MergedRefresh(QUEUED_LIST_COALESCE_MS, (list) => this.mediator.notification(answer, list));
      this.#refreshes.set(answer, refresh);
    }
    refresh.request(request);
  }

  #queuedSheets() {
    try {
      return serviceRegistry.get('sheetdb')?.getQueuedJobs() ?? [];
    } catch (error) {
      this.logger.warn('[StartInitService] The sheet list could not be read:', error);
      return [];
    }
  }

  async #orWarn(what: string, step: Promise<void>): Promise<void> {
    // The message of a file error would put the user's folders into the log.
    await step.catch((error) => this.logger.warn(`[StartInitService] ${what}: ${error.code ?? error}`));
  }
}

async function jobFolders(folder: WorkFolder): Promise<string[]> {
  const names = await queuedJobIds(workFolderPath(folder));
  return names.sort((a, b) => a.localeCompare(b, undefined, { numeric: true, sensitivity: 'base' }));
}
