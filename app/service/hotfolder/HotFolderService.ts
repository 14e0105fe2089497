import type { HostWindow } from '../../host/index.ts';
import type { WatcherOutcome } from '../../shared/channels/index.ts';
import type { Payload, Responds } from '../../shared/mediator/events.ts';
import type { HotFolderSetting } from '../../shared/settingsRecords.ts';
import { Service } from '../base/Service.ts';
import { workFolderPath } from '../settings/workFolders.ts';
import { HotFolderWatcher } from './HotFolderWatcher.ts';
import { IncomingParts } from './IncomingParts.ts';
import { IncomingSheets } from './IncomingSheets.ts';
import { amendTicket, jobFiles } from './jobFolders.ts';
import { ThumbnailQueue } from './ThumbnailQueue.ts';
import { type WatchedSetting, watcherKinds } from './watcherKinds.ts';

/**
 * Watches the folders into which the print shop drops its files. Each file becomes a job with a thumbnail, and the
 * parts of a burst are prepared for nesting together.
 */
export class HotFolderService
  extends Service
  implements Responds<'CheckMissingThumbs' | 'DatabaseOpened' | 'QuantityTyped'>
{
  readonly #thumbnails = new ThumbnailQueue(this);
  readonly #keyrings = new IncomingParts('keyring', 'hotfolder', this, this.#thumbnails);
  readonly #stickers = new IncomingParts('sticker', 'hotfolderSticker', this, this.#thumbnails);
  readonly #sheets = new IncomingSheets(this.mediator, this.#thumbnails);
  readonly #keyringWatcher = new HotFolderWatcher(watcherKinds.keyring, this.#keyrings, this);
  readonly #stickerWatcher = new HotFolderWatcher(watcherKinds.sticker, this.#stickers, this);
  readonly #sheetWatcher = new HotFolderWatcher(watcherKinds.sheet, this.#sheets, this);

  readonly #watchers = {
    hotfolder: this.#keyringWatcher,
    'hotfolder-sticker': this.#stickerWatcher,
    'hotfolder-sheet': this.#sheetWatcher,
  };

  /** Has the folder of a settings record watched from now on, or none when it is switched off. */
  async follow(
    window: HostWindow | null,
    setting: WatchedSetting,
    load: () => Promise<HotFolderSetting | null>,
  ): Promise<void> {
    const watcher = this.#watchers[setting];
    try {
      const record = await load();
      if (record?.enabled === true && record.hotFolderPath) await watcher.start(window, record.hotFolderPath);
      else watcher.stop();
    } catch (error) {
      watcher.tell({ kind: 'settingUnreadable' });
      throw error;
    }
  }

  startHotFolderWatcher(window: HostWindow | null, hotFolderPath: string): Promise<WatcherOutcome> {
    return this.#keyringWatcher.start(window, hotFolderPath);
  }

  startStickerHotFolderWatcher(window: HostWindow | null, hotFolderPath: string): Promise<WatcherOutcome> {
    return this.#stickerWatcher.start(window, hotFolderPath);
  }

  startSheetHotFolderWatcher(window: HostWindow | null, hotFolderPath: string): Promise<WatcherOutcome> {
    return this.#sheetWatcher.start(window, hotFolderPath);
  }

  async stopHotFolderWatcher(): Promise<WatcherOutcome> {
    return this.#keyringWatcher.stop();
  }

  async stopStickerHotFolderWatcher(): Promise<WatcherOutcome> {
    return this.#stickerWatcher.stop();
  }

  async stopSheetHotFolderWatcher(): Promise<WatcherOutcome> {
    return this.#sheetWatcher.stop();
  }

  /** Goes on where the application was ended in the middle of its work. To be called before the watchers start. */
  async finishEarlierParts(): Promise<void> {
    await this.#keyringWatcher.finishEarlier();
    await this.#stickerWatcher.finishEarlier();
    await this.#sheetWatcher.finishEarlier();
  }

  /** Parts that came in meanwhile are not in it yet. */
  respondToDatabaseOpened(): Promise<void> {
    return this.finishEarlierParts();
  }

  /** It stays with the part until that is printed or deleted: the window forgets it when it closes. */
  respondToQuantityTyped({ workFolder, uuid, quantity }: Payload<'QuantityTyped'>): Promise<void> {
    return amendTicket(jobFiles(workFolderPath(workFolder), uuid).ticket, { typed_qty: quantity });
  }

  /** The keyring parts have their outlines: tells the list when all of them have their thumbnails too. */
  async respondToCheckMissingThumbs(): Promise<void> {
    await this.#thumbnails.idle();
    if ((await this.#keyrings.drawMissingThumbnails()) > 0) await this.#thumbnails.idle();
    this.mediator.notification('HOTFOLDER.GET_QUEUED_LIST', {
      receive: 'HOTFOLDER.RECEIVE_QUEUED_LIST',
      thumbsComplete: true,
    });
  }
}
