import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { Protocol } from 'devtools-protocol';
import type { Download } from '../../index.ts';
import type { Target } from '../protocol/Connection.ts';

interface Arrival {
  resolve(path: string): void;
  reject(reason: Error): void;
}

/** Has the browser put what pages download into a folder of ours, from where the application takes it. */
export class Downloads {
  readonly #arrivals = new Map<string, Arrival>();

  constructor(
    private readonly browser: Target,
    private readonly folder: string,
  ) {
    browser.on('Browser.downloadProgress', ({ guid, state }) => {
      if (state === 'inProgress') return;
      const arrival = this.#arrivals.get(guid);
      this.#arrivals.delete(guid);
      if (state === 'completed') arrival?.resolve(join(folder, guid));
      else arrival?.reject(new Error('The server did not send the whole file'));
    });
  }

  async start(): Promise<void> {
    const behavior = { behavior: 'allowAndName', downloadPath: this.folder, eventsEnabled: true } as const;
    await this.browser.send('Browser.setDownloadBehavior', behavior);
  }

  /** Lets `take` have a download that begins. What it leaves of it is thrown away. */
  async handOver(
    { guid, url, suggestedFilename }: Protocol.Page.DownloadWillBeginEvent,
    take: (download: Download) => Promise<unknown>,
  ): Promise<void> {
    const file = new Promise<string>((resolve, reject) => this.#arrivals.set(guid, { resolve, reject }));
    file.catch(() => undefined); // Told to whoever wants the file.
    try {
      await take({ address: url, fileName: suggestedFilename, file });
    } finally {
      if (this.#arrivals.delete(guid)) await this.browser.send('Browser.cancelDownload', { guid });
      await rm(join(this.folder, guid), { force: true });
    }
  }
}
