/*
 * Drives the update client by timers and by requests, and turns its reports into log lines and
 * notifications for the window. `start` sets the feed address and the listeners before the timers,
 * so the first check finds both in place. An `available` report sets `updateAvailable`, without
 * which a download request is ignored.
 */
import { Service, type ServiceContext } from '../../service/base/Service.ts';
import { messageOf } from '../../shared/errors.ts';
import { config } from '../../shared/mediator/Config.ts';
import type { Responds } from '../../shared/mediator/events.ts';
import { removeStaleBlockMap } from './staleBlockMap.ts';
import type { UpdateClient } from './UpdateClient.ts';

const FIRST_CHECK_MS = 10_000;
const USUAL_INTERVAL_MS = 3_600_000;

/** Keeps the application current and tells the window how far a new version has come. */
export class UpdateService extends Service implements Responds<'UpdateCheck' | 'UpdateDownload' | 'UpdateInstall'> {
  /** An update was found in this run. */
  updateAvailable = false;
  #checks: NodeJS.Timeout | undefined;

  constructor(
    ctx: ServiceContext,
    private readonly client: UpdateClient,
  ) {
    super(ctx);
  }

  override async start(): Promise<void> {
    this.configureAutoUpdater();
    this.bindEvents();
    // The single early check does not shift the interval: with the usual hour, checks come 10,
    // 3600 and 7200 seconds after the start.
    setTimeout(() => this.checkForUpdates(), FIRST_CHECK_MS);
    // A configured 0 counts as not set and gives the usual interval.
    this.#checks = setInterval(() => this.checkForUpdates(), config.updateCheckIntervalMs || USUAL_INTERVAL_MS);
    this.logger.info('[UpdateService] Started. Current version:', this.client.currentVersion);
  }

  override async stop(): Promise<void> {
    clearInterval(this.#checks);
  }

  configureAutoUpdater(): void {
    this.client.feedAddress = config.updateUrl;
  }

  /**
   * To be called once per client: a second call would add the listeners again and send each
   * notification twice.
   */
  bindEvents(): void {
    const { client, mediator, logger } = this;
    const { currentVersion } = client;
    client.on('checking', () => logger.info('[UpdateService] Checking for update...'));
    client.on('available', ({ version, releaseDate }) => {
      this.updateAvailable = true;
      logger.info('[UpdateService] Update available:', version);
      mediator.notification('UpdateAvailable', { version, releaseDate, currentVersion });
    });
    client.on('upToDate', () => {
      logger.info('[UpdateService] No update available. Current:', currentVersion);
      mediator.notification('UpdateNotAvailable', { currentVersion });
    });
    client.on('progress', (progress) => mediator.notification('UpdateProgress', progress));
    client.on('downloaded', ({ version, releaseDate }) => {
      logger.info('[UpdateService] Update downloaded:', version);
      mediator.notification('UpdateDownloaded', { version, releaseDate });
    });
    // Without a listener for `error`, the client's `emit` would itself throw.
    client.on('error', (error) => {
      logger.warn('[UpdateService] Error:', messageOf(error));
      mediator.notification('UpdateError', { error: messageOf(error) });
    });
  }

  /**
   * The failure is caught here because the timers ignore the promise, and a rejection would go
   * unhandled. The window learns of it through the client's `error` report, so this adds only a
   * log line.
   */
  async checkForUpdates(): Promise<void> {
    try {
      await this.client.check();
    } catch (error) {
      this.logger.warn('[UpdateService] Check failed:', messageOf(error));
    }
  }

  /** Only on Windows the cached installer is an `installer.exe`. */
  async dropStaleBlockMap(): Promise<void> {
    if (process.platform !== 'win32') return;
    try {
      const removed = await removeStaleBlockMap(this.client.cacheFolder);
      if (!removed) return;
      const sizes = `(maps ${removed.mapped} bytes, installer.exe ${removed.installer} bytes)`;
      this.logger.info(`[UpdateService] Removed stale current.blockmap ${sizes}`);
    } catch (error) {
      // There is no list of blocks before the first update has been downloaded, so this is no
      // reason for a warning.
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return;
      this.logger.warn('[UpdateService] Blockmap check skipped:', messageOf(error));
    }
  }

  async respondToUpdateDownload(): Promise<void> {
    if (!this.updateAvailable) return;
    // This has to come before the download, which uses the list to decide what it can take from
    // the last installer.
    await this.dropStaleBlockMap();
    try {
      await this.client.download();
    } catch (error) {
      this.logger.error('[UpdateService] Download failed:', messageOf(error));
      // The client's `download` emits no `error` of its own, it only rejects, so the window is
      // told here.
      this.mediator.notification('UpdateError', { error: messageOf(error) });
    }
  }

  /**
   * The client throws when nothing has been downloaded. If the file was damaged since, it checks
   * again and does not quit.
   */
  respondToUpdateInstall(): void {
    this.client.quitAndInstall();
  }

  async respondToUpdateCheck(): Promise<void> {
    await this.checkForUpdates();
  }
}
