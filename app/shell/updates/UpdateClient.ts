import { EventEmitter } from 'node:events';
import { type Release, type ReleaseFile, readFeed } from './feed.ts';
import { InstallerDownload, isIntact } from './InstallerDownload.ts';
import type { DownloadProgress } from './Progress.ts';
import type { Transport } from './transport.ts';
import { isNewerRelease } from './version.ts';

/** What the client reports. */
interface UpdateReports {
  checking: [];
  available: [Release];
  upToDate: [];
  progress: [DownloadProgress];
  downloaded: [Release];
  error: [unknown];
}

export interface UpdateClientOptions extends Transport {
  readonly currentVersion: string;
  /** Which of a release's installers fits this computer. */
  readonly target: string;
  readonly cacheFolder: string;
  /** Whether a downloaded update is installed when the application quits without being asked to. */
  readonly installOnQuit: boolean;
  quit(): void;
  /** Starts the installer, which waits for the application to end. */
  startInstaller(path: string, options: InstallerOptions): void;
}

export interface InstallerOptions {
  /** Without any window of the installer. */
  readonly silent: boolean;
  /** Starts the application again afterwards. */
  readonly restart: boolean;
}

/** Finds new releases, downloads them at once and installs them when the application ends. */
export class UpdateClient extends EventEmitter<UpdateReports> {
  feedAddress = '';
  #found: { release: Release; file: ReleaseFile } | undefined;
  #download: Promise<void> | undefined;
  #ready: { file: ReleaseFile; installer: string } | undefined;
  #askedToInstall = false;

  constructor(private readonly options: UpdateClientOptions) {
    super();
  }

  get currentVersion(): string {
    return this.options.currentVersion;
  }

  get cacheFolder(): string {
    return this.options.cacheFolder;
  }

  /** While a download runs there is nothing to check: the next check comes soon enough. */
  async check(): Promise<void> {
    if (this.#download) return;
    this.emit('checking');
    try {
      const { options } = this;
      const release = await readFeed(this.feedAddress, options);
      const file = release.files.find(({ target }) => target === options.target);
      this.#found = file && isNewerRelease(release.version, options.currentVersion) ? { release, file } : undefined;
    } catch (error) {
      this.emit('error', error);
      throw error;
    }
    if (!this.#found) {
      this.emit('upToDate');
      return;
    }
    this.emit('available', this.#found.release);
    this.download().catch((error) => this.emit('error', error));
  }

  /** Joins the download that runs already. */
  download(): Promise<void> {
    this.#download ??= this.#fetchFound().finally(() => {
      this.#download = undefined;
    });
    return this.#download;
  }

  /** Ends the application, lets the user see the installer at work, and starts the new version. */
  quitAndInstall(): void {
    if (!this.#ready) throw new Error('No update has been downloaded yet');
    if (!isIntact(this.#ready.installer, this.#ready.file)) {
      this.#ready = undefined;
      this.check().catch(() => undefined); // It comes once more, and the reports tell how that goes.
      return;
    }
    this.#askedToInstall = true;
    this.options.quit();
  }

  /** To be called as the process ends. The download may lie hours back: what has happened to the file since then counts. */
  installDownloaded(): void {
    const asked = this.#askedToInstall;
    if (!this.#ready || !(asked || this.options.installOnQuit)) return;
    if (!isIntact(this.#ready.installer, this.#ready.file)) return;
    this.options.startInstaller(this.#ready.installer, { silent: !asked, restart: asked });
  }

  async #fetchFound(): Promise<void> {
    if (!this.#found) throw new Error('No newer release has been found');
    const { release, file } = this.#found;
    const { cacheFolder } = this.options;
    const report = (progress: DownloadProgress) => this.emit('progress', progress);
    const installer = await new InstallerDownload(file, cacheFolder, this.options, report).run();
    this.#ready = { file, installer };
    this.emit('downloaded', release);
  }
}
